import { TriangleAlert } from 'lucide-react';
import type { HTMLAttributes } from 'react';
import { useStore } from 'zustand';
import { cx } from '../../kit/cx';
import { emailOf } from '../accountCaches';
import { waitingWriters } from '../accountSaves';
import styles from './UnsavedNotice.module.css';

interface UnsavedNoticeProps extends HTMLAttributes<HTMLDivElement> {
  /** What is unsaved has no place any more, and something must be done about it. */
  isGone?: boolean;
}

/** A banner for as long as this window holds what the server does not have. */
export const UnsavedNotice = ({ isGone, children, ...rest }: UnsavedNoticeProps) => (
  <div className={cx(styles.notice, isGone && styles.gone)} role="alert" {...rest}>
    <TriangleAlert aria-hidden />
    {children}
  </div>
);

/** Says whose changes wait in this window for their account. */
export function WaitingChanges() {
  const [writer] = useStore(waitingWriters);
  return writer ? (
    <UnsavedNotice>
      <span>
        The last changes of {emailOf(writer)} may not be saved yet. Keep this window open until that account is back.
      </span>
    </UnsavedNotice>
  ) : null;
}
