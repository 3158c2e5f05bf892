/*
 * Carries one finished recording through upload and page creation, and publishes each step in a
 * store that views can follow. A failed attempt leaves behind what it achieved and arms several
 * triggers for the next one: the network coming back, a change of account and, for a limited
 * number of times, a server that answers again. Each new attempt first disarms them. When the
 * recorder goes away, the save can be put into a shared list, where it stays until it is
 * forgotten.
 */
import { createStore } from 'zustand/vanilla';
import { onSignedInChange } from '../../core/accountCaches';
import { saveAttachment } from '../../core/saveExportFile';
import { isUnreachable } from '../../data/autosave/reconnect';
import { toSafeStorageFileName } from '../../data/blocks/mediaStorage';
import { holdFailedRequest } from '../../kit/failedRequests';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { singleFlight } from '../../shared/singleFlight';
import { getOwnerToken } from './ownerAccess';
import { createUploadedRecordingPage, type RecordingDetails, uploadRecordingMedia } from './recordingsService';
import { guardAgainstUnload, unsavedRecordings } from './unsavedRecordings';

/** How often a recording, which can be large, is sent again only because the server answers once more. */
const REPEATS = 3;

export interface SavedRecording {
  url: string | undefined;
  filename: string | undefined;
  pageId: string;
  page?: PageRecord;
  transcriptionInitiated?: boolean;
  hasFilledRoom?: boolean | undefined;
}

export type SaveProgress =
  | { phase: 'uploading'; fraction: number }
  | { phase: 'creating' }
  | { phase: 'failed'; message: string }
  | { phase: 'saved'; saved: SavedRecording };

/** A stopped recording on its way to a page. It holds the media until that page exists, however often saving fails. */
export class RecordingSave {
  readonly store = createStore<SaveProgress>(() => ({ phase: 'uploading', fraction: 0 }));
  /**
   * Kept after a successful upload, so that a failure in creating the page does not send the media
   * again.
   */
  private uploaded: { signedUrl: string; fileSize: number } | null = null;
  private repeatsLeft = REPEATS;
  /**
   * These two do nothing until a failure replaces them, so the first attempt can call them as
   * well.
   */
  private stopHolding = () => {};
  private stopFollowingAccount = () => {};
  /**
   * Taken on construction, before any attempt, and released when the page exists or the recording
   * is forgotten.
   */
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
      // The token is asked for again here, because the upload may have taken long or been done in
      // an earlier attempt.
      const { page, transcriptionInitiated } = await createUploadedRecordingPage(await getOwnerToken(this.userId), {
        ...this.details,
        ...this.uploaded,
      });
      // A reply without a page id counts as a failure, so the media is still held and a retry only
      // creates the page.
      if (!page?.id) throw new Error('The server did not create a page for the recording.');
      this.releaseGuard();
      const saved = {
        url: this.uploaded.signedUrl,
        filename: this.details.fileName,
        pageId: page.id,
        page,
        transcriptionInitiated,
        hasFilledRoom: this.details.hasFilledRoom,
      };
      this.show({ phase: 'saved', saved });
    } catch (error) {
      logger.error('Error saving recording:', error);
      this.awaitedAt = null;
      window.addEventListener('online', this.retry);
      // The owner may come back.
      this.stopFollowingAccount = onSignedInChange(() => setTimeout(this.retry));
      // `upload` wraps its errors to give them a readable message; whether the server was
      // unreachable can only be told from the cause.
      const reason = error instanceof Error && error.cause ? error.cause : error;
      // With three repeats, an unreachable server gets at most four attempts this way. Afterwards
      // the network, the account or the user can still start one.
      if (isUnreachable(reason) && this.repeatsLeft > 0) this.stopHolding = holdFailedRequest(this.repeat);
      this.show({ phase: 'failed', message: errorText(error, 'Unknown error') });
    }
    return this.store.getState();
  });

  /**
   * The phase is checked because a trigger may fire late, when another attempt is already
   * uploading or has saved.
   */
  private readonly retry = async () => {
    if (this.store.getState().phase === 'failed') await this.run();
  };

  /**
   * Only repeats through the held request use up the allowance; attempts by hand or through
   * `retry` directly do not.
   */
  private readonly repeat = () => {
    this.repeatsLeft -= 1;
    return this.retry();
  };

  private stopWaiting(): void {
    window.removeEventListener('online', this.retry);
    this.stopFollowingAccount();
    this.stopHolding();
  }

  async download(): Promise<void> {
    await saveAttachment(await this.readMedia(), toSafeStorageFileName(this.details.fileName));
  }

  /** Hands the recording to the frame, because its recorder is going away. */
  detach(awaitedAt: string | null = null): void {
    // After a failure nobody is waiting for the page any more, so a late address is not taken.
    if (this.store.getState().phase !== 'failed') this.awaitedAt = awaitedAt;
    // Detaching twice lists the save once. The `true` replaces the state; merging would turn the
    // array into a plain object.
    unsavedRecordings.setState((saves) => (saves.includes(this) ? saves : [...saves, this]), true);
  }

  forget(): void {
    this.stopWaiting();
    this.releaseGuard();
    unsavedRecordings.setState((saves) => saves.filter((save) => save !== this), true);
  }

  private show(progress: SaveProgress): void {
    // Replaces the whole state, so that a `fraction` or `message` does not linger in the next
    // phase.
    this.store.setState(progress, true);
  }

  private async upload() {
    const accessToken = await getOwnerToken(this.userId);
    const onProgress = (fraction: number) => this.show({ phase: 'uploading', fraction });
    // Comes after the token, so a retry that cannot get one stays in 'failed' and never shows an
    // upload.
    onProgress(0);
    const file = await this.readMedia();
    const { fileName, filePath, mimeType } = this.details;
    const upload = { file, fileName, filePath, accessToken, contentType: mimeType, onProgress };
    const reply = await uploadRecordingMedia(upload).catch((error: unknown) => {
      throw new Error(`Upload failed: ${errorText(error, 'Unknown error')}`, { cause: error });
    });
    if (!reply?.signedUrl) throw new Error('Failed to generate secure access URL');
    return { signedUrl: reply.signedUrl, fileSize: file.size };
  }
}
