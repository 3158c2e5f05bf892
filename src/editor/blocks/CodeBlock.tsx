/*
 * Shows a code block as a language picker over an element that is edited in place. The stored
 * markup is decoded to plain text and drawn into the element; input is read back from there,
 * encoded again and passed to onChange. Tab with a selection redraws the lines and reports them
 * itself, while a plain Tab and a paste end in a browser command whose input event does the
 * reporting. The caret is reported to the editing controller with changes and before keys, and the
 * controller can in turn ask for the focus. The isWriting flag decides whether Tab indents or
 * moves on.
 */
import { type ClipboardEvent, use, useEffect, useLayoutEffect, useRef } from 'react';
import { codeMarkupToText, textToCodeMarkup } from '../../shared/codeText';
import type { EditorBlock } from '../../shared/records';
import { runText } from '../../shared/textRuns';
import { blockElementOf, takeCaretHint } from '../text/caretHints';
import { BlockEditingContext } from '../text/editing';
import {
  enterField,
  fieldSelection,
  placeAtOffset,
  placeFieldCaret,
  readLines,
  rewriteField,
  showLines,
} from '../text/fieldCaret';
import { indentLines } from '../text/indentLines';
import { useFieldKeys } from '../text/useFieldKeys';
import type { BlockComponentProps } from './blockProps';

const CODE_LANGUAGES: ReadonlyArray<readonly [value: string, label: string]> = [
  ['javascript', 'JavaScript'],
  ['typescript', 'TypeScript'],
  ['html', 'HTML'],
  ['css', 'CSS'],
  ['python', 'Python'],
  ['java', 'Java'],
  ['c', 'C'],
  ['cpp', 'C++'],
  ['csharp', 'C#'],
  ['go', 'Go'],
  ['rust', 'Rust'],
  ['ruby', 'Ruby'],
  ['php', 'PHP'],
  ['swift', 'Swift'],
  ['kotlin', 'Kotlin'],
  ['sql', 'SQL'],
  ['bash', 'Bash'],
  ['json', 'JSON'],
  ['yaml', 'YAML'],
  ['markdown', 'Markdown'],
];

/**
 * The whole code sits in the first child, which is also where reportText writes it.
 */
const readCode = (block: EditorBlock): string => runText(block.children?.[0]);

export function CodeBlock({ data, onChange, isActive, onFocus, readOnly }: BlockComponentProps) {
  const field = useRef<HTMLElement>(null);
  const handleFieldKey = useFieldKeys();
  const controller = use(BlockEditingContext);
  // A block without a language counts as JavaScript, and the first edit stores that value along
  // with the text.
  const language = data.language || 'javascript';
  const text = codeMarkupToText(readCode(data));
  /** Tab indents for whoever writes here, and leads on for whoever came by it. */
  const isWriting = useRef(false);

  // The element shows text, never markup; writing it back while someone types would move the caret.
  useLayoutEffect(() => {
    // After someone's own typing the element already reads the same as the stored text, so nothing
    // is redrawn. A change from elsewhere, such as an undo, differs and gets through.
    const element = field.current;
    if (!element || readLines(element) === text) return;
    rewriteField(element, () => showLines(element, text));
  }, [text]);

  useEffect(() => {
    if (!isActive) return;
    const element = field.current;
    const block = element && blockElementOf(element);
    if (!block) return;
    // Focus comes before the caret is placed, and the flag makes Tab indent at once, as no press
    // or input has set it yet.
    const writeAt = (offset: number) => {
      element.focus();
      placeFieldCaret(element, offset);
      isWriting.current = true;
    };
    // Tells whether a request was waiting, so that the caret hint is used only when there was
    // none.
    const applyFocusRequest = (): boolean => {
      const request = controller?.takeFocusRequest(data.id);
      if (!request) return false;
      writeAt(request.start);
      return true;
    };
    // A focus request wins over the hint. Without either, the caret goes to offset 0, unless the
    // element has the focus already, as after a click, when the caret must stay where the person
    // put it.
    const { direction, x, offset = 0 } = takeCaretHint(block);
    if (!applyFocusRequest() && element !== document.activeElement) {
      writeAt(offset);
      if (direction && x !== undefined) enterField(element, direction, x);
    }
    // Text that came with the request is drawn first.
    return controller?.subscribeFocus(() => queueMicrotask(applyFocusRequest));
  }, [isActive, controller, data.id]);

  /** The page's history brings the caret back to where it was. */
  const reportCaret = (element: HTMLElement, contentChanged: boolean) => {
    const selection = fieldSelection(element);
    if (selection) controller?.selectionChanged({ blockId: data.id, ...selection }, contentChanged);
  };

  const reportText = (element: HTMLElement) => {
    // The language goes along with the text so that the two are stored together. The caret follows
    // as part of a content change.
    onChange({ children: [{ text: textToCodeMarkup(readLines(element)) }], language });
    reportCaret(element, true);
  };

  const onTab = (element: HTMLElement, isBack: boolean) => {
    const selected = fieldSelection(element);
    if (!selected) return;
    // With nothing selected, Tab types two spaces. The command fires an input event, so onInput
    // reports the text. Shift+Tab goes on to indentLines even without a selection.
    if (!isBack && selected.start === selected.end) {
      document.execCommand('insertText', false, '  ');
      return;
    }
    const code = readLines(element);
    const next = indentLines(code, selected, isBack);
    // Nothing changed, as when lines without leading spaces are moved back, so neither the element
    // nor the history is touched.
    if (next.text === code) return;
    // A last line that has lost its spaces is still there.
    showLines(element, next.text.endsWith('\n') && !code.endsWith('\n') ? `${next.text}\n` : next.text);
    // Drawing the lines replaced the old content, so both ends are looked up again in the new one.
    // No input event comes from such a redraw, which is why reportText is called by hand.
    const [start, end] = [placeAtOffset(element, next.start), placeAtOffset(element, next.end)];
    document.getSelection()?.setBaseAndExtent(start.node, start.offset, end.node, end.offset);
    reportText(element);
  };

  const onPaste = (event: ClipboardEvent<HTMLElement>) => {
    event.preventDefault();
    const element = event.currentTarget;
    // Windows and old Mac line ends become plain newlines: "a\r\nb\rc" turns into "a\nb\nc".
    const pasted = event.clipboardData.getData('text/plain').replace(/\r\n?/g, '\n');
    const selected = fieldSelection(element);
    // Takes the last whole character: the s flag lets it be a newline, and the u flag keeps an
    // emoji of two code units in one piece. An empty paste has none and ends here.
    const [last] = /.$/su.exec(pasted) ?? [];
    if (!selected || !last) return;
    const code = readLines(element);
    // A newline at the very end is not counted, so a caret behind it is brought back to the end of
    // the code.
    const end = code.replace(/\n$/, '').length;
    // The browser's command makes a change of each line, which takes minutes for a long file. So it inserts the last
    // character alone, and brings the caret into view.
    const written = code.slice(0, Math.min(selected.start, end)) + pasted.slice(0, -last.length);
    // With "one\ntwo", "two" selected and "x\ny" pasted, written is "one\nx\n" and the last
    // character is "y". Nothing follows the selection, so one more newline is drawn to keep the
    // empty last line there for the caret.
    const emptyLine = written.endsWith('\n') ? '\n' : '';
    showLines(element, written + (selected.end < end ? code.slice(selected.end) : emptyLine));
    placeFieldCaret(element, written.length);
    // This fires the input event through which the whole paste is reported; the redraw above
    // reports nothing.
    document.execCommand('insertText', false, last);
  };

  // A stored language that is not in the list gets an option of its own, so the picker can still
  // show it.
  const isKnown = CODE_LANGUAGES.some(([value]) => value === language);
  return (
    <div className="code-block">
      <select
        className="code-language"
        aria-label="Code language"
        value={language}
        disabled={readOnly}
        onChange={(event) => onChange({ language: event.target.value })}
      >
        {!isKnown && <option value={language}>{language}</option>}
        {CODE_LANGUAGES.map(([value, label]) => (
          <option key={value} value={value}>
            {label}
          </option>
        ))}
      </select>
      <pre className={`language-${language}`}>
        {/* biome-ignore lint/a11y/useSemanticElements: a text area does not grow with its text */}
        <code
          ref={field}
          className={`language-${language}`}
          data-field-text=""
          // biome-ignore lint/a11y/noNoninteractiveElementToInteractiveRole: code that is written in place
          role="textbox"
          tabIndex={0}
          aria-multiline
          aria-label="Code"
          aria-readonly={readOnly}
          data-placeholder="Enter code..."
          contentEditable={readOnly ? false : 'plaintext-only'}
          suppressContentEditableWarning
          spellCheck={false}
          dir="ltr"
          onFocus={onFocus}
          onBlur={(event) => {
            // Another window takes the focus for a while only.
            isWriting.current &&= document.activeElement === event.currentTarget;
          }}
          onMouseDown={() => {
            // A press means that someone wants to write here. Focus that arrives by keyboard alone
            // leaves the flag off, so the next Tab leads on.
            isWriting.current = true;
          }}
          onPaste={onPaste}
          onInput={(event) => {
            isWriting.current = true;
            reportText(event.currentTarget);
          }}
          onKeyDown={(event) => {
            // Reported before the key takes effect, so the history knows where the caret stood
            // before the edit.
            reportCaret(event.currentTarget, false);
            if (handleFieldKey(event)) return;
            // When the merge goes ahead, the browser must not delete a character as well.
            if (event.key === 'Backspace' && controller?.merge(data.id, 'backward')) event.preventDefault();
            if (event.key !== 'Tab' || !isWriting.current || readOnly) return;
            // Shortcuts that combine Tab with these keys stay with the browser or the system.
            if (event.ctrlKey || event.metaKey || event.altKey) return;
            event.preventDefault();
            onTab(event.currentTarget, event.shiftKey);
          }}
        />
      </pre>
    </div>
  );
}
