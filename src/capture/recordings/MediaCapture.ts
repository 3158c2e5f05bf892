import { logger } from '../../shared/logger';
import { getOwnerToken } from './ownerAccess';
import { readRecordingRoom } from './recordingsService';
import { guardAgainstUnload } from './unsavedRecordings';

const SLICE_MS = 1000;

/** How long a recorder may take to encode its first picture. */
const LONGEST_BEGINNING_MS = 10_000;

/** One run of a media recorder, from its start to the finished file. */
export class MediaCapture {
  private readonly recorder: MediaRecorder;
  private hasBegun = false;
  /** The most bytes that can be stored, once that is known. */
  private room = Number.POSITIVE_INFINITY;
  /** Whether it ended by itself, because there is no room for a longer one. */
  hasFilledRoom = false;
  /** Resolves with everything recorded, also when the recorder stops by itself because its source is gone. */
  readonly finished: Promise<Blob>;

  constructor(
    userId: string,
    stream: MediaStream,
    {
      defaultType,
      onError,
      ...options
    }: MediaRecorderOptions & {
      defaultType: string;
      onError?: (event: ErrorEvent) => void;
    },
  ) {
    const recorder = new MediaRecorder(stream, options);
    const slices: Blob[] = [];
    let size = 0;
    recorder.ondataavailable = ({ data }) => {
      if (data.size === 0) return;
      slices.push(data);
      size += data.size;
      // The next slice is about as large.
      if (size + data.size <= this.room || recorder.state === 'inactive') return;
      this.hasFilledRoom = true;
      recorder.stop();
    };
    recorder.onerror = onError ?? null;
    recorder.onstart = () => {
      this.hasBegun = true;
    };
    recorder.start(SLICE_MS);
    getOwnerToken(userId)
      .then(readRecordingRoom)
      .then((room) => {
        this.room = room ?? Number.POSITIVE_INFINITY;
      })
      .catch((error: unknown) => logger.warn('How long the recording can be is not known:', error));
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
