import type { CSSProperties } from 'react';
import { getIndent } from '../../shared/blocks/blocks';
import type { EditorBlock } from '../../shared/records';
import { itemIdOf } from '../model/blockLists';
import type { AddBlockOptions, DeleteBlockOptions } from '../page/blockOperations';

/** What every block component receives. */
export interface BlockComponentProps {
  data: EditorBlock;
  /** The changed fields; all others stay as they are at that moment. */
  onChange: (changes: Partial<EditorBlock>) => void;
  onAddBlock: (type: string, anchor?: EditorBlock, options?: AddBlockOptions) => void;
  onDeleteBlock: (blockId: string, options?: DeleteBlockOptions) => void;
  isActive: boolean;
  /** Makes this the block that is edited. */
  onFocus: () => void;
  readOnly: boolean;
}

/** What each block hands on to its text. */
export function textPropsOf({ data, isActive, onFocus, readOnly }: BlockComponentProps) {
  return { block: data, isActive, onActivate: onFocus, readOnly };
}

export const itemProps = (block: EditorBlock) => ({
  id: itemIdOf(block.id),
  role: 'listitem',
  'aria-level': getIndent(block) + 1,
  style: indentStyle(block),
});

export function indentStyle(block: EditorBlock): CSSProperties | undefined {
  const indent = getIndent(block);
  return indent > 0 ? { marginInlineStart: `${indent * 1.5}rem` } : undefined;
}
