/** What no flag of the browser says, written into its profile before it starts. */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeWhole } from '../whole-file.ts';

interface Preferences {
  credentials_enable_service?: boolean;
}

/** The program remembers passwords itself, where the user wants it; the browser's offer would cover the page. */
export function leavePasswordsAlone(profile: string): void {
  const folder = join(profile, 'Default');
  const file = join(folder, 'Preferences');
  try {
    let preferences: Preferences = {};
    try {
      preferences = JSON.parse(readFileSync(file, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return;
      mkdirSync(folder, { recursive: true });
    }
    if (preferences.credentials_enable_service === false) return;
    writeWhole(file, JSON.stringify({ ...preferences, credentials_enable_service: false }));
  } catch {
    // The window works all the same.
  }
}
