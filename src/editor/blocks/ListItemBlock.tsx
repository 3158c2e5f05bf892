/*
 * Draws one item of a bulleted or numbered list: its marker, its text and, below them, its nested
 * blocks. Enter continues the list or, in an empty item, leaves it.
 */
import type { ReactNode } from 'react';
import { getNestedBlocks } from '../../shared/blocks/blocks';
import type { EditorBlock } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, itemProps, textPropsOf } from './blockProps';
import { pasteIntoBlock } from './pasteIntoBlock';

interface ListItemBlockProps extends BlockComponentProps {
  listType: 'bulleted-list' | 'numbered-list';
  /**
   * Null shows as number 1 in a numbered list; a bulleted list does not use it.
   */
  listIndex: number | null;
  renderNestedBlocks: (blocks: readonly EditorBlock[]) => ReactNode;
}

export function ListItemBlock({ listType, listIndex, renderNestedBlocks, ...props }: ListItemBlockProps) {
  const { data, onChange, onAddBlock, onDeleteBlock } = props;
  const { operations } = useEditor();
  const nested = getNestedBlocks(data);
  // Enter in an item with text adds another of the same type. In an empty one it puts a paragraph
  // beside the item and then removes the item, in that order, because the new block is placed
  // relative to it. Nothing is merged here, while Backspace in an empty item does ask for a merge
  // with the block before.
  const onEnter = (text: string) => {
    onAddBlock(text === '' ? 'paragraph' : listType, data);
    if (text === '') onDeleteBlock(data.id, { mergeWithPrevious: false });
  };
  return (
    <div className="list-item-block" {...itemProps(data)}>
      <div className="list-item-line" dir="auto">
        <span className="list-item-marker">{listType === 'numbered-list' ? `${listIndex ?? 1}.` : '•'}</span>
        <TextSurface
          {...textPropsOf(props)}
          ariaLabel="List item"
          placeholder="List item..."
          onChange={(children) => onChange({ children })}
          onPaste={(event, target) => pasteIntoBlock(event, target, data, operations)}
          onEnter={onEnter}
          onBackspaceEmpty={() => onDeleteBlock(data.id, { mergeWithPrevious: true })}
        />
      </div>
      {nested.length > 0 && <div className="list-item-nested">{renderNestedBlocks(nested)}</div>}
    </div>
  );
}
