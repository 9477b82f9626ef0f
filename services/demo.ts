/** Lets the program that is started next in this process use the stand-ins of the map service and the model. */
import { startMapService } from './map-service.ts';
import { startModelService } from './model-service.ts';

const [map, model] = await Promise.all([startMapService(), startModelService()]);
process.env.QUILVANE_CONFIG = JSON.stringify({ ...map.config, ...model.config });
