/** The junctions of the demonstration city: where two streets of the made-up map cross. */
import { shareCycle } from '../../app/core/engine/index.ts';
import { spotDefault } from '../../app/core/junction/design.ts';
import type { Phase } from '../../app/core/model/line.ts';
import type { SpotArm, SpotDesign, SpotLane } from '../../app/core/model/spot.ts';
import {
  chance,
  MAIN,
  nearestStreet,
  streetAt,
  streetName,
  toMap,
  toPlan,
} from '../../services/street-plan.ts';
import { CENTER, LANES, SPLITS, subAreaAt } from './city.ts';

const centre = toPlan(CENTER.lat, CENTER.lng);
const ORIGIN = { u: nearestStreet(centre.u), v: nearestStreet(centre.v) };

const isMain = (street: number): boolean => street % MAIN === 0;
const stem = (name: string): string => name.replace(/(大道|路)$/, '');

export interface Junction {
  name: string;
  lat: number;
  lng: number;
  /** Its width decides how long pedestrians need. */
  roadWidth: number;
  phases: Phase[];
  design: SpotDesign;
}

/** No two junctions are alike: times and flows differ a little from place to place, but not from build to build. */
function varied(value: number, share: number, i: number, j: number, salt: number): number {
  return value * (1 + share * (2 * chance(i, j, salt) - 1));
}

function phasesAt(i: number, j: number): Phase[] {
  const kind = !isMain(i) ? 'east' : !isMain(j) ? 'north' : 'main';
  const phases = structuredClone(SPLITS[kind]);
  const shift = Math.round(8 * (chance(i, j, 71) - 0.5));
  const crossing = kind === 'north' ? 0 : 2;
  phases[kind === 'north' ? 1 : 0].time += shift;
  phases[crossing].time -= shift;
  // Before they were coordinated, each ran a cycle of its own.
  const times = shareCycle(
    phases.map((p) => p.time),
    80 + 5 * Math.round(8 * chance(i, j, 72)),
  );
  return phases.map((p, n) => ({ ...p, time: times[n] }));
}

function approach(name: string, main: boolean, meetsMain: boolean, at: [number, number, number]): SpotArm {
  const flows = !main ? LANES.street : meetsMain ? LANES.widened : LANES.main;
  const last = flows.length - 1;
  const lefts = flows === LANES.widened ? 2 : 1;
  const lanes = flows.map((flow, lane): SpotLane => {
    const t = lane < lefts ? 'left' : lane < last ? 'straight' : 'sr';
    const q = Math.round(varied(flow, 0.22, ...at) / 5) * 5;
    // Two lanes that turn left beside each other never give way.
    return t === 'left' && lefts > 1 ? { t, q, ltMode: 'pro' } : { t, q };
  });
  return { name, crossLen: main ? 20 : 14, lanes };
}

/** The crossing that lies so many streets to the east and to the north of the centre. */
export function junctionAt(east: number, north: number): Junction {
  const [i, j] = [ORIGIN.u + east, ORIGIN.v + north];
  const [lat, lng] = toMap({ u: streetAt('u', i), v: streetAt('v', j) }).map((x) => Number(x.toFixed(6)));
  const [northward, eastward] = [streetName('u', i), streetName('v', j)];
  const name = `${stem(northward)}${stem(eastward)}路口`;
  const both = isMain(i) && isMain(j);
  const arm = (street: string, main: boolean, salt: number) => approach(street, main, both, [i, j, salt]);
  const design: SpotDesign = {
    ...spotDefault(),
    name,
    lat,
    lng,
    sub: subAreaAt(east, north),
    phf: 0.9,
    median: both,
    chanIsle: both,
    arms: {
      N: arm(northward, isMain(i), 61),
      E: arm(eastward, isMain(j), 62),
      S: arm(northward, isMain(i), 63),
      W: arm(eastward, isMain(j), 64),
    },
  };
  return { name, lat, lng, roadWidth: both ? 40 : 30, phases: phasesAt(i, j), design };
}

export function arterialName(leads: 'east' | 'north', street: number): string {
  return leads === 'east' ? streetName('v', ORIGIN.v + street) : streetName('u', ORIGIN.u + street);
}
