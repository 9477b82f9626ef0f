/** Registers the way to the data service, and what goes there. */
import * as accounts from './accounts/index.ts';
import * as connection from './connection.ts';
import * as publicClient from './public-client.ts';
import * as dataCentre from './sharing/data-centre.ts';
import * as sharedPanel from './sharing/shared-panel.ts';
import * as visibility from './sharing/visibility.ts';
import * as dataSync from './work/data-sync.ts';

export function install(): void {
  // Parts are installed from left to right, the first group before the second. `connection` leads
  // because it registers `qvCloudData`, through which the accounts reach their tables.
  for (const part of [
    [connection, publicClient, accounts],
    [dataSync, visibility, sharedPanel, dataCentre],
  ].flat())
    part.install();
}
