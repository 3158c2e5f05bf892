/*
 * Draws a callout: an emoji that opens a picker, the text, and the images that stand in it. The
 * images live in the `media` list of the block's properties, so every change to one writes the
 * whole properties again, with the other entries carried over. Edits go out through `onChange`,
 * while deleting an image changes the page through the editor. The picker can be closed by a
 * choice, by Escape, by its button or by a press outside, and the first two may return the caret
 * to the text.
 */
import { Trash2 } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { useOutsidePress } from '../../kit/hand/useOutsidePress';
import { replaceBlock } from '../../shared/blocks/blockTree';
import { asRecord } from '../../shared/json';
import type { EditorBlock } from '../../shared/records';
import { ArrivingImages } from '../media/ArrivingImages';
import { useArrivingImages } from '../media/imagePlaces';
import { useEditor } from '../page/EditorContext';
import { TextSurface } from '../text/TextSurface';
import { type BlockComponentProps, textPropsOf } from './blockProps';
import { CALLOUT_EMOJIS, getCalloutEmoji, getCalloutMedia, getCalloutPaint } from './calloutLook';

interface CalloutBlockProps extends BlockComponentProps {
  /** Draws an image that stands in the callout. */
  renderMedia: (image: EditorBlock, onChange: (changes: Partial<EditorBlock>) => void) => ReactNode;
}

export function CalloutBlock({ renderMedia, ...props }: CalloutBlockProps) {
  const { data, onChange, readOnly } = props;
  const { editor } = useEditor();
  const arriving = useArrivingImages(data.id);
  const [isPickerOpen, setPickerOpen] = useState(false);
  // Holds both the button and the picker, so the focus counts as inside on either of them.
  const icon = useRef<HTMLDivElement>(null);
  // Closes the picker after a choice or Escape. The caret goes back to the callout if the focus
  // was in the icon or the picker; a focus elsewhere is left alone.
  const closePicker = () => {
    // Whoever pressed the icon while writing writes on.
    const hasFocus = icon.current?.contains(document.activeElement);
    setPickerOpen(false);
    if (hasFocus) editor.returnToBlock(data.id);
  };
  // As an effect event it reads the current block and editor, although the effect below runs again
  // just when the picker opens or closes.
  const closeWithEscape = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    // Heard at the window before anything on the page, the key stops here, so the same Escape does
    // not also reach the handlers of the editor.
    event.stopPropagation();
    closePicker();
  });
  useEffect(() => {
    if (!isPickerOpen) return;
    // The third argument asks for the capture phase. The removal must pass the same value, or the
    // listener would stay and go on taking Escape.
    window.addEventListener('keydown', closeWithEscape, true);
    return () => window.removeEventListener('keydown', closeWithEscape, true);
  }, [isPickerOpen]);
  // Does not use `closePicker`: somebody who presses elsewhere wants the focus there, not back in
  // the callout.
  const surface = useOutsidePress(() => setPickerOpen(false), { isOpen: isPickerOpen });

  const emoji = getCalloutEmoji(data);
  const media = getCalloutMedia(data);
  const properties = asRecord(data.properties);
  // Takes out the very object that was drawn, not whatever shares its id. The other properties,
  // like the icon, are spread in first and stay.
  const deleteImage = (image: EditorBlock) => {
    const rest = { ...properties, media: media.filter((entry) => entry !== image) };
    // An undo step of its own, which a caption written just before does not join.
    editor.change(replaceBlock(editor.blocks, data.id, { ...data, properties: rest }));
    // The focused image is about to go, so the caret moves to the end of the callout's text and
    // typing can go on.
    editor.focusBlock(data.id, 'end');
  };
  // A click on an image puts the focus on it. Then these keys delete it, as they do with an image of the page.
  const onImageKeyDown = (event: KeyboardEvent<HTMLElement>, image: EditorBlock) => {
    // Keys from inside the image, such as Backspace in its caption, bubble up to here as well.
    // They have another target and must edit that text instead of deleting the image.
    if (event.target !== event.currentTarget || (event.key !== 'Backspace' && event.key !== 'Delete')) return;
    event.preventDefault();
    deleteImage(image);
  };
  return (
    <div className="callout-block" style={getCalloutPaint(data)} dir="auto">
      <div className="callout-icon" ref={icon} {...surface}>
        <button
          type="button"
          aria-label="Change emoji"
          aria-expanded={isPickerOpen}
          disabled={readOnly}
          onClick={() => setPickerOpen((open) => !open)}
        >
          {emoji}
        </button>
        {isPickerOpen && (
          <div className="callout-emoji-picker">
            {CALLOUT_EMOJIS.map((choice) => (
              <button
                key={choice}
                type="button"
                aria-pressed={choice === emoji}
                onClick={() => {
                  // The emoji is kept in two places, the block's own field and the `icon`
                  // property. They are written together here and again with each change of the
                  // text, so they do not drift apart.
                  onChange({ emoji: choice, properties: { ...properties, icon: choice } });
                  closePicker();
                }}
              >
                {choice}
              </button>
            ))}
          </div>
        )}
      </div>
      <div className="callout-body">
        <TextSurface
          {...textPropsOf(props)}
          ariaLabel="Callout"
          placeholder="Type something informative..."
          onChange={(children) => onChange({ children, emoji, properties: { ...properties, icon: emoji } })}
        />
        {media.length > 0 && (
          <div data-callout-media="">
            {media.map((image) => (
              // biome-ignore lint/a11y/noStaticElementInteractions: holds the focus for the image, as a block of the page does
              <div
                key={image.id}
                data-callout-media-id={image.id}
                tabIndex={readOnly ? undefined : -1}
                onKeyDown={readOnly ? undefined : (event) => onImageKeyDown(event, image)}
              >
                {renderMedia(image, (changes) =>
                  onChange({
                    properties: {
                      ...properties,
                      media: media.map((entry) => (entry === image ? { ...image, ...changes } : entry)),
                    },
                  }),
                )}
                {!readOnly && (
                  <button
                    type="button"
                    className="callout-image-delete"
                    aria-label="Delete image"
                    title="Delete image"
                    onClick={() => deleteImage(image)}
                  >
                    <Trash2 aria-hidden size={16} />
                  </button>
                )}
              </div>
            ))}
          </div>
        )}
        {arriving && <ArrivingImages places={arriving} />}
      </div>
    </div>
  );
}
