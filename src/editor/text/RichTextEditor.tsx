import {
  type ClipboardEvent,
  type CSSProperties,
  type FocusEvent,
  type FormEvent,
  type KeyboardEvent,
  type RefObject,
  use,
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createEditor, Editor, Range, Transforms } from 'slate';
import { IS_ANDROID, IS_FOCUSED } from 'slate-dom';
import {
  Editable,
  ReactEditor,
  type RenderElementProps,
  type RenderPlaceholderProps,
  Slate,
  useSlate,
  withReact,
} from 'slate-react';
import { cx } from '../../kit/cx';
import { mergeText, shiftOffset } from '../../shared/mergeText';
import type { RichTextSpan } from '../../shared/records';
import { pointAtPlace, rectOfPoint } from './caretGeometry';
import { blockElementOf, caretColumn, takeCaretHint } from './caretHints';
import { BlockEditingContext, CaretNavigationContext } from './editing';
import { keepCaretInView } from './keepCaretInView';
import { RichTextLeaf } from './RichTextLeaf';
import { handleRichTextKeyDown } from './richTextKeys';
import { autolinkBeforeCaret, updateAddressLinks } from './richTextMarks';
import { withRichTextPlugin } from './richTextPlugin';
import {
  getCaretTextOffset,
  pointToTextOffset,
  rangeBetween,
  richTextOf,
  richTextValueFromSpans,
  selectedTextOffsets,
  spansFromRichTextValue,
} from './richTextValue';
import { takeShownText } from './shownText';

export interface TextChange {
  text: string;
  previousText: string;
  cursorOffset: number;
  editorElement: HTMLElement | null;
}

export interface PasteTarget {
  text: string;
  selectionStart: number;
  selectionEnd: number;
}

export interface RichTextEditorProps {
  /** The block's spans. */
  spans: readonly RichTextSpan[];
  onChange: (spans: RichTextSpan[]) => void;
  isActive?: boolean;
  placeholder?: string;
  className?: string;
  style?: CSSProperties;
  ariaLabel?: string;
  readOnly?: boolean;
  onFocus?: () => void;
  onBlur?: () => void;
  /** Enter, when the page does not split the block. */
  onEnter?: (text: string) => void;
  /** Backspace in an empty text, when the page has nothing to join it with. */
  onBackspaceEmpty?: () => void;
  /** Sees every key first; true consumes it. */
  onKeyDown?: (event: KeyboardEvent, caret: { text: string; cursorOffset: number }) => boolean;
  /** Sees a line break that no key announced, as phones send them; true consumes it. */
  onBreak?: () => boolean;
  /** Sees every paste first; true consumes it. */
  onPaste?: (event: ClipboardEvent, target: PasteTarget) => boolean;
  onTextChange?: (change: TextChange) => void;
}

function renderPlaceholder({ attributes, children }: RenderPlaceholderProps) {
  return (
    <span {...attributes} className="rich-text-placeholder" style={{ ...attributes.style, opacity: 1 }}>
      {children}
    </span>
  );
}

/** The block's own element knows the direction of its text; a line that said it again would hide it from there. */
function renderLine({ attributes, children }: RenderElementProps) {
  return (
    <div {...attributes} dir={undefined}>
      {children}
    </div>
  );
}

const jsonOf = (spans: unknown) => JSON.stringify(spans);

/** The DOM selection; Slate's own follows it a moment later. */
function selectionOnScreen(editor: Editor): Range | null {
  const selection = document.getSelection();
  if (!selection || selection.rangeCount === 0 || !ReactEditor.hasTarget(editor, selection.anchorNode)) return null;
  return ReactEditor.toSlateRange(editor, selection, { exactMatch: false, suppressThrow: true });
}

/** Selects a range and focuses synchronously; Slate alone would defer the focus. */
function placeCaret(editor: Editor, surface: HTMLElement, range: Range): void {
  if (!ReactEditor.isFocused(editor)) {
    try {
      editor.selection = range;
      ReactEditor.focus(editor);
    } catch {
      // The DOM is behind the text: the selection is applied after the next render.
    }
  }
  if (ReactEditor.isFocused(editor) && document.activeElement === surface) {
    const drawn = selectionOnScreen(editor);
    if (drawn && Range.equals(drawn, range)) return;
  } else {
    surface.focus({ preventScroll: true });
  }
  Transforms.select(editor, range);
}

/** The text and the selection on which Slate and the screen last agreed. */
type SettledText = Pick<Editor, 'children' | 'selection'>;

const settledTextOf = ({ children, selection }: Editor): SettledText => ({ children, selection });

interface KeepMovedCaretProps {
  settled: RefObject<SettledText | null>;
  /** Receives the text that is on the screen. */
  drawn: RefObject<Editor['children'] | null>;
}

/**
 * Keys like End and clicks are the browser's, and Slate hears of the new place a moment later. A render in between,
 * as for the text of another window, would put the caret back. Stands before the text, because its effect must run
 * first.
 */
function KeepMovedCaret({ settled, drawn }: KeepMovedCaretProps) {
  const editor = useSlate();
  useLayoutEffect(() => {
    drawn.current = editor.children;
    if (ReactEditor.isComposing(editor)) return;
    const { selection, children } = settled.current ?? {};
    if (selection && selection === editor.selection && children === editor.children) {
      const drawn = ReactEditor.isFocused(editor) && selectionOnScreen(editor);
      if (drawn && !Range.equals(drawn, selection)) Transforms.select(editor, drawn);
    }
    // The text's own effect draws this selection next.
    settled.current = settledTextOf(editor);
  });
  return null;
}

/** The text editor of the block that is being written in. Every other block shows plain markup. */
export function RichTextEditor(props: RichTextEditorProps) {
  const {
    spans,
    isActive = true,
    placeholder = '',
    className,
    style,
    ariaLabel = 'Rich text',
    readOnly = false,
  } = props;
  const controller = use(BlockEditingContext);
  const navigate = use(CaretNavigationContext);

  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });

  const surface = useRef<HTMLDivElement>(null);
  const lastInputType = useRef('');
  const settled = useRef<SettledText | null>(null);
  const drawn = useRef<Editor['children'] | null>(null);

  const blockIdOf = useCallback(
    () => (surface.current ? blockElementOf(surface.current)?.dataset.blockId : undefined),
    [],
  );

  const [editor] = useState(() =>
    withRichTextPlugin(withReact(createEditor()), {
      breakBlock: (selection) => {
        const { onBreak, onEnter } = latest.current;
        if (onBreak?.()) return true;
        const blockId = blockIdOf();
        reportSelection(commit());
        if (blockId && controller?.split({ blockId, ...selection })) return true;
        onEnter?.(richTextOf(editor));
        return onEnter !== undefined;
      },
      mergeBackward: () => {
        const blockId = blockIdOf();
        reportSelection(commit());
        if (blockId && controller?.merge(blockId, 'backward')) return true;
        const { onBackspaceEmpty } = latest.current;
        if (!onBackspaceEmpty || richTextOf(editor) !== '') return false;
        onBackspaceEmpty();
        return true;
      },
      mergeForward: () => {
        const blockId = blockIdOf();
        reportSelection(commit());
        return Boolean(blockId && controller?.merge(blockId, 'forward'));
      },
    }),
  );
  const [initialValue] = useState(() => richTextValueFromSpans(spans));

  /** What the page already knows of this text. */
  const committed = useRef({ children: editor.children, json: '', text: '' });
  if (committed.current.json === '') {
    const own = spansFromRichTextValue(initialValue);
    committed.current = { children: initialValue, json: jsonOf(own), text: own.map((run) => run.text).join('') };
  }

  /** Others changed the text while a word was composed, which nothing may disturb. */
  const isBehind = useRef(false);

  function commit(): boolean {
    if (editor.children === committed.current.children) return false;
    updateAddressLinks(editor, committed.current.children);
    const next = spansFromRichTextValue(editor.children);
    const json = jsonOf(next);
    const { json: before, text: previousText, children: known } = committed.current;
    const text = next.map((run) => run.text).join('');
    committed.current = { children: editor.children, json, text };
    if (json === before) return false;
    const theirs = isBehind.current && [...latest.current.spans];
    latest.current.onChange((theirs && mergeText(spansFromRichTextValue(known), next, theirs)) || next);
    latest.current.onTextChange?.({
      text,
      previousText,
      cursorOffset: getCaretTextOffset(editor),
      editorElement: surface.current,
    });
    return true;
  }

  function reportSelection(contentChanged: boolean) {
    const blockId = blockIdOf();
    const selection = selectedTextOffsets(editor);
    if (controller && blockId && selection) controller.selectionChanged({ blockId, ...selection }, contentChanged);
  }

  /** Text from outside: undo, a mention, another device. What this editor sent itself comes back the same. */
  const receiveText = useCallback(() => {
    isBehind.current = false;
    if (jsonOf(latest.current.spans) === committed.current.json) return;
    const value = richTextValueFromSpans(latest.current.spans);
    const own = spansFromRichTextValue(value);
    const json = jsonOf(own);
    if (json === committed.current.json) return;
    isBehind.current = ReactEditor.isComposing(editor);
    if (isBehind.current) return;
    const [before, text] = [committed.current.text, own.map((run) => run.text).join('')];
    committed.current = { children: value, json, text };
    const caret = ReactEditor.isFocused(editor) ? selectedTextOffsets(editor) : null;
    editor.selection = null;
    editor.marks = null;
    editor.children = value;
    if (caret) {
      const follow = (offset: number) => shiftOffset(offset, before, text);
      editor.selection = rangeBetween(editor, follow(caret.start), follow(caret.end));
    }
    editor.onChange();
  }, [editor]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: other spans are received
  useLayoutEffect(receiveText, [spans, receiveText]);

  // Taking the caret, from a focus request or a hint of the block it came from.
  const restoreRichTextFocus = useCallback(() => {
    const element = surface.current;
    const block = element && blockElementOf(element);
    if (!element || !block) return;
    controller?.breakHistoryGroup();
    const request = controller?.takeFocusRequest(block.dataset.blockId ?? '');
    const { offset, end = offset, direction, x } = takeCaretHint(block);
    let range = editor.selection;
    if (request) {
      range = rangeBetween(editor, request.start, request.end);
    } else if (direction) {
      range = Editor.range(editor, direction === 'down' ? Editor.start(editor, []) : Editor.end(editor, []));
    } else if (offset !== undefined && end !== undefined) {
      range = rangeBetween(editor, offset, end);
    }
    placeCaret(editor, element, range ?? Editor.range(editor, Editor.end(editor, [])));
    // A press is in view; a new line or an undone change may not be.
    const drawn = document.getSelection();
    if ((request || offset === undefined) && drawn?.rangeCount) keepCaretInView(editor, drawn.getRangeAt(0));

    caretColumn.x = (direction && x) ?? null;
    if (direction && x !== undefined && editor.selection) {
      const caret = rectOfPoint(editor, editor.selection.anchor);
      const point = caret && pointAtPlace(editor, element, x, (caret.top + caret.bottom) / 2);
      if (point) placeCaret(editor, element, { anchor: point, focus: point });
      element.scrollIntoView({ block: 'nearest' });
    }
    const selection = selectedTextOffsets(editor);
    if (selection && block.dataset.blockId) {
      controller?.selectionChanged({ blockId: block.dataset.blockId, ...selection }, false);
    }
  }, [controller, editor]);

  useLayoutEffect(() => {
    if (isActive && !readOnly) restoreRichTextFocus();
  }, [isActive, readOnly, restoreRichTextFocus]);

  useEffect(() => {
    if (!isActive || readOnly) return;
    return controller?.subscribeFocus(() => {
      const blockId = blockIdOf();
      // Text that came with the request is drawn first, so that the caret lands in it.
      queueMicrotask(() => {
        if (surface.current?.isConnected && blockId === blockIdOf()) restoreRichTextFocus();
      });
    });
  }, [controller, isActive, readOnly, restoreRichTextFocus, blockIdOf]);

  const onKeyDown = (event: KeyboardEvent) => {
    if (readOnly || !surface.current) return false;
    // The browser moved the caret itself a moment ago, and Slate's selection is still the old one.
    const drawn = selectionOnScreen(editor);
    if (drawn && !(editor.selection && Range.equals(drawn, editor.selection))) {
      Transforms.select(editor, drawn);
      reportSelection(false);
    }
    settled.current = drawn && settledTextOf(editor);
    const caret = { text: richTextOf(editor), cursorOffset: getCaretTextOffset(editor) };
    const isDone =
      latest.current.onKeyDown?.(event, caret) ||
      handleRichTextKeyDown(event, { editor, surface: surface.current, controller, navigate });
    if (isDone) event.preventDefault();
    return isDone;
  };

  const onDOMBeforeInput = useCallback(
    (event: InputEvent) => {
      if (event.isComposing) return false;
      if (event.inputType !== lastInputType.current) controller?.breakHistoryGroup();
      lastInputType.current = event.inputType;
      // The step that undoes this input must restore the current caret, not Slate's stale one.
      const drawn = selectionOnScreen(editor);
      if (drawn && !(editor.selection && Range.equals(drawn, editor.selection))) {
        const blockId = blockIdOf();
        const [start, end] = Range.edges(drawn);
        const selection = { start: pointToTextOffset(editor, start), end: pointToTextOffset(editor, end) };
        if (blockId) controller?.selectionChanged({ blockId, ...selection }, false);
      }
      // A space ends a link. Left to the browser, it would be in the text already.
      if (event.inputType === 'insertText' && event.data === ' ') {
        if (drawn) editor.selection = drawn;
        if (autolinkBeforeCaret(editor)) {
          event.preventDefault();
          Editor.insertText(editor, ' ');
          Editor.removeMark(editor, 'href');
          return true;
        }
      }
      if (!controller || (event.inputType !== 'historyUndo' && event.inputType !== 'historyRedo')) return false;
      event.preventDefault();
      controller.history(event.inputType === 'historyUndo' ? 'undo' : 'redo');
      return true;
    },
    [controller, editor, blockIdOf],
  );

  /** An input that has changed nothing here was not announced, as that of expanders and grammar checkers. */
  const onInput = ({ nativeEvent }: FormEvent) => {
    const isComposed = nativeEvent instanceof InputEvent && /composition/i.test(nativeEvent.inputType);
    // On Android, the screen is ahead of the text while somebody types.
    if (readOnly || IS_ANDROID || isComposed || ReactEditor.isComposing(editor)) return;
    if (!surface.current || editor.children !== drawn.current) return;
    controller?.breakHistoryGroup();
    takeShownText(editor, surface.current);
  };

  const onPasteCapture = (event: ClipboardEvent) => {
    if (readOnly || !latest.current.onPaste) return;
    if (!editor.selection) Transforms.select(editor, Editor.end(editor, []));
    const selection = selectedTextOffsets(editor) ?? { start: 0, end: 0 };
    const target = { text: richTextOf(editor), selectionStart: selection.start, selectionEnd: selection.end };
    if (latest.current.onPaste(event, target)) {
      event.preventDefault();
      event.stopPropagation();
    }
  };

  // Slate ignores a blur just after it has moved the caret, and its next render would take the focus back.
  const onBlurCapture = ({ relatedTarget }: FocusEvent) => {
    if (relatedTarget && !surface.current?.contains(relatedTarget)) IS_FOCUSED.delete(editor);
  };

  /** True keeps Slate from the blur: it would put a caret that has left its text back into it, and take the focus along. */
  const onBlur = ({ relatedTarget }: FocusEvent) => {
    latest.current.onBlur?.();
    return relatedTarget !== null && !(document.getSelection()?.anchorNode instanceof Text);
  };

  return (
    <Slate
      editor={editor}
      initialValue={initialValue}
      onChange={() => {
        const hasOnlyMoved = editor.operations.every(({ type }) => type === 'set_selection');
        const drawn = hasOnlyMoved && selectionOnScreen(editor);
        if (drawn && editor.selection && Range.equals(drawn, editor.selection)) settled.current = settledTextOf(editor);
        reportSelection(commit());
      }}
    >
      <KeepMovedCaret settled={settled} drawn={drawn} />
      <div onPasteCapture={onPasteCapture} onBlurCapture={onBlurCapture} onInput={onInput}>
        <Editable
          ref={surface}
          className={cx('rich-text-editor', className)}
          style={style}
          aria-label={ariaLabel}
          placeholder={placeholder}
          renderPlaceholder={renderPlaceholder}
          readOnly={readOnly}
          spellCheck
          renderElement={renderLine}
          renderLeaf={RichTextLeaf}
          scrollSelectionIntoView={keepCaretInView}
          onKeyDown={onKeyDown}
          onDOMBeforeInput={onDOMBeforeInput}
          onPointerDown={() => controller?.breakHistoryGroup()}
          onCompositionEnd={() => void setTimeout(receiveText)}
          onFocus={() => latest.current.onFocus?.()}
          onBlur={onBlur}
        />
      </div>
    </Slate>
  );
}
