import { EmojiPicker, type EmojiPickerListComponents, useSkinTone } from 'frimousse';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button, buttonVariants } from './Button';
import { cx } from './cx';
import styles from './EmojiPicker.module.css';
import { findBestMatch, loadEmojiData } from './emojiData';
import field from './field.module.css';
import { isTouchFirst } from './hand/keys';
import { StatePanel } from './States';
import { loadSkinTone, rememberSkinTone } from './skinTone';

export interface EmojiPickerProps {
  /** Gets the emoji itself, such as "🌲". */
  onSelect: (emoji: string) => void;
  /** Shows a "Remove" button when given. */
  onRemove?: () => void;
  /** False leaves the focus where it is instead of in the search field. */
  autoFocus?: boolean;
  className?: string;
}

/** The picker counts rows and columns from 0, screen readers from 1. */
const fromOne = (index: number | undefined) => (index === undefined ? undefined : index + 1);

const LIST_PARTS: EmojiPickerListComponents = {
  CategoryHeader: ({ category, ...props }) => (
    <div className={styles.category} {...props}>
      {category.label}
    </div>
  ),
  // The picker finds a row by this index to scroll to it, so it stays as it is; only the invalid 0 is left out.
  Row: ({ children, ...props }) => (
    <div className={styles.row} {...props} {...(props['aria-rowindex'] === 0 && { 'aria-rowindex': undefined })}>
      {children}
    </div>
  ),
  Emoji: ({ emoji, ...props }) => (
    <button
      type="button"
      className={styles.emoji}
      title={emoji.label}
      {...props}
      {...{ 'aria-colindex': fromOne(props['aria-colindex']) }}
    >
      {emoji.emoji}
    </button>
  ),
};

/** The package listens for its keys on the document, which the keys of a popover or a menu never reach. */
function forwardKey(event: KeyboardEvent): void {
  const { key } = event;
  if (key !== 'Enter' && !key.startsWith('Arrow')) return;
  event.preventDefault();
  event.stopPropagation();
  document.dispatchEvent(new globalThis.KeyboardEvent('keydown', { key }));
}

/** The picker tells nobody but the parts inside it which skin tone was chosen. */
function SkinToneKeeper() {
  const [tone] = useSkinTone();
  useEffect(() => rememberSkinTone(tone), [tone]);
  return null;
}

export default function EmojiPickerPanel({ onSelect, onRemove, autoFocus = true, className }: EmojiPickerProps) {
  const search = useRef<HTMLInputElement>(null);
  const [bestMatch, setBestMatch] = useState<string>();
  const [skinTone] = useState(loadSkinTone);
  const hasMoved = useRef(false);
  const showBestMatch = (text: string) => {
    hasMoved.current = false;
    // The package itself reports data that cannot be loaded.
    findBestMatch(text).then(
      (found) => setBestMatch(found?.emoji),
      () => {},
    );
  };
  /** The results follow the text a moment later, and Enter means those of the text that it ends. */
  const chooseBestMatch = async (text: string) => {
    const found = await findBestMatch(text).catch(() => undefined);
    const tone = loadSkinTone();
    if (found && search.current) onSelect((tone !== 'none' && found.skins?.[tone]) || found.emoji);
  };
  const onSearchKey = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.key.startsWith('Arrow')) hasMoved.current = true;
    if (event.key !== 'Enter' || hasMoved.current) {
      forwardKey(event);
      return;
    }
    event.preventDefault();
    event.stopPropagation();
    void chooseBestMatch(event.currentTarget.value);
  };
  // The attribute would focus the field before the package knows it, and its keys would stay off.
  useEffect(() => {
    if (autoFocus && !isTouchFirst()) search.current?.focus({ preventScroll: true });
  }, [autoFocus]);
  return (
    <EmojiPicker.Root
      columns={9}
      skinTone={skinTone}
      className={cx(styles.picker, className)}
      resolveEmojiData={() => loadEmojiData(bestMatch)}
      // The package asks for its data again only when this changes.
      emojibaseUrl={bestMatch ?? ''}
      onEmojiSelect={({ emoji }) => onSelect(emoji)}
    >
      <SkinToneKeeper />
      <div className={styles.top}>
        <EmojiPicker.Search
          ref={search}
          onChange={({ target }) => showBestMatch(target.value)}
          onKeyDown={onSearchKey}
          aria-label="Search emoji"
          placeholder="Search emoji..."
          className={cx(field.field, styles.search)}
        />
        <EmojiPicker.SkinToneSelector className={cx(buttonVariants({ variant: 'ghost' }), styles.remove)} />
        {onRemove && (
          <Button variant="ghost" className={styles.remove} onClick={onRemove}>
            Remove
          </Button>
        )}
      </div>
      <EmojiPicker.Viewport className={styles.viewport} onKeyDown={forwardKey}>
        <EmojiPicker.Loading className={styles.state}>
          <StatePanel state="loading" text="Loading emoji" />
        </EmojiPicker.Loading>
        <EmojiPicker.Empty>
          <span className={styles.state}>No emoji found</span>
        </EmojiPicker.Empty>
        <EmojiPicker.List className={styles.list} components={LIST_PARTS} />
      </EmojiPicker.Viewport>
    </EmojiPicker.Root>
  );
}
