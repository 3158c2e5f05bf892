/*
 * Holds the choices that the recorders share: microphone constraints, container types in order of
 * preference, and names for the finished files. The type pickers ask MediaRecorder what it
 * supports and may return undefined, so callers must accept a recorder without a fixed type.
 */
import { twoDigits } from '../../database/engine/dates/calendar';

export const MICROPHONE_SETTINGS = { echoCancellation: true, noiseSuppression: true, autoGainControl: true };
export const DEFAULT_AUDIO_TYPE = 'audio/webm;codecs=opus';

/**
 * From the most specific to the plainest: the last entry leaves the codecs to the platform.
 */
const WEBM_VIDEO_TYPES = ['video/webm;codecs=vp9,opus', 'video/webm;codecs=vp8,opus', 'video/webm'];

/** Undefined leaves the choice to the platform. */
const firstSupported = (types: readonly string[]) => types.find((type) => MediaRecorder.isTypeSupported?.(type));

export const pickAudioRecorderMimeType = () => firstSupported([DEFAULT_AUDIO_TYPE, 'audio/webm', 'audio/mp4']);

/**
 * The format is a wish: 'mp4' falls back to the WebM types and 'webm' falls back to MP4.
 */
export const pickVideoRecorderMimeType = (format: 'webm' | 'mp4') =>
  firstSupported(format === 'mp4' ? ['video/mp4', ...WEBM_VIDEO_TYPES] : [...WEBM_VIDEO_TYPES, 'video/mp4']);

export const isAndroidUserAgent = (): boolean => /android/i.test(navigator.userAgent);

export function buildAudioRecordingFileName(now: Date): string {
  // getMonth counts from 0, so March (2) becomes 3. These parts are local time, unlike the UTC
  // ones in the screen recording's name.
  const day = [now.getMonth() + 1, now.getDate(), now.getFullYear()].map(twoDigits).join('_');
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits).join('_');
  return `TM_audio_${day}__${time}.webm`;
}

/**
 * Colons and dots become dashes: 2024-03-05T10:20:30.123Z gives
 * screen-recording-2024-03-05T10-20-30-123Z, then the extension that fits the type.
 */
export const buildScreenRecordingFileName = (now: Date, mimeType: string): string =>
  `screen-recording-${now.toISOString().replace(/[:.]/g, '-')}.${mimeType.includes('mp4') ? 'mp4' : 'webm'}`;

export function stopTracks(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}
