/** Lets the program that is started next in this process use the map service's stand-in. */
import { startMapService } from './map-service.ts';

const { config } = await startMapService();
process.env.QUILVANE_CONFIG = JSON.stringify(config);
