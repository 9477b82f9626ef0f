/** Registers this folder's operations, in the order in which they build on each other. */
import './core.css';
import * as boot from './boot.ts';
import * as chat from './chat.ts';
import * as configFile from './config-file.ts';
import * as diagramImage from './diagram-image.ts';
import * as directions from './directions.ts';
import * as engine from './engine/operations.ts';
import * as lineNames from './line-names.ts';
import * as lines from './lines.ts';
import { page } from './page.ts';
import * as parameters from './parameters.ts';
import * as persistence from './persistence.ts';
import { define } from './registry.ts';
import { state } from './state.ts';
import * as texts from './texts.ts';
import * as update from './update.ts';

declare module './registry.ts' {
  interface Registry {
    state: typeof state;
    page: typeof page;
  }
}

export function install(): void {
  define({ state, page });
  for (const part of [
    texts,
    engine,
    lineNames,
    lines,
    directions,
    persistence,
    parameters,
    chat,
    configFile,
    diagramImage,
    update,
    boot,
  ])
    part.install();
}
