import { Bold, ChevronDown, Code, Italic, Strikethrough, Underline } from 'lucide-react';
import { type MouseEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { Range, Transforms } from 'slate';
import { ReactEditor, useFocused, useSlateSelector, useSlateStatic } from 'slate-react';
import { cx } from '../../kit/cx';
import { Portal } from '../../kit/Floating';
import type { AnchorBox } from '../../kit/placePopover';
import { scaleWithText } from '../../kit/scaleWithText';
import { useAnchoredPlacement } from '../../kit/useAnchoredPlacement';
import { useOutsidePress } from '../../kit/useOutsidePress';
import type { ColorToken } from '../../shared/contentColors';
import { EditorColorPanel } from '../colors/EditorColorPanel';
import { getSelectionTextColor, hasRichTextMark, setSelectionTextColor, toggleRichTextMark } from './richTextMarks';

const TEXT = 'text';
const HEIGHT = scaleWithText(32);
const GAP = 10;
const ABOVE = { side: 'above', gap: GAP, enough: 0 } as const;
const BELOW = { gap: 6 };

const MARKS = [
  { mark: 'bold', label: 'Bold', Icon: Bold },
  { mark: 'italic', label: 'Italic', Icon: Italic },
  { mark: 'underline', label: 'Underline', Icon: Underline },
  { mark: 'strikethrough', label: 'Strikethrough', Icon: Strikethrough },
  { mark: 'code', label: 'Code', Icon: Code },
] as const;

export interface FormattingToolbarProps {
  surface: RefObject<HTMLElement | null>;
  readOnly: boolean;
  backgroundHex?: string;
}

/** The text keeps its selection, while the panel's own fields take the press. */
function keepSelection(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}

/** Floats above selected text and formats it. */
export function FormattingToolbar({ surface, readOnly, backgroundHex }: FormattingToolbarProps) {
  const editor = useSlateStatic();
  const selection = useSlateSelector((current) => current.selection);
  const color = getSelectionTextColor(editor);
  const pressed = useSlateSelector((current) =>
    MARKS.filter(({ mark }) => hasRichTextMark(current, mark))
      .map(({ mark }) => mark)
      .join(),
  );
  const [isOpen, setOpen] = useState(false);
  const isFocused = useFocused();
  const isShown = isFocused || isOpen;
  const saved = useRef(selection);
  const button = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  useOutsidePress([button, panel], () => setOpen(false), isOpen);
  useEffect(() => {
    if (!isOpen) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      // The next Escape leaves the text.
      event.preventDefault();
      event.stopPropagation();
      setOpen(false);
      ReactEditor.focus(editor);
    };
    document.addEventListener('keydown', onKeyDown, true);
    return () => document.removeEventListener('keydown', onKeyDown, true);
  }, [isOpen, editor]);

  const selectedBox = (): AnchorBox | null => {
    try {
      const box = saved.current && ReactEditor.toDOMRange(editor, saved.current).getBoundingClientRect();
      if (box && box.height > 0) return box;
    } catch {
      // No place on the screen for the selection: the whole text's place serves.
    }
    return surface.current?.getBoundingClientRect() ?? null;
  };
  const toolbar = useAnchoredPlacement(isShown, selectedBox, ABOVE);
  // The picker covers neither the text that it colors nor its own button.
  const picker = useAnchoredPlacement(
    isOpen,
    () => {
      const box = selectedBox();
      return box && { left: box.left, right: box.right, bottom: box.bottom, top: box.top - GAP - HEIGHT };
    },
    BELOW,
  );

  // Tab indents the text, so the keyboard needs another way to the colors.
  const isOpenedByKey = useRef(false);
  useEffect(() => {
    if (!isFocused || readOnly) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'F10' || !event.altKey) return;
      event.preventDefault();
      isOpenedByKey.current = true;
      setOpen(true);
    };
    document.addEventListener('keydown', onKeyDown);
    return () => document.removeEventListener('keydown', onKeyDown);
  }, [isFocused, readOnly]);
  const isPickerPlaced = isOpen && picker.style.visibility !== 'hidden';
  useEffect(() => {
    if (!isPickerPlaced || !isOpenedByKey.current) return;
    isOpenedByKey.current = false;
    panel.current?.querySelector('button')?.focus({ preventScroll: true });
  }, [isPickerPlaced]);

  const { place } = toolbar;
  useLayoutEffect(() => {
    if (!selection || Range.isCollapsed(selection)) return;
    saved.current = selection;
    const frame = requestAnimationFrame(place);
    return () => cancelAnimationFrame(frame);
  }, [selection, place]);

  const apply = (chosen: ColorToken | null) => {
    if (readOnly || !saved.current) return;
    Transforms.select(editor, saved.current);
    setSelectionTextColor(editor, chosen);
    setOpen(false);
    ReactEditor.focus(editor);
  };

  if (!isShown) return null;
  return (
    <Portal>
      <div
        ref={toolbar.ref}
        className={cx('rich-text-color-toolbar', isOpen && 'is-picker-open')}
        role="toolbar"
        aria-label="Selected text formatting"
        style={toolbar.style}
        onMouseDown={keepSelection}
      >
        {MARKS.map(({ mark, label, Icon }) => (
          <button
            key={mark}
            type="button"
            className="rich-text-mark-button"
            aria-label={label}
            aria-pressed={pressed.split(',').includes(mark)}
            disabled={readOnly}
            onClick={() => toggleRichTextMark(editor, mark)}
          >
            <Icon aria-hidden size={15} />
          </button>
        ))}
        <button
          ref={button}
          type="button"
          className="rich-text-color-toolbar-button"
          aria-label={color.mixed ? 'Text color: Mixed' : 'Text color'}
          aria-keyshortcuts="Alt+F10"
          title="Text color (Alt+F10)"
          aria-expanded={isOpen}
          disabled={readOnly}
          onClick={() => {
            setOpen(!isOpen);
            // Pressed by keyboard it had the focus, and without its panel the whole bar goes.
            if (isOpen) ReactEditor.focus(editor);
          }}
        >
          {color.mixed ? 'Mixed' : 'Color'}
          <ChevronDown aria-hidden size={14} />
        </button>
      </div>
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the selection; the panel inside has the controls
        <div ref={picker.ref} className="rich-text-color-picker" style={picker.style} onMouseDown={keepSelection}>
          <div ref={panel}>
            <EditorColorPanel
              label="Text"
              role={TEXT}
              value={color.value}
              backgroundHex={backgroundHex}
              disabled={readOnly}
              onChange={apply}
            />
          </div>
        </div>
      )}
    </Portal>
  );
}
