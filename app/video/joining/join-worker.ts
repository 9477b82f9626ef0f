/** Joins videos into one without encoding them anew, off the page's thread and bit by bit, so that size is no matter. */
import {
  type AudioCodec,
  BlobSource,
  EncodedAudioPacketSource,
  type EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  type InputAudioTrack,
  type InputVideoTrack,
  MATROSKA,
  MP4,
  MPEG_TS,
  Mp4OutputFormat,
  Output,
  QTFF,
  StreamTarget,
  type VideoCodec,
  WEBM,
} from 'mediabunny';
import { answer } from '../worker-call.ts';
import { mergedFolder } from './merged-files.ts';
import { misfit, type PartFormat } from './part-format.ts';

export interface JoinRequest {
  parts: readonly { name: string; file: Blob }[];
  /** The file to write, among the merged ones. */
  target: string;
}
/** The number of the part that is being looked at; 0 once they are being joined. */
export type JoinNote = number;
/** Parts that hold less than they say, with the seconds that they hold. */
export type JoinResult = { part: number; brokenAt: number }[];

/**
 * One opened recording. The input stays open until the part's packets are written, because the
 * tracks read from it.
 */
interface Part {
  input: Input;
  video: InputVideoTrack;
  audio: InputAudioTrack | null;
  format: PartFormat;
}

const FORMATS = [MP4, QTFF, MATROSKA, WEBM, MPEG_TS];

/**
 * Its errors needn't explain themselves: the caller replaces them with a message that names the
 * part.
 */
async function openPart(file: Blob): Promise<Part> {
  const input = new Input({ source: new BlobSource(file), formats: FORMATS });
  const video = await input.getPrimaryVideoTrack();
  const config = await video?.getDecoderConfig();
  if (!video || !config) throw new Error('no readable video');
  const sound = await input.getPrimaryAudioTrack();
  const soundConfig = (await sound?.getDecoderConfig()) ?? null;
  const format = {
    width: await video.getDisplayWidth(),
    height: await video.getDisplayHeight(),
    video: config,
    audio: soundConfig,
  };
  // Sound without a decoder configuration counts as no sound. So `audio` and `format.audio` are
  // either both set or both null, which the joining relies on.
  return { input, video, audio: soundConfig && sound, format };
}

/** Fails in words that name the part. */
const refuse = (parts: JoinRequest['parts'], i: number, reason: string): never => {
  throw new Error(`第 ${i + 1} 段「${parts[i].name}」${reason}`);
};
const DAMAGED = '已损坏或格式不受支持';

/**
 * Opens the parts one after another, since each is compared with those before it. The first that
 * fails or doesn't fit ends the work before a target file has been created.
 */
async function openAll(parts: JoinRequest['parts'], note: (n: JoinNote) => void): Promise<Part[]> {
  const opened: Part[] = [];
  for (const [i, { file }] of parts.entries()) {
    note(i + 1);
    const part = await openPart(file).catch(() => refuse(parts, i, DAMAGED));
    const reason = misfit(
      opened.map(({ format }) => format),
      part.format,
    );
    if (reason) refuse(parts, i, `无法直接合并：${reason}`);
    opened.push(part);
  }
  return opened;
}

type Add = (packet: EncodedPacket) => Promise<void>;

/** A part's packets of picture and sound in the order of their time, so that they lie side by side in the file. */
async function* packetsOf({ video, audio }: Part, add: { video: Add; audio: Add }) {
  // Reads the first packet at once, so that each stream has one to compare before the loop begins.
  const open = async (track: InputVideoTrack | InputAudioTrack, add: Add) => {
    const packets = new EncodedPacketSink(track).packets();
    return { packets, add, next: await packets.next() };
  };
  const streams = [await open(video, add.video), ...(audio ? [await open(audio, add.audio)] : [])];
  for (;;) {
    // Takes the earliest packet that waits. With pictures at 0 and 0.04 s and sound at 0 and 0.02
    // s, the order is picture, sound, sound, picture: the sort keeps the picture first on a tie.
    const [stream] = streams
      .filter(({ next }) => !next.done)
      .sort((a, b) => a.next.value!.timestamp - b.next.value!.timestamp);
    if (!stream) return;
    yield { packet: stream.next.value!, add: stream.add };
    // Runs only when the consumer asks for more, that is, after the packet has been written. Thus
    // just one packet per stream is waiting at a time.
    stream.next = await stream.packets.next();
  }
}

/**
 * Checks all parts first, then copies their packets into one file with new times. Returns the
 * parts that ended early, which are joined as far as they go.
 */
async function join({ parts, target }: JoinRequest, note: (n: JoinNote) => void): Promise<JoinResult> {
  const opened = await openAll(parts, note);
  note(0);
  const file = await (await mergedFolder()).getFileHandle(target, { create: true });
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new StreamTarget(await file.createWritable(), { chunked: true }),
  });
  // The first part sets the codec, rotation and decoder configuration of the picture for the whole
  // file.
  const [{ video, format }] = opened;
  const picture = new EncodedVideoPacketSource((await video.getCodec()) as VideoCodec);
  output.addVideoTrack(picture, { rotation: await video.getRotation() });
  // The sound track follows the first part that has sound; without one, the file gets no sound
  // track.
  const loud = opened.find(({ audio }) => audio);
  const sound = loud && new EncodedAudioPacketSource((await loud.audio!.getCodec()) as AudioCodec);
  if (sound) output.addAudioTrack(sound);
  const add = {
    video: (packet: EncodedPacket) => picture.add(packet, { decoderConfig: format.video }),
    // Only parts with sound yield such packets, and then `loud` and `sound` exist.
    audio: (packet: EncodedPacket) => sound!.add(packet, { decoderConfig: loud!.format.audio! }),
  };
  // Tracks have to be added before this call.
  await output.start();
  const broken: JoinResult = [];
  let end = 0;
  for (const [i, part] of opened.entries()) {
    const start = end;
    // Moves the part's first packet to the end of the last part: with 10 s written and a first
    // time of 0.5 s, the shift is 9.5 s.
    const shift = start - (await part.input.getFirstTimestamp());
    for await (const { packet, add: write } of packetsOf(part, add)) {
      const timestamp = packet.timestamp + shift;
      // The packet written last needn't be the one that ends last, hence the maximum. The next
      // part starts from here.
      end = Math.max(end, timestamp + packet.duration);
      // Waiting for each write keeps reading from running ahead of the output.
      await write(packet.clone({ timestamp }));
    }
    const stated = await part.video.getDurationFromMetadata();
    // A second of difference is allowed. A part that states 60 s but holds 42.5 s is reported with
    // 42.5, counted from its own start.
    if (stated && stated > end - start + 1) broken.push({ part: i + 1, brokenAt: end - start });
    part.input.dispose();
  }
  // The file is complete only after this, so the answer that lets the page open it must come
  // later.
  await output.finalize();
  return broken;
}

answer(join);
