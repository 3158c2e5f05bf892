import { Suspense } from 'react';
import styles from './EmojiPicker.module.css';
import type { EmojiPickerProps } from './EmojiPickerPanel';
import { lazyComponent } from './lazyComponent';

const Panel = lazyComponent(() => import('./EmojiPickerPanel'));

/** Searchable emoji, for use inside a popover. Its code and data load when it is first shown. */
export function EmojiPicker(props: EmojiPickerProps) {
  return (
    <Suspense fallback={<div className={styles.picker} role="status" aria-label="Loading emoji" />}>
      <Panel {...props} />
    </Suspense>
  );
}
