/** Addresses outside the local server. An empty one is not set: what needs it is left out or stays local. */
export const addresses = {
  /** Serves the tiles of the drawn city; `{s}` is the host number. */
  mapTiles: 'https://webrd0{s}.is.autonavi.com',
  /** Serves the live-traffic tiles. */
  trafficTiles: 'https://tm.amap.com',
  /** Opens the hosted edition to readers without an account. */
  shareCode: 'K7TRW2PLQN',
};
