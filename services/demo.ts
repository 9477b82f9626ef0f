/** Lets the program that is started next in this process use the stand-ins of the map service and the model. */
import { randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createAdministrator } from './cloud/administrator.ts';
import { CloudDatabase } from './cloud/database.ts';
import { startMapService } from './map-service.ts';
import { startModelService } from './model-service.ts';

const [map, model] = await Promise.all([startMapService(), startModelService()]);
// What the user gives there counts over them.
const given: object = JSON.parse(process.env.QUILVANE_CONFIG || '{}');
process.env.QUILVANE_CONFIG = JSON.stringify({ ...map.config, ...model.config, ...given });

const folder = process.env.QUILVANE_HOME!;
mkdirSync(folder, { recursive: true });
const accounts = await CloudDatabase.open(join(folder, 'cloud.db'));
const password = randomBytes(4).toString('hex');
const name = createAdministrator(accounts, { name: '演示', password }, 'u_demo');
accounts.close();
console.log(`用户名 ${name}，密码 ${password}`);
