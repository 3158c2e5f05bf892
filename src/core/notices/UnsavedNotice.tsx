import { TriangleAlert } from 'lucide-react';
import type { HTMLAttributes } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../kit/cx';
import { emailOf } from '../accountCaches';
import { waitingChanges, waitingWriters } from '../accountSaves';
import { standAsNotice } from './shownNotices';
import styles from './UnsavedNotice.module.css';

interface UnsavedNoticeProps extends HTMLAttributes<HTMLDivElement> {
  /** What is unsaved has no place any more, and something must be done about it. */
  isGone?: boolean;
}

/** A banner for as long as this window holds what the server does not have. */
export const UnsavedNotice = ({ isGone, children, ...rest }: UnsavedNoticeProps) => (
  <div className={cx(styles.notice, isGone && styles.gone)} role="alert" ref={standAsNotice} {...rest}>
    <TriangleAlert aria-hidden />
    {children}
  </div>
);

/** Says what waits in this window for its account, or for a connection. */
export function WaitingChanges() {
  const [writer] = useStore(waitingWriters);
  const isWaiting = useStore(waitingChanges) > 0;
  if (!writer && !isWaiting) return null;
  return (
    <UnsavedNotice>
      <span>
        {writer
          ? `The last changes of ${emailOf(writer)} may not be saved yet. Keep this window open until that account is back.`
          : 'Waiting for a connection to the server. Keep this window open: your last change is saved as soon as there is one.'}
      </span>
    </UnsavedNotice>
  );
}
