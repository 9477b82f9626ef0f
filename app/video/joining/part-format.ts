/** Whether videos can be joined without being encoded anew. */

export interface PartFormat {
  width: number;
  height: number;
  video: VideoDecoderConfig;
  /** Null when the part has no sound. */
  audio: AudioDecoderConfig | null;
}

/** The set-up bytes of a decoder; they differ from encoder to encoder. */
const setup = ({ description }: VideoDecoderConfig | AudioDecoderConfig): string => {
  if (!description) return '';
  const bytes = ArrayBuffer.isView(description)
    ? new Uint8Array(description.buffer, description.byteOffset, description.byteLength)
    : new Uint8Array(description);
  return bytes.join();
};
const soundOf = (audio: AudioDecoderConfig): string =>
  [audio.codec, audio.sampleRate, audio.numberOfChannels, setup(audio)].join('/');

/** What keeps a part from being joined to those before it, or nothing. */
export function misfit(before: readonly PartFormat[], part: PartFormat): string | null {
  const [first] = before;
  if (!first) return null;
  if (part.width !== first.width || part.height !== first.height)
    return `画面尺寸为 ${part.width}×${part.height}，而第 1 段为 ${first.width}×${first.height}`;
  if (part.video.codec !== first.video.codec)
    return `视频编码为 ${part.video.codec}，而第 1 段为 ${first.video.codec}`;
  if (setup(part.video) !== setup(first.video)) return '视频编码参数与第 1 段不同';
  const sound = before.find(({ audio }) => audio)?.audio;
  return sound && part.audio && soundOf(part.audio) !== soundOf(sound) ? '声音格式与前面的录像不同' : null;
}
