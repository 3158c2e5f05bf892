/*
 * Floats a toolbar over selected text that may span several blocks, with buttons for marks and a
 * colour picker. The selection arrives as props, and the formatted runs inside it are derived on
 * each render to show which marks and colour it has. Toolbar and picker are placed separately,
 * both from the selection's box. The picker opens by its button or by Alt+F10, and only the key
 * moves the focus into it. Formatting is handed to the page's own functions together with the
 * range.
 */
import { Bold, ChevronDown, Code, Italic, Strikethrough, Underline } from 'lucide-react';
import { type MouseEvent, use, useEffect, useRef, useState } from 'react';
import { cx } from '../../kit/cx';
import { Portal } from '../../kit/Floating';
import { useOutsidePress } from '../../kit/hand/useOutsidePress';
import type { AnchorBox } from '../../kit/placePopover';
import { scaleWithText } from '../../kit/scaleWithText';
import { useAnchoredPlacement } from '../../kit/useAnchoredPlacement';
import { findBlock } from '../../shared/blocks/blockTree';
import { getBlockLook } from '../blocks/blockLook';
import { commonColor } from '../colors/colors';
import { EditorColorPanel } from '../colors/EditorColorPanel';
import { runsInRange } from '../model/markRange';
import { PageLookContext, useEditor, useEditorState } from '../page/EditorContext';
import { colorText, formatText, selectAgain } from '../page/formatText';
import type { SelectedText } from '../page/selectedText';
import { TEXT_TOOLS } from './caretGeometry';

const TEXT = 'text';
/**
 * Computed when the module loads. The picker's anchor below counts on it as the toolbar's height.
 */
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

/** The text keeps its selection, while the panel's own fields take the press. */
function keepSelection(event: MouseEvent): void {
  if (!(event.target instanceof HTMLInputElement)) event.preventDefault();
}

/** Floats above selected text and formats it, in one block or over several. */
export function FormattingToolbar({ range, texts, place }: SelectedText) {
  const { editor } = useEditor();
  const blocks = useEditorState('content', (state) => state.blocks);
  const look = use(PageLookContext);
  // A mark's button shows as pressed only if every one of these runs has the mark, so a half-bold
  // selection leaves Bold unpressed.
  const runs = runsInRange(blocks, texts);
  const color = commonColor(runs.map(({ textColor }) => textColor));
  // The picker can take just one background, so that of the first selected block serves for a
  // selection over several.
  const first = findBlock(blocks, texts.first.blockId);
  const [isOpen, setOpen] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLDivElement>(null);
  // The button is named as opener because its own click already toggles the picker. If the press
  // on it closed the picker first, that click would open it again.
  const surface = useOutsidePress(() => setOpen(false), { isOpen, opener: button });

  const selectedBox = (): AnchorBox | null => {
    const box = place.getBoundingClientRect();
    // A box without height means that the selection has no visible place, which is passed on as
    // null.
    return box.height > 0 ? box : null;
  };
  const toolbar = useAnchoredPlacement(true, selectedBox, ABOVE);
  // The picker covers neither the text that it colors nor its own button.
  const picker = useAnchoredPlacement(
    isOpen,
    () => {
      const box = selectedBox();
      // Stretches the box upwards over the toolbar. With text from 300 to 320 and a HEIGHT of 32,
      // the anchor reaches from 258 to 320.
      return box && { left: box.left, right: box.right, bottom: box.bottom, top: box.top - GAP - HEIGHT };
    },
    BELOW,
  );
  const { place: follow } = toolbar;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another selection has another place
  useEffect(follow, [place, follow]);

  // A ref, because it only carries a note from the key press to the focus effect and needs no
  // render.
  const isOpenedByKey = useRef(false);
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const isClosing = isOpen && event.key === 'Escape';
      // Tab indents the text, so the keyboard needs another way to the colors.
      if (!isClosing && !(event.key === 'F10' && event.altKey)) return;
      // The next Escape leaves the text.
      event.preventDefault();
      // The listener sits on the document in the capture phase, so stopping the event here keeps
      // the key from the editor's own handlers.
      event.stopPropagation();
      isOpenedByKey.current = !isClosing;
      setOpen(!isClosing);
      // The focus may be inside the picker by now, so the text gets its selection back.
      if (isClosing) selectAgain(editor, range);
    };
    document.addEventListener('keydown', onKeyDown, true);
    return () => document.removeEventListener('keydown', onKeyDown, true);
  }, [isOpen, editor, range]);
  // A hidden element cannot take the focus, so opening alone is not enough: the effect below waits
  // until the picker is visible.
  const isPickerPlaced = isOpen && picker.style.visibility !== 'hidden';
  useEffect(() => {
    if (!isPickerPlaced || !isOpenedByKey.current) return;
    // Cleared before the focus moves, so that a later opening by mouse leaves the focus in the
    // text.
    isOpenedByKey.current = false;
    panel.current?.querySelector('button')?.focus({ preventScroll: true });
  }, [isPickerPlaced]);

  // The picker is a sibling of the toolbar, not a child, since each has its own ref and placement.
  return (
    <Portal>
      <div
        ref={toolbar.ref}
        className={cx('rich-text-color-toolbar', isOpen && 'is-picker-open')}
        role="toolbar"
        aria-label="Selected text formatting"
        style={toolbar.style}
        onMouseDown={keepSelection}
        {...{ [TEXT_TOOLS]: '' }}
      >
        {MARKS.map(({ mark, label, Icon }) => (
          <button
            key={mark}
            type="button"
            className="rich-text-mark-button"
            aria-label={label}
            aria-pressed={runs.every((run) => run[mark] === true)}
            onClick={() => formatText(editor, range, texts, mark)}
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
          onClick={() => setOpen(!isOpen)}
        >
          {color.mixed ? 'Mixed' : 'Color'}
          <ChevronDown aria-hidden size={14} />
        </button>
      </div>
      {isOpen && (
        // biome-ignore lint/a11y/noStaticElementInteractions: only keeps the selection; the panel inside has the controls
        <div
          ref={picker.ref}
          className="rich-text-color-picker"
          style={picker.style}
          onMouseDown={keepSelection}
          {...{ [TEXT_TOOLS]: '' }}
        >
          <div ref={panel} {...surface}>
            <EditorColorPanel
              label="Text"
              role={TEXT}
              value={color.value}
              backgroundHex={first ? getBlockLook(first, look).backgroundHex : undefined}
              onChange={(chosen) => {
                // Choosing a colour also closes the picker, and the colour goes to the range and
                // texts of this render.
                setOpen(false);
                colorText(editor, range, texts, chosen);
              }}
            />
          </div>
        </div>
      )}
    </Portal>
  );
}
