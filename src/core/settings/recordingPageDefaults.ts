/*
 * Completes the icon and cover that a new recording's page starts with, from settings that may be
 * partial, malformed or absent. The resolver first finds the stored defaults, then completes each
 * kind field by field from the built-in ones, and the result is laid over a page's own properties.
 * Covers are copied on the way out, so a caller that changes one does not change the shared
 * constants.
 */
import type { JsonRecord } from '../json';

export type RecordingKind = 'screen' | 'audio';

/** The cover that the page of a new recording starts with. */
export interface RecordingCover {
  type: 'image' | 'color';
  /** An image's address or a colour. */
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

const isRecord = (value: unknown): value is JsonRecord => typeof value === 'object' && value !== null;

/**
 * Number(null) and Number('') are both 0, which would pass for a real position, so they become NaN
 * first and take the fallback. The string '25' gives 25; 'abc' and undefined give the fallback.
 */
const finite = (value: unknown, fallback: number) => {
  const number = value === null || value === '' ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : fallback;
};

export function normalizeRecordingCover(cover: unknown, fallback: RecordingCover | null): RecordingCover | null {
  // Null is a choice, no cover, and must stay; undefined means that nothing was stored and goes on
  // to the fallback.
  if (cover === null) return null;
  if (!isRecord(cover) || typeof cover.value !== 'string' || !cover.value.trim()) return fallback && { ...fallback };
  return {
    type: cover.type === 'color' ? 'color' : 'image',
    value: cover.value.trim(),
    position_x: finite(cover.position_x, 50),
    position_y: finite(cover.position_y, 50),
    zoom: finite(cover.zoom, 100),
  };
}

function resolveKind(stored: unknown, standard: RecordingPageDefault): RecordingPageDefault {
  const { icon, cover }: JsonRecord = isRecord(stored) ? stored : {};
  return {
    icon: typeof icon === 'string' && icon.trim() ? icon.trim() : standard.icon,
    cover: normalizeRecordingCover(cover, standard.cover),
  };
}

/** Complete defaults, from a settings record or from stored defaults of any age. */
export function resolveRecordingPageDefaults(source: unknown): RecordingPageDefaults {
  // Without a recordingPageDefaults key, the source is taken to be the stored defaults themselves.
  const own = isRecord(source) ? (source.recordingPageDefaults ?? source) : {};
  const stored = isRecord(own) ? own : {};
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
