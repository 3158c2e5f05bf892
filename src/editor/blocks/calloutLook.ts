/*
 * Decides which emoji, images and box colors a callout shows. The paint is looked for in a fixed
 * order: a background chosen in the editor, then a named color in the block's properties, then the
 * color that goes with the emoji, then a gray. The list of emojis is taken from the keys of the
 * paint table, so an entry added there appears in both.
 */
import { isBlockLike } from '../../shared/blocks/blocks';
import { DARK_TEXT, readBlockAppearance } from '../../shared/contentColors';
import { asRecord, nonEmptyText } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { colorTokenToCssValue } from '../colors/colors';

const DEFAULT_CALLOUT_EMOJI = '💡';

interface CalloutPaint {
  background: string;
  borderColor: string;
  color?: string;
}

const paint = (background: string, borderColor = 'transparent'): CalloutPaint => ({ background, borderColor });

const EMOJI_PAINTS: Readonly<Record<string, CalloutPaint>> = {
  '💡': paint('rgba(255, 212, 0, 0.08)', 'rgba(255, 212, 0, 0.2)'),
  '⚠️': paint('rgba(255, 140, 0, 0.08)', 'rgba(255, 140, 0, 0.2)'),
  '❓': paint('rgba(0, 120, 215, 0.08)'),
  '📝': paint('rgba(128, 128, 128, 0.08)'),
  '🔥': paint('rgba(255, 69, 0, 0.08)'),
  '⭐': paint('rgba(255, 215, 0, 0.08)'),
  '🚨': paint('rgba(255, 0, 0, 0.08)', 'rgba(255, 0, 0, 0.2)'),
  '✅': paint('rgba(0, 128, 0, 0.08)', 'rgba(0, 128, 0, 0.2)'),
};

export const CALLOUT_EMOJIS = Object.keys(EMOJI_PAINTS);

/** Named colors of imported callouts. They are light in every theme, and so need a dark text. */
const CALLOUT_COLORS: Readonly<Record<string, CalloutPaint>> = {
  gray: paint('rgba(240, 239, 237, 1)', 'rgba(42, 28, 0, 0.08)'),
  brown: paint('rgba(245, 237, 233, 1)', 'rgba(139, 46, 0, 0.14)'),
  orange: paint('rgba(251, 235, 222, 1)', 'rgba(224, 101, 1, 0.16)'),
  yellow: paint('rgba(249, 243, 220, 1)', 'rgba(211, 168, 0, 0.18)'),
  teal: paint('rgba(232, 241, 236, 1)', 'rgba(0, 100, 45, 0.12)'),
  blue: paint('rgba(229, 242, 252, 1)', 'rgba(0, 124, 215, 0.14)'),
  purple: paint('rgba(243, 235, 249, 1)', 'rgba(102, 0, 178, 0.12)'),
  pink: paint('rgba(250, 233, 241, 1)', 'rgba(197, 0, 93, 0.12)'),
  red: paint('rgba(252, 233, 231, 1)', 'rgba(223, 22, 0, 0.14)'),
};

const UNKNOWN_PAINT = paint('var(--notion-gray_background)');

export function getCalloutEmoji(block: EditorBlock): string {
  // An empty string falls through just as a missing value does, so the result is never empty.
  return block.emoji || nonEmptyText(asRecord(block.properties).icon) || DEFAULT_CALLOUT_EMOJI;
}

/** The images shown under a callout's text. */
export function getCalloutMedia(block: EditorBlock): EditorBlock[] {
  // Anything but a list yields no images, and entries that are not blocks are dropped before their
  // type is read.
  const { media } = asRecord(block.properties);
  return Array.isArray(media) ? media.filter(isBlockLike).filter(({ type }) => type === 'image') : [];
}

export function getCalloutPaint(block: EditorBlock): CalloutPaint {
  const { backgroundColor: chosen, textColor } = readBlockAppearance(block);
  const background = colorTokenToCssValue(chosen, 'background');
  // A chosen background gets a transparent border and no text color of its own.
  if (background) return paint(background);
  const { color, backgroundColor } = asRecord(block.properties);
  const name = String(color || backgroundColor || '');
  // The own-key check keeps a stored name such as "constructor" from finding an inherited member
  // of the object.
  const named = Object.hasOwn(CALLOUT_COLORS, name) && CALLOUT_COLORS[name];
  // With the name "blue" and no text color chosen, the result is the blue paint plus the dark
  // text; a chosen text color leaves the paint without one.
  if (named) return textColor ? named : { ...named, color: DARK_TEXT };
  const emoji = getCalloutEmoji(block);
  return Object.hasOwn(EMOJI_PAINTS, emoji) ? (EMOJI_PAINTS[emoji] ?? UNKNOWN_PAINT) : UNKNOWN_PAINT;
}
