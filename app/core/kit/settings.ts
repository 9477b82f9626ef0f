/** What the configuration of the program that serves the page tells the page. */
export interface PageSettings {
  /** Sent to the data service with every request. */
  publishableKey: string;
  /** False: no language model can answer. */
  modelConfigured: boolean;
  /** Ids of the models to offer while their list can't be had; none for the built-in ones. */
  modelFallback: string[];
  /** The password of accounts for which nobody has chosen one yet; an empty one is nobody's. */
  factoryPassword: string;
  /** What the console offers as an initial password. */
  initialPasswords: readonly string[];
  /** Two services that tell where this computer's connection comes from: the second is asked when the first fails. */
  placeServices: readonly string[];
  /** Origin of the hosted online edition, which has the manual and sends codes by mail; empty: there is none. */
  hostedEdition: string;
  /** The page that offers the desktop program for download, with its share code; empty: none is offered. */
  clientDownload: string;
  /** Where users reach the administrator and read the news: the account, and its code as a picture in the page. */
  adminContact: Contact;
  newsChannel: Contact;
}

export interface Contact {
  id: string;
  code: string;
}

type Host = typeof globalThis & { QV_SETTINGS?: Partial<PageSettings> };

/** Set by `__qv/settings.js`, which the server writes anew for every start of the page. */
export const settings: PageSettings = {
  publishableKey: '',
  modelConfigured: false,
  modelFallback: [],
  factoryPassword: '',
  initialPasswords: [],
  placeServices: [],
  hostedEdition: '',
  clientDownload: '',
  adminContact: { id: '', code: '' },
  newsChannel: { id: '', code: '' },
  ...(globalThis as Host).QV_SETTINGS,
};
