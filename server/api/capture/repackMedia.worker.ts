// Copies the packets of a recording into new files. Nothing is decoded, and only a few packets are in memory at a time.
import {
  EncodedAudioPacketSource,
  type EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  FilePathSource,
  FilePathTarget,
  Input,
  type InputAudioTrack,
  type InputTrack,
  MATROSKA,
  MP4,
  Mp4OutputFormat,
  Output,
  WEBM,
  WebMOutputFormat,
} from 'mediabunny';
import { createBufferCollector } from '../../workers/bufferCollector';

export type RepackTask =
  /** Browsers record WebM without length or index, so players cannot seek in it; the copy has both. */
  | { kind: 'seekable'; source: string; target: string }
  /** The sound alone, in files of at most `maxBytes`, named `<target>-<number>`. */
  | { kind: 'audioParts'; source: string; target: string; maxBytes: number };

export interface MediaFile {
  path: string;
  mimeType: string;
  seconds: number;
}

const BUFFER_BYTES = 2 ** 20;
/** What a container adds to each packet, generously. */
const PACKET_OVERHEAD = 16;

type AddPacket = (packet: EncodedPacket) => Promise<void>;

const openOutput = (path: string, format: WebMOutputFormat | Mp4OutputFormat) =>
  new Output({ format, target: new FilePathTarget(path, { chunkSize: BUFFER_BYTES }) });

async function addTrack(output: Output, track: InputTrack): Promise<AddPacket> {
  if (track.isVideoTrack() && track.codec) {
    const [source, decoderConfig] = [new EncodedVideoPacketSource(track.codec), await track.getDecoderConfig()];
    output.addVideoTrack(source);
    return (packet) => source.add(packet, decoderConfig ? { decoderConfig } : {});
  }
  if (track.isAudioTrack() && track.codec) {
    const [source, decoderConfig] = [new EncodedAudioPacketSource(track.codec), await track.getDecoderConfig()];
    output.addAudioTrack(source);
    return (packet) => source.add(packet, decoderConfig ? { decoderConfig } : {});
  }
  throw new Error('The recording holds a track of an unknown kind.');
}

async function writeSeekable(tracks: InputTrack[], path: string): Promise<MediaFile> {
  const output = openOutput(path, new WebMOutputFormat());
  const readers = await Promise.all(
    tracks.map(async (track) => {
      const sink = new EncodedPacketSink(track);
      return { sink, add: await addTrack(output, track), packet: await sink.getFirstPacket() };
    }),
  );
  await output.start();
  const release = createBufferCollector('major');
  let seconds = 0;
  for (;;) {
    // Always the earliest packet of any track: the writer would otherwise hold one whole track in memory.
    const timeOf = ({ packet }: (typeof readers)[number]) => packet?.timestamp ?? Number.POSITIVE_INFINITY;
    const next = readers.reduce((earliest, reader) => (timeOf(reader) < timeOf(earliest) ? reader : earliest));
    if (!next.packet) break;
    await next.add(next.packet);
    release(next.packet.byteLength);
    seconds = Math.max(seconds, next.packet.timestamp + next.packet.duration);
    next.packet = await next.sink.getNextPacket(next.packet);
  }
  await output.finalize();
  return { path, mimeType: output.format.mimeType, seconds };
}

/** Some browsers write the last packets of a recording twice, and a file must not go back in time. */
async function getLaterPacket(sink: EncodedPacketSink, last: EncodedPacket): Promise<EncodedPacket | null> {
  let next = await sink.getNextPacket(last);
  while (next && next.timestamp <= last.timestamp) next = await sink.getNextPacket(next);
  return next;
}

async function writeAudioParts(track: InputAudioTrack, target: string, maxBytes: number): Promise<MediaFile[]> {
  const sink = new EncodedPacketSink(track);
  const parts: MediaFile[] = [];
  let packet = await sink.getFirstPacket();
  while (packet) {
    const isWebM = track.codec === 'opus' || track.codec === 'vorbis';
    const part = { path: `${target}-${parts.length}`, mimeType: isWebM ? 'audio/webm' : 'audio/mp4', seconds: 0 };
    const output = openOutput(part.path, isWebM ? new WebMOutputFormat() : new Mp4OutputFormat());
    const add = await addTrack(output, track);
    await output.start();
    const start = packet.timestamp;
    for (let bytes = 0; packet && bytes < maxBytes; packet = await getLaterPacket(sink, packet)) {
      await add(packet.clone({ timestamp: packet.timestamp - start }));
      bytes += packet.byteLength + PACKET_OVERHEAD;
      part.seconds = packet.timestamp + packet.duration - start;
    }
    await output.finalize();
    parts.push(part);
  }
  return parts;
}

/** The files that were written; none when there is nothing to do. */
export default async function repackMedia(task: RepackTask): Promise<MediaFile[]> {
  const source = new FilePathSource(task.source, { maxCacheSize: 2 * BUFFER_BYTES });
  const input = new Input({ source, formats: [WEBM, MATROSKA, MP4] });
  try {
    if (task.kind === 'seekable') {
      return (await input.getFormat()) === WEBM ? [await writeSeekable(await input.getTracks(), task.target)] : [];
    }
    const audio = await input.getPrimaryAudioTrack();
    return audio ? await writeAudioParts(audio, task.target, task.maxBytes) : [];
  } finally {
    input.dispose();
  }
}
