import { type BlockSlotProps, useEditor } from '../page/EditorContext';
import styles from './media.module.css';

type CaptionProps = Pick<BlockSlotProps, 'data' | 'onChange' | 'onFocus' | 'readOnly'> & { text: string };

/** The line under an image or a player. Enter goes on writing below the block. */
export function Caption({ data, text, onChange, onFocus, readOnly }: CaptionProps) {
  const { editor, operations } = useEditor();
  if (readOnly && !text) return null;
  // An image in a callout is no block of the page; activating the callout would take the caret away.
  const isPageBlock = () => editor.store.hasBlock(data.id);
  return (
    <textarea
      className={styles.caption}
      rows={1}
      dir="auto"
      aria-label="Caption"
      placeholder="Add a caption..."
      readOnly={readOnly}
      value={text}
      onFocus={() => (isPageBlock() ? onFocus() : editor.store.setActive(null))}
      onChange={(event) => onChange({ children: [{ text: event.target.value }] })}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        if (isPageBlock()) operations.addBlock('paragraph', data);
      }}
    />
  );
}
