import { asRecord } from './json';

export type RecordingKind = 'screen' | 'audio';

/** The cover that the page of a new recording starts with. */
export interface RecordingCover {
  type: 'image' | 'color';
  /** An image's address or a color. */
  value: string;
  position_x: number;
  position_y: number;
  zoom: number;
}

export interface RecordingPageDefault {
  icon: string;
  /** Null: no cover. */
  cover: RecordingCover | null;
}

export type RecordingPageDefaults = Record<RecordingKind, RecordingPageDefault>;

const image = (value: string): RecordingCover => ({ type: 'image', value, position_x: 50, position_y: 50, zoom: 100 });

export const RECORDING_PAGE_DEFAULTS: RecordingPageDefaults = {
  screen: { icon: '🎬', cover: image('/images/covers/screen-recording.svg') },
  audio: { icon: '🎙️', cover: image('/images/covers/audio-recording.svg') },
};

const finite = (value: unknown, fallback: number) => {
  const number = value === null || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
};

export function normalizeRecordingCover(cover: unknown, fallback: RecordingCover | null): RecordingCover | null {
  if (cover === null) return null;
  const { type, value, position_x, position_y, zoom } = asRecord(cover);
  if (typeof value !== 'string' || !value.trim()) return fallback && { ...fallback };
  return {
    type: type === 'color' ? 'color' : 'image',
    value: value.trim(),
    position_x: finite(position_x, 50),
    position_y: finite(position_y, 50),
    zoom: finite(zoom, 100),
  };
}

function resolveKind(stored: unknown, standard: RecordingPageDefault): RecordingPageDefault {
  const { icon, cover } = asRecord(stored);
  return {
    icon: typeof icon === 'string' && icon.trim() ? icon.trim() : standard.icon,
    cover: normalizeRecordingCover(cover, standard.cover),
  };
}

/** Complete defaults, from a settings record or from stored defaults of any age. */
export function resolveRecordingPageDefaults(source: unknown): RecordingPageDefaults {
  const settings = asRecord(source);
  const stored = asRecord(settings.recordingPageDefaults ?? settings);
  return {
    screen: resolveKind(stored.screen, RECORDING_PAGE_DEFAULTS.screen),
    audio: resolveKind(stored.audio, RECORDING_PAGE_DEFAULTS.audio),
  };
}

/** The properties of a new recording's page with the user's icon and cover for its kind. */
export function applyRecordingPageDefaults<Properties extends object>(
  properties: Properties,
  settings: unknown,
  kind: RecordingKind,
): Properties & RecordingPageDefault {
  const { icon, cover } = resolveRecordingPageDefaults(settings)[kind];
  return { ...properties, icon, cover: cover && { ...cover } };
}
