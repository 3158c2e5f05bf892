import type { ReactNode } from 'react';
import { cx } from '../../kit/cx';
import styles from './WorkspaceMessage.module.css';

interface WorkspaceMessageProps {
  title: string;
  text?: string;
  /** "alert" for a failure, "status" while something is on its way. */
  role?: 'alert' | 'status';
  className?: string;
  children?: ReactNode;
}

/** Stands in a page's place and says why there is none. */
export function WorkspaceMessage({ title, text, role, className, children }: WorkspaceMessageProps) {
  return (
    <div className={cx('empty-state-container', styles.place)}>
      <div className={cx('empty-state', className)} role={role}>
        <h1>{title}</h1>
        {text && <p className="page-access-state-copy">{text}</p>}
        {children}
      </div>
    </div>
  );
}
