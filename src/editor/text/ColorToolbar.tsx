/*
 * Floats a small toolbar over the expanded selection of a Slate editor and colours the selected
 * text. The outer component mounts the inner one only while text is selected, so the place, the
 * open picker and the remembered selection start afresh each time. Each new selection is measured
 * in an animation frame, and the toolbar is drawn into the body once it has a place. A chosen
 * colour goes back through the remembered selection.
 */
import { ChevronDown } from 'lucide-react';
import { type RefObject, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { Range, Transforms } from 'slate';
import { ReactEditor, useSlateSelector, useSlateStatic } from 'slate-react';
import { cx } from '../../kit/cx';
import type { ColorToken } from '../colours/colours';
import { EditorColorPanel } from '../colours/EditorColorPanel';
import { getSelectionTextColor, setSelectionTextColor } from './richTextMarks';

const TEXT = 'text';
const EDGE = 8;
const HEIGHT = 42;
const WIDTH = 300;

/**
 * Works in window coordinates and keeps EDGE free at the top and left. A selection at top 100
 * gives 58, while one at top 30 would give -12 and is held at 8. In a window 1000 wide, a left of
 * 850 becomes 700, so that WIDTH still fits.
 */
function placeAbove(rect: DOMRect): { top: number; left: number } {
  return {
    top: Math.max(EDGE, rect.top - HEIGHT),
    left: Math.max(EDGE, Math.min(rect.left, window.innerWidth - WIDTH)),
  };
}

interface ColorToolbarProps {
  surface: RefObject<HTMLElement | null>;
  readOnly: boolean;
  backgroundHex?: string;
}

/** Floats above selected text and colours it. Nothing exists of it while nothing is selected. */
export function ColorToolbar(props: ColorToolbarProps) {
  const hasSelection = useSlateSelector(({ selection }) => selection !== null && Range.isExpanded(selection));
  return hasSelection ? <OpenColorToolbar {...props} /> : null;
}

function OpenColorToolbar({ surface, readOnly, backgroundHex }: ColorToolbarProps) {
  const editor = useSlateStatic();
  const selection = useSlateSelector((current) => current.selection);
  const color = getSelectionTextColor(editor);
  const [place, setPlace] = useState<{ top: number; left: number } | null>(null);
  const [isOpen, setOpen] = useState(false);
  const saved = useRef(selection);
  const toolbar = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    if (!selection || Range.isCollapsed(selection)) return;
    // Kept for apply, which selects this range again before it colours.
    saved.current = selection;
    // The range is measured in the next frame, and the cleanup cancels a frame that has not run,
    // so an outdated selection cannot set the place.
    const frame = requestAnimationFrame(() => {
      const element = surface.current;
      if (!element) return;
      let rect = element.getBoundingClientRect();
      try {
        const selected = ReactEditor.toDOMRange(editor, selection).getBoundingClientRect();
        // A rectangle without height gives no usable place, so the whole field's rectangle stays
        // in use.
        if (selected.height > 0) rect = selected;
      } catch {
        // No place on the screen for the selection: the whole text's place serves.
      }
      setPlace(placeAbove(rect));
    });
    return () => cancelAnimationFrame(frame);
  }, [editor, selection, surface]);

  // The open picker may reach below the window.
  useLayoutEffect(() => {
    const element = toolbar.current;
    if (!isOpen || !element) return;
    // In a window 800 high, a toolbar of 342 may start at 450 at the lowest: 500 is lifted to 450,
    // and 300 stays. As a layout effect, this runs before the browser paints.
    const highest = Math.max(EDGE, window.innerHeight - element.offsetHeight - EDGE);
    setPlace((now) => (now && now.top > highest ? { ...now, top: highest } : now));
  }, [isOpen]);

  // Nothing is drawn before the first measurement, or the toolbar would flash in a wrong place.
  if (!place) return null;

  const apply = (chosen: ColorToken | null) => {
    if (readOnly || !saved.current) return;
    // The selection must be restored first, since the colouring call is given no range and works
    // on the editor's own.
    Transforms.select(editor, saved.current);
    setSelectionTextColor(editor, chosen);
    setOpen(false);
    ReactEditor.focus(editor);
  };

  return createPortal(
    <div
      ref={toolbar}
      className={cx('rich-text-color-toolbar', isOpen && 'is-picker-open')}
      role="toolbar"
      aria-label="Selected text formatting"
      style={place}
      onMouseDown={(event) => {
        // The text keeps its selection, while the panel's own fields take the press.
        if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
      }}
    >
      <button
        type="button"
        className="rich-text-color-toolbar-button"
        aria-label="Text color"
        aria-expanded={isOpen}
        disabled={readOnly}
        onClick={() => setOpen((open) => !open)}
      >
        {color.mixed ? 'Mixed' : 'Color'}
        <ChevronDown aria-hidden size={14} />
      </button>
      {isOpen && (
        <EditorColorPanel
          label="Text"
          role={TEXT}
          value={color.value}
          backgroundHex={backgroundHex}
          disabled={readOnly}
          onChange={apply}
        />
      )}
    </div>,
    document.body,
  );
}
