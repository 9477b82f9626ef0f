/** Registers this folder's operations, in the order in which they build on each other. */
import './accounts.css';
import './gate/gate.css';
import './guest/guest.css';
import * as contact from './contact.ts';
import * as gate from './gate/gate.ts';
import { layGuards } from './guards.ts';
import * as guestBar from './guest/bar.ts';
import * as guestLock from './guest/lock.ts';
import * as log from './log/log.ts';
import * as netPlace from './log/net-place.ts';
import * as loginDialog from './login-dialog.ts';
import * as rights from './rights.ts';
import * as signIn from './sign-in.ts';
import * as store from './store.ts';
import * as userBar from './user-bar.ts';

export { standAtGate } from './gate/gate.ts';

export function install(): void {
  for (const part of [
    ...[store, rights, signIn, netPlace, log],
    ...[contact, userBar, loginDialog, guestBar, guestLock, gate],
  ])
    part.install();
}

export function wrapOperations(): void {
  layGuards();
}
