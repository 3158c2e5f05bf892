import { asRecord } from '../../data/jsonRecord';
import type { EditorBlock, RichTextSpan } from '../../data/records';
import { cx } from '../../kit/cx';
import { getNestedBlocks } from '../model/blocks';
import { getRichTextPlainText } from '../model/plainText';
import { TextSurface } from '../text/TextSurface';
import type { BlockComponentProps } from './blockProps';
import { titleRunsToText, toRichTextTitle } from './titleRuns';

/** Older and imported to-dos keep their text in the title alone. */
function withOwnText(block: EditorBlock): EditorBlock {
  if (block.children && block.children.length > 0) return block;
  return { ...block, children: [{ text: titleRunsToText(asRecord(block.properties).title) }] };
}

export function TodoBlock({
  data,
  onChange,
  onAddBlock,
  onDeleteBlock,
  isActive,
  onFocus,
  readOnly,
  editorBackgroundHex,
}: BlockComponentProps) {
  const block = withOwnText(data);
  const properties = asRecord(data.properties);
  const isChecked = properties.checked === true;
  const write = (children: EditorBlock['children'], checked: boolean) =>
    onChange({
      children,
      properties: { ...properties, title: toRichTextTitle(getRichTextPlainText(children)), checked },
    });
  return (
    <div className="todo-block" dir="auto">
      <input
        type="checkbox"
        className="todo-checkbox"
        aria-label="Toggle to-do state"
        checked={isChecked}
        disabled={readOnly}
        onChange={() => write(block.children, !isChecked)}
      />
      <TextSurface
        block={block}
        isActive={isActive}
        onActivate={onFocus}
        readOnly={readOnly}
        backgroundHex={editorBackgroundHex}
        ariaLabel="To-do"
        placeholder="To-do"
        displayPlaceholder="To-do"
        className={cx(isChecked && 'todo-content-checked')}
        displayClassName={cx('todo-content', isChecked && 'todo-content-checked')}
        onChange={(spans: RichTextSpan[]) => write([...spans, ...getNestedBlocks(data)], isChecked)}
        onEnter={() => onAddBlock('paragraph', data)}
        onBackspaceEmpty={() => onDeleteBlock(data.id, { mergeWithPrevious: true })}
      />
    </div>
  );
}
