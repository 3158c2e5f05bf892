/*
 * Works out a block's colors and the solid background its text stands on. The block's own
 * background goes before the page's, and the theme's page color is the last resort. A chosen text
 * color goes before one picked for readability.
 */
import type { CSSProperties } from 'react';
import {
  type BlockAppearance,
  getReadableTextColor,
  isColorableBlock,
  readBlockAppearance,
  resolveColorTokenHex,
} from '../../shared/contentColors';
import type { EditorBlock } from '../../shared/records';
import { colorTokenToCssValue } from '../colors/colors';
import type { PageLook } from '../page/EditorContext';

export const PAGE_HEX = { dark: '#0F0F0F', light: '#FFFFFF' } as const;

export interface BlockLook {
  appearance: BlockAppearance;
  /** What the block's text stands on. */
  backgroundHex: string;
  style: CSSProperties | undefined;
}

/** How a block is colored: by itself, else by the page's background. */
export function getBlockLook(block: EditorBlock, { isDarkMode, pageBackground }: PageLook): BlockLook {
  const theme = isDarkMode ? 'dark' : 'light';
  const isColorable = isColorableBlock(block);
  const appearance = isColorable ? readBlockAppearance(block) : {};
  const background = appearance.backgroundColor ?? pageBackground;
  const backgroundHex = resolveColorTokenHex(background, 'background', theme) ?? PAGE_HEX[theme];
  // Without a block or page background no color is forced, and the text keeps the theme's own.
  const readable = background ? getReadableTextColor(backgroundHex)?.color : undefined;
  const color = colorTokenToCssValue(appearance.textColor, 'text') ?? readable;
  // A block that cannot be colored gets no style, but still reports the background behind it.
  if (!isColorable || (!color && !appearance.backgroundColor)) return { appearance, backgroundHex, style: undefined };
  const style: Record<string, string> = {};
  if (color) {
    style.color = color;
    style['--fg-color'] = color;
  }
  // A callout paints its own box.
  const painted = colorTokenToCssValue(appearance.backgroundColor, 'background');
  if (painted && block.type !== 'callout') style.background = painted;
  return { appearance, backgroundHex, style };
}
