/** Registers this folder's operations, in the order in which they build on each other. */
import './accounts.css';
import './gate/gate.css';
import './guest/guest.css';
import * as accountDialog from './console/account-dialog.ts';
import * as console from './console/console.ts';
import * as initialPassword from './console/initial-password.ts';
import * as members from './console/members.ts';
import * as organisations from './console/organisations.ts';
import * as permissions from './console/permissions.ts';
import * as regions from './console/regions.ts';
import * as selection from './console/selection.ts';
import * as users from './console/users.ts';
import * as contact from './contact.ts';
import { guardControls } from './control-rights.ts';
import * as disk from './disk.ts';
import * as gate from './gate/gate.ts';
import { layGuards } from './guards.ts';
import * as guestBar from './guest/bar.ts';
import * as guestLock from './guest/lock.ts';
import * as log from './log/log.ts';
import * as logPane from './log/log-pane.ts';
import * as netPlace from './log/net-place.ts';
import * as loginDialog from './login-dialog.ts';
import * as email from './own/email.ts';
import * as passwordChange from './own/password-change.ts';
import * as regionLock from './region-lock.ts';
import * as rights from './rights.ts';
import * as signIn from './sign-in.ts';
import * as store from './store.ts';
import * as userBar from './user-bar.ts';

export { accountsAtHand } from './disk.ts';
export { standAtGate } from './gate/gate.ts';

/**
 * Calls each part's install, one after the other, so that its operations enter the registry. The
 * four groups are flattened into a single list, which makes their order the order of registration:
 * disk comes first and the log pane last. A part that throws keeps those behind it from being
 * installed. wrapOperations is a second phase, since it changes operations that must be registered
 * by then.
 */
export function install(): void {
  for (const part of [
    [disk, store, rights, signIn, regionLock, netPlace, log],
    [contact, userBar, loginDialog, passwordChange, email, guestBar, guestLock, gate],
    [console, accountDialog, users, selection, organisations, members],
    [permissions, regions, initialPassword, logPane],
  ].flat())
    part.install();
}

/**
 * Call it once the folders that define the guarded operations are installed too, not just this
 * one: layGuards throws at the first name it can't find, and guardControls then doesn't run.
 */
export function wrapOperations(): void {
  layGuards();
  guardControls();
}
