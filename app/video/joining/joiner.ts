/** Joins videos in the order given. Loaded when it is first needed. */

import { ask } from '../worker-call.ts';
import type { JoinNote, JoinRequest, JoinResult } from './join-worker.ts';
import { holdMerged, mergedFolder, sweepMerged } from './merged-files.ts';

export interface MergedVideo {
  file: File;
  /** Its name among the merged files, by which it is held. */
  name: string;
  release: () => void;
  broken: JoinResult;
}

/** `heed` hears which part is being looked at, and 0 once they are being joined. */
export async function joinVideos(
  parts: JoinRequest['parts'],
  title: string,
  heed: (part: JoinNote) => void,
): Promise<MergedVideo> {
  const name = `${crypto.randomUUID()}.mp4`;
  const release = await holdMerged(name);
  const worker = new Worker(new URL('./join-worker.ts', import.meta.url), { type: 'module' });
  try {
    const broken = await ask<JoinRequest, JoinNote, JoinResult>(worker, { parts, target: name }, heed);
    const file = await (await (await mergedFolder()).getFileHandle(name)).getFile();
    return { file: new File([file], title, { type: 'video/mp4' }), name, release, broken };
  } catch (error) {
    release();
    sweepMerged();
    throw error;
  } finally {
    worker.terminate();
  }
}
