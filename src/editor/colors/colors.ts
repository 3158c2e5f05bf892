/*
 * Reads and writes the text and background colors of editor blocks, for one block or a selection.
 * Incoming values pass through normalizeColorToken, so an unreadable color is treated like no
 * color. Writing goes from applyColorToBlocks to setBlockAppearanceColor block by block, and
 * reading goes from getSelectionColorState to commonColor. Both directions use isColorableBlock,
 * so a block that cannot be colored neither changes nor affects the state shown.
 */
import {
  type ColorRole,
  type ColorToken,
  isColorableBlock,
  normalizeBlockAppearance,
  normalizeColorToken,
  readBlockAppearance,
} from '../../shared/contentColors';
import { asRecord } from '../../shared/json';
import type { EditorBlock, JsonRecord } from '../../shared/records';

export type AppearanceKey = 'textColor' | 'backgroundColor';
/** The two colors that a block may have, as the menus offer them. */
export const BLOCK_COLORS: ReadonlyArray<{ label: string; role: ColorRole; key: AppearanceKey }> = [
  { label: 'Text', role: 'text', key: 'textColor' },
  { label: 'Background', role: 'background', key: 'backgroundColor' },
];

/**
 * Tokens are objects, so equal ones need not be identical. The key makes them comparable as
 * strings, for example 'preset:blue' or 'custom:#ABCDEF'.
 */
export function colorTokenKey(value: unknown): string | null {
  const token = normalizeColorToken(value);
  if (token === null) return null;
  return token.kind === 'preset' ? `preset:${token.id}` : `custom:${token.hex}`;
}

export function colorTokenToCssValue(value: unknown, role: ColorRole): string | undefined {
  const token = normalizeColorToken(value);
  if (token === null) return undefined;
  return token.kind === 'custom' ? token.hex : `var(--editor-color-${token.id}-${role})`;
}

export function setBlockAppearanceColor(block: EditorBlock, key: AppearanceKey, color: unknown): EditorBlock {
  // The appearance is taken out of the copied properties here and put back below only if a color
  // is left. Clearing the last color therefore leaves no empty appearance object behind.
  const { appearance: stored, ...properties }: JsonRecord = asRecord(block.properties);
  const appearance = normalizeBlockAppearance(stored);
  const token = normalizeColorToken(color);
  if (token) appearance[key] = token;
  else delete appearance[key];
  if (appearance.textColor || appearance.backgroundColor) properties.appearance = appearance;
  // A callout may still carry its colors in these older properties. They go on every write, even
  // when a color is cleared, or the old color would show again once the appearance is gone.
  if (block.type === 'callout') {
    delete properties.color;
    delete properties.backgroundColor;
  }
  return { ...block, properties };
}

export interface SelectionColorState {
  mixed: boolean;
  value: ColorToken | null;
}

/** The color that all have in common, if they do. */
export function commonColor(colors: readonly unknown[]): SelectionColorState {
  // An empty list gives null here and nothing to differ from it, so the result is not mixed and
  // has no value.
  const [first = null] = colors.map(normalizeColorToken);
  const mixed = colors.some((color) => colorTokenKey(color) !== colorTokenKey(first));
  return { mixed, value: mixed ? null : first };
}

export function getSelectionColorState(
  blocks: readonly EditorBlock[],
  selectedIds: Iterable<string>,
  key: AppearanceKey,
): SelectionColorState {
  const selected = new Set(selectedIds);
  const colored = blocks.filter((block) => selected.has(block.id) && isColorableBlock(block));
  return commonColor(colored.map((block) => readBlockAppearance(block)[key]));
}

export function applyColorToBlocks(
  blocks: readonly EditorBlock[],
  selectedIds: Iterable<string>,
  key: AppearanceKey,
  color: ColorToken | null,
): { blocks: EditorBlock[]; updatedCount: number; skippedCount: number } {
  // The ids may come from an iterator that can be read only once, so they are collected before the
  // blocks are walked.
  const selected = new Set(selectedIds);
  let updatedCount = 0;
  let skippedCount = 0;
  const next = blocks.map((block) => {
    if (!selected.has(block.id)) return block;
    if (!isColorableBlock(block)) {
      skippedCount += 1;
      return block;
    }
    // This counts the colorable blocks that were selected, even those that already had the color.
    // Ids that match no block appear in neither count.
    updatedCount += 1;
    return setBlockAppearanceColor(block, key, color);
  });
  return { blocks: next, updatedCount, skippedCount };
}
