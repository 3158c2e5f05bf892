/*
 * Talks to the backend's recording endpoints on behalf of one account, whose access token each
 * request takes as an argument. A finished recording takes two steps: its media is uploaded, which
 * can yield a signed URL, and then a page is created from that URL together with the recording's
 * details. Live previews go a separate way and send audio just to get text back. Upload errors are
 * reworded from the response body before they reach the caller.
 */
import { ApiError, apiRequest } from '../../core/backend/apiRequest';
import { deviceTimeZone } from '../../platform/deviceZone';
import { isPlainRecord, nonEmptyText } from '../../shared/json';
import type { RecordingKind } from '../../shared/recordingPageDefaults';
import type { PageRecord } from '../../shared/records';

export interface DeviceRecordingTimestamp {
  recordedAt: string;
  recordedAtTimeZone: string;
  recordedAtLabel: string;
}

/**
 * The same instant in three forms: UTC, the device's zone, and a label in the device's locale.
 */
export function getDeviceRecordingTimestamp(when?: Date | string | number): DeviceRecordingTimestamp {
  // Only null and undefined mean now; a 0 is kept as the start of 1970. An unreadable date falls
  // back to the current time, since toISOString would throw on it.
  const given = new Date(when ?? Date.now());
  const date = Number.isNaN(given.getTime()) ? new Date() : given;
  return {
    recordedAt: date.toISOString(),
    recordedAtTimeZone: deviceTimeZone(),
    recordedAtLabel: date.toLocaleString(undefined, {
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: '2-digit',
      second: '2-digit',
      timeZoneName: 'short',
    }),
  };
}

/**
 * The order is the priority: with both a message and a code present, the message is shown.
 */
const ERROR_KEYS = ['message', 'error', 'details', 'detail', 'description', 'code'];

/** The first text in an error body, at any depth: storage services and proxies nest theirs. */
function formatRecordingError(value: unknown): string | null {
  if (!isPlainRecord(value)) return nonEmptyText(value);
  // Each key is searched to its full depth before the next one counts. In { error: { message: 'Too
  // large' } } the outer message yields nothing, so the text comes from inside error.
  return ERROR_KEYS.map((key) => formatRecordingError(value[key])).find(Boolean) ?? null;
}

/** The most bytes that a recording can have that begins now; null where nothing limits it. */
export const readRecordingRoom = async (accessToken: string): Promise<number | null> =>
  (await apiRequest<{ bytes: number | null }>('/recordings/room', { accessToken })).bytes;

interface MediaUpload {
  file: Blob;
  fileName: string;
  filePath: string;
  accessToken: string;
  contentType?: string;
  onProgress?: (fraction: number) => void;
}

export async function uploadRecordingMedia(upload: MediaUpload): Promise<{ signedUrl?: string } | null> {
  const { file, fileName, filePath, accessToken, contentType, onProgress } = upload;
  if (!file || !fileName || !filePath) throw new Error('file, fileName, and filePath are required');
  // Drops the codec parameters: 'video/webm;codecs=vp9,opus' becomes 'video/webm'.
  const baseType = (contentType || file.type || 'application/octet-stream').replace(/;.*/, '').trim();
  const form = new FormData();
  // Slicing the full range keeps the bytes and gives the part the same bare type as the
  // contentType field.
  form.append('media', file.slice(0, file.size, baseType), fileName);
  form.append('filePath', filePath);
  form.append('contentType', baseType);
  return apiRequest<{ signedUrl?: string } | null>('/recordings/media', {
    method: 'POST',
    body: form,
    accessToken,
    onUploadProgress: onProgress,
    // It replaces what stands at its path.
    isRepeatable: true,
    fallbackMessage: (status) => `Recording upload failed with ${status}`,
  }).catch((error: unknown) => {
    // The same error object is thrown on with a better message, so callers can still test for
    // ApiError and read its body.
    if (error instanceof ApiError) error.message = formatRecordingError(error.body) ?? error.message;
    throw error;
  });
}

/**
 * Unlike the media upload, these requests are not marked as repeatable.
 */
function post<Reply>(path: string, accessToken: string, body: unknown): Promise<Reply> {
  return apiRequest(`/recordings/${path}`, {
    method: 'POST',
    body,
    accessToken,
    fallbackMessage: (status) => `HTTP error! status: ${status}`,
  });
}

export interface LiveTranscriptReply {
  transcript?: string;
  transcription?: { text?: string };
  /** False when the user has no key to transcribe with, so that asking again is pointless. */
  available?: boolean;
}

export async function transcribeRecordingPreview(
  accessToken: string,
  audio: Blob | null,
): Promise<LiveTranscriptReply> {
  // Without audio there is no request. The reply leaves out available, which the live transcript
  // takes as still available.
  if (!audio?.size) return { transcript: '' };
  const form = new FormData();
  form.append('audio', audio, 'recording-preview.webm');
  return post('transcribe-preview', accessToken, form);
}

/** What is known of a recording when it has been stopped. */
export interface RecordingDetails {
  mode: RecordingKind;
  fileName: string;
  filePath: string;
  /** Seconds. */
  duration?: number;
  mimeType?: string;
  recordingOptions?: object;
  transcript?: string;
  source?: string;
  recordedAt?: Date;
  /** Whether it ended by itself, because there is no room for a longer one. */
  hasFilledRoom?: boolean;
}

export interface RecordingPageReply {
  page?: PageRecord;
  transcriptionInitiated: boolean;
}

/**
 * hasFilledRoom is taken out so that it is not sent, and recordedAt is replaced by the three
 * timestamp fields; without it, the time of this call is used.
 */
export async function createUploadedRecordingPage(
  accessToken: string,
  { recordedAt, hasFilledRoom: _, ...request }: RecordingDetails & { signedUrl: string; fileSize?: number },
): Promise<RecordingPageReply> {
  const { signedUrl, fileName, filePath, duration = 0, fileSize = 0, transcript = '', source = 'web_app' } = request;
  if (!signedUrl || !fileName || !filePath) throw new Error('signedUrl, fileName, and filePath are required');
  // The defaulted values must follow the spread, or an undefined duration in the request would
  // override its 0.
  return post('uploaded', accessToken, {
    ...request,
    duration,
    fileSize,
    transcript,
    source,
    ...getDeviceRecordingTimestamp(recordedAt),
  });
}
