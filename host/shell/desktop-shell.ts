/** What the program asks of the desktop: one window, message boxes, a menu, files opened by their own programs. */

export interface Box {
  kind: 'info' | 'error';
  title: string;
  /** Its first line is the headline. */
  message: string;
  /** Smaller text below the message, with its line breaks. */
  detail?: string;
  /** What the user can answer; a single button unless given. The last one is the suggested one. */
  buttons?: string[];
}

interface FormField {
  name: string;
  label: string;
  hint?: string;
  secret?: boolean;
}

export interface Form {
  title: string;
  message: string;
  detail: string;
  fields: FormField[];
  /** The first one leaves the form, the last one sends it. */
  buttons: [leave: string, send: string];
}

/** What is wrong with an entry, shown below its field. */
export interface FormProblem {
  field: string;
  text: string;
}

export type FormValues = Record<string, string>;

interface MenuEntry {
  label: string;
  run(): void | Promise<void>;
}

export interface MenuSpec {
  label: string;
  entries: MenuEntry[];
}

export interface WindowOptions {
  url: string;
  width: number;
  height: number;
  /** Settles when the window begins to load its page. */
  visited: Promise<void>;
}

export interface ShellWindow {
  /** False where the page can't be asked anything: an administrator has forbidden to steer the browser. */
  isSteered: boolean;
  /** Brings the window back to the front, minimised or not. */
  focus(): Promise<void>;
  /** Settles when the user has closed the window. */
  closed: Promise<void>;
  /** Whether the page, once it is loaded, has an operation of this name. */
  has(operation: string): Promise<boolean>;
  run(operation: string): Promise<void>;
  /** What an operation of the page gives; undefined when it fails. */
  ask(operation: string): Promise<unknown>;
}

export interface DesktopShell {
  /** False when the program runs already; that one is then told through its own `onSecondLaunch`. */
  claimSingleInstance(onSecondLaunch: () => void): Promise<boolean>;
  openWindow(options: WindowOptions): Promise<ShellWindow>;
  setMenu(menus: MenuSpec[]): void;
  /** The number of the button that was pressed; -1 when the box was closed without one. */
  showBox(box: Box): Promise<number>;
  /** Stays open until `check` finds nothing wrong; null when the user left it. */
  showForm(form: Form, check: (values: FormValues) => FormProblem | null): Promise<FormValues | null>;
  openPath(path: string): Promise<void>;
  /** Closes what is still open. */
  quit(): Promise<void>;
}

/** A failure that the user can do something about: shown with its own words, not as a stack trace. */
export class UserProblem extends Error {
  /** What the system says of it. */
  readonly detail: string;
  constructor(message: string, detail = '') {
    super(message);
    this.detail = detail;
  }
}
