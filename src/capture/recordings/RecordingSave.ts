import { createStore } from 'zustand/vanilla';
import { BackendClient } from '../../core/backend/BackendClient';
import { saveAttachment } from '../../core/saveExportFile';
import { isUnreachable } from '../../data/autosave/reconnect';
import { toSafeStorageFileName } from '../../data/blocks/mediaStorage';
import { holdFailedLoad } from '../../kit/failedLoads';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { singleFlight } from '../../shared/singleFlight';
import { createUploadedRecordingPage, type RecordingDetails, uploadRecordingMedia } from './recordingsService';
import { guardAgainstUnload, unsavedRecordings } from './unsavedRecordings';

/** How often a recording, which can be large, is sent again only because the server answers once more. */
const REPEATS = 3;

export interface SavedRecording {
  url: string | undefined;
  filename: string | undefined;
  pageId: string;
  transcriptionInitiated?: boolean;
}

export type SaveProgress =
  | { phase: 'uploading'; fraction: number }
  | { phase: 'creating' }
  | { phase: 'failed'; message: string }
  | { phase: 'saved'; saved: SavedRecording };

/** A stopped recording on its way to a page. It holds the media until that page exists, however often saving fails. */
export class RecordingSave {
  readonly store = createStore<SaveProgress>(() => ({ phase: 'uploading', fraction: 0 }));
  private uploaded: { signedUrl: string; fileSize: number } | null = null;
  private repeatsLeft = REPEATS;
  private stopHolding = () => {};
  private readonly releaseGuard = guardAgainstUnload();
  /** The address at which the user closed the recorder and waits for the page; null once saving has failed. */
  awaitedAt: string | null = null;

  constructor(
    readonly userId: string,
    readonly details: RecordingDetails,
    private readonly readMedia: () => Blob | Promise<Blob>,
  ) {}

  /** Saves, or goes on where the last attempt failed. Never rejects: `store` tells how it went. */
  readonly run = singleFlight(async (): Promise<SaveProgress> => {
    this.stopWaiting();
    try {
      this.uploaded ??= await this.upload();
      this.show({ phase: 'creating' });
      const { page, transcriptionInitiated } = await createUploadedRecordingPage({ ...this.details, ...this.uploaded });
      if (!page?.id) throw new Error('The server did not create a page for the recording.');
      this.releaseGuard();
      const saved = {
        url: this.uploaded.signedUrl,
        filename: this.details.fileName,
        pageId: page.id,
        transcriptionInitiated,
      };
      this.show({ phase: 'saved', saved });
    } catch (error) {
      logger.error('Error saving recording:', error);
      this.awaitedAt = null;
      window.addEventListener('online', this.retry);
      const reason = error instanceof Error && error.cause ? error.cause : error;
      if (isUnreachable(reason) && this.repeatsLeft > 0) this.stopHolding = holdFailedLoad(this.repeat);
      this.show({ phase: 'failed', message: errorText(error, 'Unknown error') });
    }
    return this.store.getState();
  });

  private readonly retry = async () => {
    // Another person may be signed in by now, who has no right to its files.
    const { session } = (await BackendClient.auth.getSession()).data;
    if (session?.user.id === this.userId && this.store.getState().phase === 'failed') await this.run();
  };

  private readonly repeat = () => {
    this.repeatsLeft -= 1;
    return this.retry();
  };

  private stopWaiting(): void {
    window.removeEventListener('online', this.retry);
    this.stopHolding();
  }

  async download(): Promise<void> {
    await saveAttachment(await this.readMedia(), toSafeStorageFileName(this.details.fileName));
  }

  /** Hands the recording to the frame, because its recorder is going away. */
  detach(awaitedAt: string | null = null): void {
    if (this.store.getState().phase !== 'failed') this.awaitedAt = awaitedAt;
    unsavedRecordings.setState((saves) => (saves.includes(this) ? saves : [...saves, this]), true);
  }

  forget(): void {
    this.stopWaiting();
    this.releaseGuard();
    unsavedRecordings.setState((saves) => saves.filter((save) => save !== this), true);
  }

  private show(progress: SaveProgress): void {
    this.store.setState(progress, true);
  }

  private async upload() {
    const onProgress = (fraction: number) => this.show({ phase: 'uploading', fraction });
    onProgress(0);
    const file = await this.readMedia();
    const { fileName, filePath, mimeType } = this.details;
    const reply = await uploadRecordingMedia({ file, fileName, filePath, contentType: mimeType, onProgress }).catch(
      (error: unknown) => {
        throw new Error(`Upload failed: ${errorText(error, 'Unknown error')}`, { cause: error });
      },
    );
    if (!reply?.signedUrl) throw new Error('Failed to generate secure access URL');
    return { signedUrl: reply.signedUrl, fileSize: file.size };
  }
}
