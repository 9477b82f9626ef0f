/** Before the browser tests: the page that they open. */
import { build } from '../scripts/build.mjs';

export async function setup(): Promise<void> {
  await build();
}
