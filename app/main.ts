/**
 * The page from its empty body to the first render, in this order: the frame, every subsystem's operations,
 * wrappers and guards, the boot of the work state, the first render, and what waits for it.
 * Importing a module has no effect; everything happens in the `install` functions called here.
 */
import './styles/index.ts';
import * as archive from './archive/index.ts';
import * as arterial from './arterial/index.ts';
import { listen } from './core/events.ts';
import * as core from './core/index.ts';
import { runReady } from './core/page.ts';
import { attempt } from './core/registry.ts';
import * as geo from './geo/index.ts';
import * as monitor from './monitor/index.ts';
import { hideUnbuiltControls, mountFrame } from './shell/frame.ts';
import * as shell from './shell/index.ts';
import * as spot from './spot/index.ts';

mountFrame();
listen();
for (const subsystem of [core, geo, shell, arterial, spot, archive, monitor]) subsystem.install();
arterial.wrapOperations();
hideUnbuiltControls();
attempt('qvBootV2');
attempt('init');
runReady();
