/** What the configuration of the program that serves the page tells the page. */

export interface Contact {
  id: string;
  /** A picture of the account's code, as an address that holds it. */
  code: string;
}

/** Without that program. */
const NONE = {
  /** Of that program, as in "3.30.17". */
  version: '',
  /** Sent to the data service with every request. */
  publishableKey: '',
  /** False: the accounts are kept by a service on another computer, or for a whole unit. */
  ownService: true,
  /** False: no language model can answer. */
  modelConfigured: false,
  /** Ids of the models to offer while their list can't be had; none for the built-in ones. */
  modelFallback: [] as string[],
  /** The password of accounts for which nobody has chosen one yet; an empty one is nobody's. */
  factoryPassword: '',
  /** What the console offers as an initial password. */
  initialPasswords: [] as readonly string[],
  /** Two services that tell where this computer's connection comes from: the second is asked when the first fails. */
  placeServices: [] as readonly string[],
  /** Origin of the hosted online edition, which has the manual and sends codes by mail; empty: there is none. */
  hostedEdition: '',
  /** The page that offers the desktop program for download, with its share code; empty: none is offered. */
  clientDownload: '',
  /** Where users reach the administrator and read the news. */
  adminContact: { id: '', code: '' } as Contact,
  newsChannel: { id: '', code: '' } as Contact,
  /** Origin of the live-traffic tiles, where it isn't the map service's own. */
  trafficTiles: '',
  /** False: the page may not ask the map service itself for tiles, only the local server. */
  directTiles: true,
};
export type PageSettings = typeof NONE;

/** Set by `__qv/settings.js`, which the server writes anew for every start of the page. */
export const settings: PageSettings = {
  ...NONE,
  ...(globalThis as { QV_SETTINGS?: Partial<PageSettings> }).QV_SETTINGS,
};
