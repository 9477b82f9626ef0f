/** What no flag of the browser says, written into its profile before it starts. */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeWhole } from '../whole-file.ts';

interface Preferences {
  credentials_enable_service?: boolean;
  browser?: { app_window_placement?: Record<string, object> };
}

/** `changed` gives the new preferences, or null where the old ones do. */
function edit(profile: string, changed: (present: Preferences) => Preferences | null): void {
  const folder = join(profile, 'Default');
  const file = join(folder, 'Preferences');
  try {
    let present: Preferences = {};
    try {
      present = JSON.parse(readFileSync(file, 'utf8'));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') return;
      mkdirSync(folder, { recursive: true });
    }
    const next = changed(present);
    if (next) writeWhole(file, JSON.stringify(next));
  } catch {
    // The window works all the same.
  }
}

/** The program remembers passwords itself, where the user wants it; the browser's offer would cover the page. */
export function leavePasswordsAlone(profile: string): void {
  edit(profile, (present) =>
    present.credentials_enable_service === false ? null : { ...present, credentials_enable_service: false },
  );
}

/** The place of an address's window at each start. Only so does one that can't be steered get its size. */
export function placeWindow(profile: string, url: string, width: number, height: number): void {
  const { hostname, pathname } = new URL(url);
  // The browser looks here, and files what it remembers itself elsewhere.
  const name = `${hostname}_${pathname}`;
  const place = { left: 40, top: 40, right: 40 + width, bottom: 40 + height, maximized: false };
  // On a smaller screen than this one, it takes what fits.
  const screen = { work_area_left: 0, work_area_top: 0, work_area_right: 9999, work_area_bottom: 9999 };
  edit(profile, ({ browser, ...others }) => {
    const placed = browser?.app_window_placement;
    if (placed?.[name]) return null;
    return {
      ...others,
      browser: { ...browser, app_window_placement: { ...placed, [name]: { ...place, ...screen } } },
    };
  });
}
