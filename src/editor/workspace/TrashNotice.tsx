import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useNotification } from '../../core/notices/NotificationProvider';
import { refreshTrashState } from '../../data/pages/openPages';
import { restoreFromTrash } from '../../data/pages/pageWrites';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import styles from './TrashNotice.module.css';

/** Says that the open page is in the trash, and offers to bring it back. */
export function TrashNotice({ page }: { page: PageRecord }) {
  const { showNotification } = useNotification();
  const [isRestoring, setRestoring] = useState(false);
  const trashedId = page.trashed_with ?? page.id;
  const restore = async () => {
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
        {trashedId === page.id
          ? 'This page is in the trash.'
          : 'This page is in the trash, with the page that holds it.'}
      </span>
      <Button variant="outline" size="sm" disabled={isRestoring} onClick={restore}>
        Restore
      </Button>
    </div>
  );
}
