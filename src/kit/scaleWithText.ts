const USUAL_SIZE = 16;
const size = typeof document === 'undefined' ? Number.NaN : getComputedStyle(document.documentElement).fontSize;
const scale = Number.parseFloat(String(size)) / USUAL_SIZE || 1;

/** Pixels at the text size that the browser is set to, from those at the usual one: what `rem` is in a style sheet. */
export const scaleWithText = (pixels: number): number => pixels * scale;
