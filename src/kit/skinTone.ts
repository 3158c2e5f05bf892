import type { SkinTone } from 'frimousse';

const STORAGE_KEY = 'talvomindra.emoji.skin-tone';
const TONES: readonly SkinTone[] = ['none', 'light', 'medium-light', 'medium', 'medium-dark', 'dark'];

/** The skin tone last chosen on this device. */
export function loadSkinTone(): SkinTone {
  try {
    const stored = localStorage.getItem(STORAGE_KEY);
    return TONES.find((tone) => tone === stored) ?? 'none';
  } catch {
    return 'none';
  }
}

export function rememberSkinTone(tone: SkinTone): void {
  try {
    localStorage.setItem(STORAGE_KEY, tone);
  } catch {
    // With full or blocked storage the tone still applies; it is only not remembered.
  }
}
