import { MessageSquare } from 'lucide-react';
import { cx } from '../../kit';
import type { CellCommentsRequest } from '../session/cells/cellProps';
import styles from './cells.module.css';

interface CellCommentsProps {
  request: CellCommentsRequest;
  onOpen: (request: CellCommentsRequest) => void;
}

export function CellComments({ request, onOpen }: CellCommentsProps) {
  const { count, label } = request;
  const name = `Open comments for ${label}, ${count} active comment${count === 1 ? '' : 's'}`;
  return (
    <button
      type="button"
      className={cx(styles.comments, count > 0 && 'has-comments')}
      aria-label={name}
      title={name}
      onClick={(event) => {
        event.stopPropagation();
        onOpen(request);
      }}
    >
      <MessageSquare aria-hidden />
      {count > 0 && count}
    </button>
  );
}
