import { lazy, Suspense } from 'react';
import styles from './EmojiPicker.module.css';
import type { EmojiPickerProps } from './EmojiPickerPanel';

const Panel = lazy(() => import('./EmojiPickerPanel'));

/** Searchable emoji, for use inside a popover. Its code and data load when it is first shown. */
export function EmojiPicker(props: EmojiPickerProps) {
  return (
    <Suspense fallback={<div className={styles.picker} role="status" aria-label="Loading emoji" />}>
      <Panel {...props} />
    </Suspense>
  );
}
