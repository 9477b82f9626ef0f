import { expect, test } from 'vitest';
import { qvDistrictFlatten, qvDistrictIsAggregate } from '../app/geo/districts.ts';
import { startMapService } from './map-service.ts';
import { arterialNear } from './street-plan.ts';

test('names, traffic and tiles agree on where the streets are', async () => {
  const service = await startMapService();
  const ask = async (path: string) =>
    (await fetch(`${service.url}${path}&key=k`)).json() as Promise<Record<string, never>>;
  const { name, crossings } = arterialNear(31.23, 121.47, 'east', 4);
  const { lat, lng, street } = crossings[2];

  const { regeocode } = (await ask(`/v3/geocode/regeo?location=${lng},${lat}&extensions=all`)) as unknown as {
    regeocode: { roadinters: { first_name: string; second_name: string }[] };
  };
  expect(regeocode.roadinters[0]).toMatchObject({ first_name: street, second_name: name });

  // A box of 0.01 degrees to each side of the crossing, so the street called `name` runs through
  // it.
  const rectangle = `${lng - 0.01},${lat - 0.01};${lng + 0.01},${lat + 0.01}`;
  const { trafficinfo } = (await ask(
    `/v3/traffic/status/rectangle?rectangle=${rectangle}&extensions=all`,
  )) as unknown as { trafficinfo: { roads: { name: string }[] } };
  expect(trafficinfo.roads.map((road) => road.name)).toContain(name);

  // Two levels are needed: a municipality's first level is only the group that holds its
  // districts.
  const shanghai = await ask('/v3/config/district?keywords=上海市&subdistrict=2');
  expect(qvDistrictIsAggregate(shanghai)).toBe(true);
  expect(qvDistrictFlatten(shanghai)).toHaveLength(16);
  await service.close();
});
