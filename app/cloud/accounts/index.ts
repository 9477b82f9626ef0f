/** The accounts and organisations of this page, and those of the data service. */
import * as backup from './backup.ts';
import * as bar from './bar.ts';
import * as pending from './pending.ts';
import * as sync from './sync.ts';
import * as upload from './upload.ts';

export function install(): void {
  for (const part of [pending, backup, bar, upload, sync]) part.install();
}
