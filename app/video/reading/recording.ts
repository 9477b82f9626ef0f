/** A video file, of which single pictures are wanted. */
import { after } from '../../core/kit/time.ts';

const OPEN_MS = 12_000;
const SEEK_MS = 3000;
/** A picture may be so much older than the moment that was asked for. */
const LAG_SEC = 1;

/** In pixels. */
export interface PictureSize {
  width: number;
  height: number;
}

export interface Recording<Picture = HTMLVideoElement> extends PictureSize {
  /** Seconds, as the file states them. */
  duration: number;
  /** The picture at a time in seconds, or where the recording breaks off before it. */
  frameAt(t: number): Promise<{ picture: Picture } | { brokenAt: number }>;
  close(): void;
}

/** Waits for the first of these events; false when none comes within `ms`. */
function firstOf(video: HTMLVideoElement, events: readonly string[], ms: number): Promise<boolean> {
  return new Promise((resolve) => {
    const done = new AbortController();
    const finish = (came: boolean) => {
      timer.stop();
      done.abort();
      resolve(came);
    };
    const timer = after(ms, () => finish(false));
    for (const event of events) video.addEventListener(event, () => finish(true), { signal: done.signal });
  });
}

async function waitForSize(video: HTMLVideoElement): Promise<void> {
  const end = performance.now() + OPEN_MS;
  while (!video.videoWidth) {
    // With data but without a size there is only sound, or a picture that this browser can't decode.
    if (video.error || video.readyState >= video.HAVE_CURRENT_DATA) throw new Error('视频读取失败');
    const left = end - performance.now();
    if (left <= 0) throw new Error('视频元数据读取超时');
    await firstOf(video, ['loadedmetadata', 'loadeddata', 'resize', 'error'], left);
  }
}

export async function openRecording(file: Blob): Promise<Recording> {
  const video = document.createElement('video');
  video.muted = true;
  video.preload = 'auto';
  video.src = URL.createObjectURL(file);
  const close = () => {
    URL.revokeObjectURL(video.src);
    video.removeAttribute('src');
    video.load();
  };
  try {
    await waitForSize(video);
    if (!Number.isFinite(video.duration) || video.duration <= 0) throw new Error('无法获取视频时长');
  } catch (error) {
    close();
    throw error;
  }

  const { duration, videoWidth: width, videoHeight: height } = video;
  /** When the picture that the video shows was taken. */
  let taken = 0;
  /** False when the picture didn't come in time. */
  const seek = async (t: number): Promise<boolean> => {
    video.currentTime = t;
    const came = await firstOf(video, ['seeked', 'error'], SEEK_MS);
    if (came && !video.error) {
      const frame = new VideoFrame(video);
      taken = frame.timestamp / 1e6;
      frame.close();
    }
    return came;
  };
  return {
    duration,
    width,
    height,
    async frameAt(t) {
      const isOld = (await seek(t)) && taken < t - LAG_SEC;
      // Past the end of the data each seek succeeds and shows the last picture again.
      if (isOld && (await seek(duration)) && taken < t) return { brokenAt: taken };
      if (video.error) return { brokenAt: taken };
      if (isOld) await seek(t);
      return { picture: video };
    },
    close,
  };
}
