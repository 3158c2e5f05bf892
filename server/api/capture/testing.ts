import { EncodedAudioPacketSource, EncodedPacket, FilePathTarget, Output, WebMOutputFormat } from 'mediabunny';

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
