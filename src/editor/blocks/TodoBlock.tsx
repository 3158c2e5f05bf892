/*
 * Draws a to-do as a checkbox beside an editable text. Ticking and typing both go through one
 * write function, which saves the text, its plain title and the checked state together, so that
 * the three cannot drift apart.
 */
import { toRichText } from '../../database/engine/values/text';
import { cx } from '../../kit/cx';
import { isTextSpan } from '../../shared/blocks/blocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { useEditor } from '../page/EditorContext';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, itemProps, textPropsOf } from './blockProps';
import { pasteIntoBlock } from './pasteIntoBlock';

export function TodoBlock(props: BlockComponentProps) {
  const { data, onChange, onAddBlock, onDeleteBlock, readOnly } = props;
  const { operations } = useEditor();
  const properties = asRecord(data.properties);
  // Only the boolean true counts; a missing value or a stored "true" shows as unchecked.
  const isChecked = properties.checked === true;
  // The old properties are spread first, so unrelated ones survive while title and checked are
  // replaced. Children that are not text spans stay in the block but are left out of the title.
  // Ticking passes the present children with the state reversed; typing passes new children with
  // the present state.
  const write = (children: EditorBlock['children'], checked: boolean) =>
    onChange({
      children,
      properties: { ...properties, title: toRichText(getRichTextPlainText(children?.filter(isTextSpan))), checked },
    });
  return (
    <div className="todo-block" dir="auto" {...itemProps(data)}>
      <input
        type="checkbox"
        className="todo-checkbox"
        aria-label="Toggle to-do state"
        checked={isChecked}
        disabled={readOnly}
        onChange={() => write(data.children, !isChecked)}
      />
      <TextSurface
        {...textPropsOf(props)}
        ariaLabel="To-do"
        placeholder="To-do"
        className={cx(isChecked && 'todo-content-checked')}
        displayClassName={cx('todo-content', isChecked && 'todo-content-checked')}
        onChange={(children) => write(children, isChecked)}
        onPaste={(event, target) => pasteIntoBlock(event, target, data, operations)}
        onEnter={() => onAddBlock('paragraph', data)}
        onBackspaceEmpty={() => onDeleteBlock(data.id, { mergeWithPrevious: true })}
      />
    </div>
  );
}
