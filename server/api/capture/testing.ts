import { readFile, writeFile } from 'node:fs/promises';
import {
  EncodedAudioPacketSource,
  EncodedPacket,
  FilePathTarget,
  Mp4OutputFormat,
  Output,
  WebMOutputFormat,
} from 'mediabunny';

const OPUS_HEADER = Buffer.from('4f707573486561640101000080bb0000000000', 'hex');

/** Writes sound as a browser records it: WebM without a length or an index. The packets are filler, 20 ms each. */
export async function writeLiveRecording(path: string, seconds: number, bytesPerSecond: number): Promise<void> {
  const output = new Output({ format: new WebMOutputFormat({ appendOnly: true }), target: new FilePathTarget(path) });
  const source = new EncodedAudioPacketSource('opus');
  output.addAudioTrack(source);
  await output.start();
  const decoderConfig = { codec: 'opus', sampleRate: 48_000, numberOfChannels: 1, description: OPUS_HEADER };
  const data = new Uint8Array(bytesPerSecond / 50).fill(0xf8);
  for (let index = 0; index < seconds * 50; index++) {
    await source.add(new EncodedPacket(data, 'key', index / 50, 0.02), { decoderConfig });
  }
  await output.finalize();
}

const AAC_SECONDS = 1024 / 48_000;

/** Writes sound as another browser records it: MP4 in fragments of a second, of which the last one stands there twice. */
export async function writeRepeatingRecording(path: string, packets: number): Promise<void> {
  const format = new Mp4OutputFormat({ fastStart: 'fragmented', minimumFragmentDuration: 1 });
  const output = new Output({ format, target: new FilePathTarget(path) });
  const source = new EncodedAudioPacketSource('aac');
  output.addAudioTrack(source);
  await output.start();
  const description = Buffer.from('1188', 'hex');
  const decoderConfig = { codec: 'mp4a.40.2', sampleRate: 48_000, numberOfChannels: 1, description };
  for (let index = 0; index < packets; index++) {
    const packet = new EncodedPacket(new Uint8Array(80), 'key', index * AAC_SECONDS, AAC_SECONDS);
    await source.add(packet, { decoderConfig });
  }
  await output.finalize();
  const file = await readFile(path);
  // A box begins with its length, and its name follows.
  const [fragment, end] = ['moof', 'mfra'].map((name) => file.lastIndexOf(name) - 4);
  await writeFile(path, Buffer.concat([file.subarray(0, end), file.subarray(fragment, end)]));
}
