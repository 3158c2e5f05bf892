import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { restoreFromTrash } from '../../data/pages/pageWrites';
import { refreshTrashState, type TrashPlace } from '../../data/pages/trashState';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import styles from './TrashNotice.module.css';

interface TrashNoticeProps {
  pageId: string;
  /** What is shown there. */
  what: 'page' | 'database';
  place: TrashPlace;
}

/** Says that what is shown is in the trash, and offers to bring it back. */
export function TrashNotice({ pageId, what, place }: TrashNoticeProps) {
  const { showNotification } = useNotification();
  const [isRestoring, setRestoring] = useState(false);
  const restore = async (trashedId: string) => {
    setRestoring(true);
    try {
      await restoreFromTrash(trashedId);
      await refreshTrashState();
    } catch (error) {
      showNotification({ type: 'error', message: errorText(error, 'Failed to restore page') });
    }
    setRestoring(false);
  };
  return (
    <div className={styles.notice} role="status">
      <Trash2 aria-hidden />
      <span>
        {place === 'deleted'
          ? `This ${what} was permanently deleted.`
          : place.trashedWith === pageId
            ? `This ${what} is in the trash.`
            : `This ${what} is in the trash, with the page that holds it.`}
      </span>
      {place !== 'deleted' && (
        <Button variant="outline" size="sm" disabled={isRestoring} onClick={() => restore(place.trashedWith)}>
          Restore
        </Button>
      )}
    </div>
  );
}
