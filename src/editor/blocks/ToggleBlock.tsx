/*
 * Draws a collapsible block with a heading and, while it is open, a body of filtered markup. The
 * stored open state and the local fact that somebody is writing in the body together decide
 * whether the body is shown. Changes to the heading, the body and the open state all pass through
 * one write function that fills in the unchanged fields. Enter in the heading moves the caret into
 * the body, by way of a ref when the body must first be mounted.
 */
import { ChevronRight } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { getToggleContent, isTextSpan, isToggleOpen } from '../../shared/blocks/blocks';
import { getRichTextPlainText } from '../../shared/blocks/plainText';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { isTextOfBlocks, readBlockClipboard } from '../model/clipboard';
import { filterBodyMarkup } from '../model/markupFilter';
import { holdMoreThanText, pasteBlocksInside } from '../model/pasteBlocks';
import { useEditor } from '../page/EditorContext';
import { MarkupField } from '../text/MarkupField';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';

export function ToggleBlock(props: BlockComponentProps) {
  const { data, onChange, readOnly } = props;
  const { children } = data;
  const { editor, operations } = useEditor();
  /** Another window may close a toggle while somebody writes in it here. */
  const [isWritten, setWritten] = useState(false);
  const isOpen = isToggleOpen(data) || isWritten;
  const stored = getToggleContent(data);
  // Filtering is repeated only when the stored markup changes, not on each render.
  const content = useMemo(() => filterBodyMarkup(stored), [stored]);
  const body = useRef<HTMLDivElement>(null);
  const shouldEnterBody = useRef(false);

  // It has no dependency list and so runs after each render. The flag makes it act once, and it
  // stays set until a render in which the body is really there to take the focus.
  useEffect(() => {
    if (!shouldEnterBody.current || !isOpen) return;
    shouldEnterBody.current = false;
    body.current?.focus();
  });

  const write = (changes: { children?: EditorBlock['children']; content?: string; isOpen?: boolean }) => {
    // Takes the stored open state, not the local one, so that a body held open only by writing is
    // not saved as open when its text changes. The content is the filtered one, so even a click on
    // the arrow stores filtered markup.
    const next = { children, content, isOpen: isToggleOpen(data), ...changes };
    onChange({
      ...next,
      summary: getRichTextPlainText(next.children?.filter(isTextSpan)),
      properties: { ...asRecord(data.properties), isOpen: next.isOpen },
    });
  };

  return (
    <div className="toggle-block" dir="auto">
      <div className="toggle-summary">
        <button
          type="button"
          className="toggle-button"
          aria-label={isOpen ? 'Collapse toggle' : 'Expand toggle'}
          aria-expanded={isOpen}
          disabled={readOnly}
          // The caret stays where it is, and a text that is closed hands it to its heading.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            // While somebody writes in the body, the local flag would keep it open in spite of
            // this write, so the focus has to leave it as well.
            write({ isOpen: !isOpen });
            if (isWritten) editor.focusBlock(data.id, 'end');
          }}
        >
          <ChevronRight aria-hidden size={18} />
        </button>
        <TextSurface
          {...textPropsOf(props)}
          ariaLabel="Toggle summary"
          placeholder="Toggle heading..."
          onChange={(next) => write({ children: next })}
          onEnter={() => {
            // Set before the write, because a closed toggle has no body to focus until the next
            // render. An open one is focused directly.
            shouldEnterBody.current = !isOpen;
            if (isOpen) body.current?.focus();
            else write({ isOpen: true });
          }}
        />
      </div>
      {isOpen && (
        <MarkupField
          ref={body}
          className="toggle-body"
          label="Toggle content"
          placeholder="Toggle content..."
          markup={content}
          readOnly={readOnly}
          onWriting={setWritten}
          onChange={(markup) => write({ content: filterBodyMarkup(markup) })}
          onPaste={({ clipboardData }) => {
            const blocks = readBlockClipboard(clipboardData);
            if (blocks.length === 0 || (isTextOfBlocks(clipboardData) && !holdMoreThanText(blocks))) return false;
            // The selected text must be deleted first, since the paste below gets an empty range,
            // 0 to 0, and so names nothing to replace.
            if (document.getSelection()?.isCollapsed === false) document.execCommand('delete');
            operations.handlePasteBlocks(data.id, blocks, { start: 0, end: 0 }, pasteBlocksInside);
            return true;
          }}
        />
      )}
    </div>
  );
}
