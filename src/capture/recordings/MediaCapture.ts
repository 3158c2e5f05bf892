import { guardAgainstUnload } from './unsavedRecordings';

/** How long a recorder may take to encode its first picture. */
const LONGEST_BEGINNING_MS = 10_000;

/** One run of a media recorder, from its start to the finished file. */
export class MediaCapture {
  private readonly recorder: MediaRecorder;
  private hasBegun = false;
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
    recorder.onstart = () => {
      this.hasBegun = true;
    };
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
    const end = () => {
      if (this.recorder.state !== 'inactive') this.recorder.stop();
    };
    if (this.hasBegun) {
      end();
      return;
    }
    // Stopped before its first picture is encoded, a recorder delivers nothing. Paused, it gets none that comes late.
    this.resume();
    this.recorder.addEventListener('start', end);
    setTimeout(end, LONGEST_BEGINNING_MS);
  }
}
