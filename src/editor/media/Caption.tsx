import { useLayoutEffect, useRef } from 'react';
import { GrowingTextarea } from '../../kit/GrowingTextarea';
import { findBlock } from '../../shared/blocks/blockTree';
import { shiftOffset } from '../../shared/mergeText';
import { type BlockSlotProps, useEditor } from '../page/EditorContext';
import { blockElementOf } from '../text/caretHints';
import { useFieldKeys } from '../text/useFieldKeys';
import styles from './media.module.css';

interface CaptionFieldProps extends Pick<BlockSlotProps, 'data' | 'onFocus' | 'readOnly'> {
  text: string;
  label: string;
  placeholder: string;
  maxLength?: number;
  onWrite: (text: string) => void;
}

/** The words under an image, a player or a file. Enter goes on writing below the block. */
export function CaptionField({ data, onFocus, text, label, onWrite, ...field }: CaptionFieldProps) {
  const { editor, operations } = useEditor();
  const handleFieldKey = useFieldKeys();
  const area = useRef<HTMLTextAreaElement>(null);
  // After an undo or another window's edit, the browser would put the caret at the end.
  const { value: shown = text, selectionStart: caret = 0 } = area.current ?? {};
  useLayoutEffect(() => {
    if (shown === text || document.activeElement !== area.current) return;
    const kept = shiftOffset(caret, shown, text, true);
    area.current?.setSelectionRange(kept, kept);
  });
  const goOnBelow = (element: HTMLElement) => {
    const { blockId } = blockElementOf(element)?.dataset ?? {};
    if (blockId) operations.handleAddBlock('paragraph', findBlock(editor.blocks, blockId));
  };
  return (
    <GrowingTextarea
      {...field}
      ref={area}
      className={styles.caption}
      data-caption
      dir="auto"
      aria-label={label}
      value={text}
      onFocus={() => {
        editor.breakHistoryGroup();
        editor.selectionChanged(null, false);
        // An image in a callout is no block of the page; activating the callout would take the caret away.
        if (editor.hasBlock(data.id)) onFocus();
        else editor.store.setActive(null);
      }}
      onChange={(event) => onWrite(event.target.value)}
      onKeyDown={(event) => {
        if (handleFieldKey(event) || event.key !== 'Enter' || event.shiftKey) return;
        event.preventDefault();
        goOnBelow(event.currentTarget);
      }}
    />
  );
}

type CaptionProps = Pick<BlockSlotProps, 'data' | 'onChange' | 'onFocus' | 'readOnly'> & { text: string };

export function Caption({ data, text, onChange, onFocus, readOnly }: CaptionProps) {
  if (readOnly && !text) return null;
  return (
    <CaptionField
      {...{ data, text, onFocus, readOnly }}
      label="Caption"
      placeholder="Add a caption..."
      onWrite={(written) => onChange({ children: [{ text: written }] })}
    />
  );
}
