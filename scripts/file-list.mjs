// Lists the files of a packaged program with their sizes: at its start it names those that have come to harm.
import { readdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/** Everything in the folder has to be there by now. Map tiles are the user's. */
export function listFiles(folder) {
  const sizes = {};
  const visit = (path) => {
    for (const entry of readdirSync(join(folder, path), { withFileTypes: true })) {
      const name = path + entry.name;
      if (!entry.isDirectory()) sizes[name] = statSync(join(folder, name)).size;
      else if (name !== 'app/tiles') visit(`${name}/`);
    }
  };
  visit('');
  writeFileSync(join(folder, 'files.json'), JSON.stringify(sizes, null, 2));
}
