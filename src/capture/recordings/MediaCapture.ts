import { guardAgainstUnload } from './unsavedRecordings';

/** One run of a media recorder, from its start to the finished file. */
export class MediaCapture {
  private readonly recorder: MediaRecorder;
  /** Resolves with everything recorded, also when the recorder stops by itself because its source is gone. */
  readonly finished: Promise<Blob>;

  constructor(
    stream: MediaStream,
    {
      defaultType,
      sliceMs,
      onError,
      ...options
    }: MediaRecorderOptions & {
      defaultType: string;
      sliceMs?: number;
      onError?: (event: ErrorEvent) => void;
    },
  ) {
    const recorder = new MediaRecorder(stream, options);
    const slices: Blob[] = [];
    recorder.ondataavailable = ({ data }) => data.size > 0 && slices.push(data);
    recorder.onerror = onError ?? null;
    recorder.start(sliceMs);
    const releaseGuard = guardAgainstUnload();
    this.recorder = recorder;
    this.finished = new Promise((resolve) => {
      recorder.onstop = () => {
        releaseGuard();
        resolve(new Blob(slices, { type: recorder.mimeType || slices[0]?.type || defaultType }));
      };
    });
  }

  pause(): void {
    if (this.recorder.state === 'recording') this.recorder.pause();
  }

  resume(): void {
    if (this.recorder.state === 'paused') this.recorder.resume();
  }

  stop(): void {
    if (this.recorder.state !== 'inactive') this.recorder.stop();
  }
}
