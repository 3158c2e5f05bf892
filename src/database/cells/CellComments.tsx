/*
 * Shows the comment button of a cell and passes its request back unchanged when pressed. With a
 * count of 0 only the icon is drawn, without a number or the 'has-comments' class.
 */
import { MessageSquare } from 'lucide-react';
import { cx } from '../../kit';
import type { CellCommentsRequest } from '../session/cells/cellProps';
import styles from './cells.module.css';
import { commentsButtonName } from './cellText';

interface CellCommentsProps {
  request: CellCommentsRequest;
  onOpen: (request: CellCommentsRequest) => void;
}

export function CellComments({ request, onOpen }: CellCommentsProps) {
  const { count } = request;
  const name = commentsButtonName(request);
  return (
    <button
      type="button"
      className={cx(styles.comments, count > 0 && 'has-comments')}
      aria-label={name}
      title={name}
      onClick={(event) => {
        // Otherwise the press would also reach click handlers of the elements around it.
        event.stopPropagation();
        onOpen(request);
      }}
    >
      <MessageSquare aria-hidden />
      {count > 0 && count}
    </button>
  );
}
