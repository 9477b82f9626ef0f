/** Registers this folder's operations, in the order in which they build on each other. */
import { layGuards } from './guards.ts';
import * as log from './log/log.ts';
import * as netPlace from './log/net-place.ts';
import * as rights from './rights.ts';
import * as signIn from './sign-in.ts';
import * as store from './store.ts';

export function install(): void {
  for (const part of [store, rights, signIn, netPlace, log]) part.install();
}

export function wrapOperations(): void {
  layGuards();
}
