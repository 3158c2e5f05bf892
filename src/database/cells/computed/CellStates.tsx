/*
 * Draws a computed cell that has no result to show: a spinner with a text while it is awaited, or
 * a warning with a button to try again. Neither keeps state; the caller chooses between them and
 * passes in what a retry runs.
 */
import { RotateCw, TriangleAlert } from 'lucide-react';
import { cx, Spinner } from '../../../kit';
import { ToolButton } from '../../../kit/ToolButton';
import { findDeletion } from '../../engine/computed/computeValues';
import styles from './computed.module.css';

export function PendingCell({ text = 'Computing...' }: { text?: string }) {
  return (
    <span className={cx(styles.cell, styles.muted)}>
      <Spinner size="sm" />
      <span className={styles.text}>{text}</span>
    </span>
  );
}

/**
 * `message` is the full reason, for the tooltip and screen readers; `text` is the short word seen
 * in the cell.
 */
interface FailedCellProps {
  message: string;
  text?: string;
  retryLabel?: string;
  onRetry: () => void;
}

/** The message stands beside the cell. Where there is nothing to see any more, the cell itself says so. */
export function FailedCell({ message, text = 'Error', retryLabel = 'Retry computation', onRetry }: FailedCellProps) {
  return (
    <span className={cx(styles.cell, styles.failed)} title={message}>
      <TriangleAlert size={14} role="img" aria-label={message} />
      <span className={styles.text}>{findDeletion(message) ?? text}</span>
      <ToolButton label={retryLabel} data-hands-over-focus className={styles.action} onClick={onRetry}>
        <RotateCw />
      </ToolButton>
    </span>
  );
}
