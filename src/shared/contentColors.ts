/*
 * Turns stored color values of unknown shape into checked tokens, and tokens into the hex color to
 * draw. The readers for blocks and pages pass what they find through normalizeColorToken, which
 * answers null for anything it can't read, so a bad color is left out instead of throwing. A
 * preset token stays free of any theme until resolveColorTokenHex is given one. The contrast
 * functions work on plain hex values and lead up to getReadableTextColor, which picks dark or
 * light text for a background.
 */
import { traitsOf } from './blocks/blockTypes';
import { asRecord, isPlainRecord } from './json';

/**
 * The palette below is a Record over these ids, so an id added here does not compile until it has
 * a preset as well.
 */
export const EDITOR_COLOR_IDS = ['gray', 'brown', 'orange', 'yellow', 'teal', 'blue', 'purple', 'pink', 'red'] as const;

export type EditorColorId = (typeof EDITOR_COLOR_IDS)[number];
export type ColorRole = 'text' | 'background';
export type ColorTheme = 'light' | 'dark';

export interface EditorColorPreset {
  label: string;
  light: Record<ColorRole, string>;
  dark: Record<ColorRole, string>;
}

/**
 * All four values are strings, so the compiler won't notice two in the wrong order: light text,
 * light background, dark text, dark background.
 */
function preset(label: string, ...[text, background, darkText, darkBackground]: [string, string, string, string]) {
  return { label, light: { text, background }, dark: { text: darkText, background: darkBackground } };
}

/** The palette. The kit's tokens hold the same values as custom properties, so that content follows the theme. */
export const EDITOR_COLOR_PRESETS: Readonly<Record<EditorColorId, EditorColorPreset>> = {
  gray: preset('Gray', '#5F6772', '#EEF0F2', '#B8C0C9', '#303641'),
  brown: preset('Brown', '#815E46', '#F3ECE7', '#D1A98E', '#45362F'),
  orange: preset('Orange', '#A94F0A', '#FCEBDD', '#F3A15D', '#4B3225'),
  yellow: preset('Yellow', '#846B00', '#FFF4C2', '#E8CB59', '#433B21'),
  teal: preset('Teal', '#167267', '#E2F3EF', '#70CFC0', '#243F3C'),
  blue: preset('Blue', '#1264A3', '#E8F2FA', '#75BDF2', '#253B4D'),
  purple: preset('Purple', '#6D4CB3', '#F0EBFA', '#B9A1ED', '#393149'),
  pink: preset('Pink', '#A84273', '#F9EAF1', '#E69ABD', '#49303D'),
  red: preset('Red', '#A82A31', '#FBE9E9', '#F28A8F', '#4A2D31'),
};

/** A stored color: one of the palette, or a free one as `#RRGGBB` in upper case. */
export type ColorToken = { kind: 'preset'; id: EditorColorId } | { kind: 'custom'; hex: string };

export type BlockAppearance = { textColor?: ColorToken; backgroundColor?: ColorToken };
export type PageAppearance = { pageBackground?: ColorToken };

function isEditorColorId(value: unknown): value is EditorColorId {
  // Only own keys count; with `in`, an inherited name such as "toString" would pass as a color.
  return typeof value === 'string' && Object.hasOwn(EDITOR_COLOR_PRESETS, value);
}

export function normalizeEditorHex(value: unknown): string | null {
  return typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value) ? value.toUpperCase() : null;
}

/**
 * Builds a new token, so extra fields of the stored value are dropped and a custom hex ends up in
 * upper case.
 */
export function normalizeColorToken(value: unknown): ColorToken | null {
  if (!isPlainRecord(value)) return null;
  if (value.kind === 'preset') return isEditorColorId(value.id) ? { kind: 'preset', id: value.id } : null;
  if (value.kind !== 'custom') return null;
  const hex = normalizeEditorHex(value.hex);
  return hex === null ? null : { kind: 'custom', hex };
}

export function resolveColorTokenHex(value: unknown, role: ColorRole, theme: ColorTheme): string | null {
  const token = normalizeColorToken(value);
  if (token === null) return null;
  // A custom color is the same in both themes and roles, while "blue" as a dark background gives
  // #253B4D.
  return token.kind === 'custom' ? token.hex : EDITOR_COLOR_PRESETS[token.id][theme][role];
}

export function normalizeBlockAppearance(value: unknown): BlockAppearance {
  const { textColor, backgroundColor } = asRecord(value);
  const text = normalizeColorToken(textColor);
  const background = normalizeColorToken(backgroundColor);
  // A color that can't be read leaves no key at all, rather than one that holds undefined.
  return { ...(text && { textColor: text }), ...(background && { backgroundColor: background }) };
}

/** The background an older callout kept as a color name ("blue", "blue_background") or a hex value. */
function parseLegacyCalloutColor(value: unknown): ColorToken | null {
  const hex = normalizeEditorHex(value);
  if (hex !== null) return { kind: 'custom', hex };
  const id = typeof value === 'string' ? value.replace(/_background$/, '') : null;
  return isEditorColorId(id) ? { kind: 'preset', id } : null;
}

export function readBlockAppearance(block: unknown): BlockAppearance {
  if (!isPlainRecord(block)) return {};
  const properties = asRecord(block.properties);
  const appearance = normalizeBlockAppearance(properties.appearance);
  // A readable background in the appearance wins; the older fields count only for callouts without
  // one.
  if (block.type !== 'callout' || appearance.backgroundColor) return appearance;
  const legacy = parseLegacyCalloutColor(properties.backgroundColor ?? properties.color);
  return legacy ? { ...appearance, backgroundColor: legacy } : appearance;
}

export const isColorableBlock = ({ type }: { type: string }): boolean => traitsOf(type).isColorable === true;

export function readPageAppearance(value: unknown): PageAppearance {
  const pageBackground = normalizeColorToken(asRecord(value).pageBackground);
  return pageBackground ? { pageBackground } : {};
}

/** Relative luminance of the WCAG 2 color rules, 0 (black) to 1 (white). */
function getRelativeLuminance(value: unknown): number | null {
  const hex = normalizeEditorHex(value);
  if (hex === null) return null;
  // The channels begin after the "#", at 1, 3 and 5, with two digits each.
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const channel = Number.parseInt(hex.slice(at, at + 2), 16) / 255;
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
  }) as [number, number, number];
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

export function getContrastRatio(first: unknown, second: unknown): number | null {
  const a = getRelativeLuminance(first);
  const b = getRelativeLuminance(second);
  // The lighter color goes on top, so the order of the arguments doesn't matter. Black and white
  // give 1.05 / 0.05 = 21, equal colors give 1.
  return a === null || b === null ? null : (Math.max(a, b) + 0.05) / (Math.min(a, b) + 0.05);
}

export const DARK_TEXT = '#1B2232';
export const LIGHT_TEXT = '#FFFFFF';

export interface ReadableText {
  color: string;
  ratio: number;
  meetsAA: boolean;
}

export function getReadableTextColor(background: unknown): ReadableText | null {
  const dark = getContrastRatio(DARK_TEXT, background);
  const light = getContrastRatio(LIGHT_TEXT, background);
  if (dark === null || light === null) return null;
  const ratio = Math.max(dark, light);
  // White gets the dark text at a ratio of about 15.9. Some middle tones reach 4.5 with neither
  // text, so the better one is still returned, with meetsAA false.
  return { color: dark >= light ? DARK_TEXT : LIGHT_TEXT, ratio, meetsAA: ratio >= 4.5 };
}
