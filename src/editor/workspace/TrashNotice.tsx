import { Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ApiError } from '../../core/backend/apiRequest';
import { useNotification } from '../../core/notices/NotificationProvider';
import { getPageViaApi } from '../../data/pages/pageApi';
import { restoreFromTrash } from '../../data/pages/pageWrites';
import { refreshTrashState } from '../../data/pages/trashState';
import { Button } from '../../kit/Button';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import styles from './TrashNotice.module.css';

/** Whether the page was deleted for good while it was open. It is looked at again with each change of the page. */
function useIsDeleted(page: PageRecord): boolean {
  const [isDeleted, setDeleted] = useState(false);
  useEffect(() => {
    let isCurrent = true;
    getPageViaApi(page.id, { includeChildren: false }).then(
      () => isCurrent && setDeleted(false),
      // Without an answer, what was known stands.
      (error: unknown) => isCurrent && error instanceof ApiError && error.status === 404 && setDeleted(true),
    );
    return () => {
      isCurrent = false;
    };
  }, [page]);
  return isDeleted;
}

/** Says that the open page is in the trash, and offers to bring it back. */
export function TrashNotice({ page }: { page: PageRecord }) {
  const isDeleted = useIsDeleted(page);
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
        {isDeleted
          ? 'This page was permanently deleted.'
          : trashedId === page.id
            ? 'This page is in the trash.'
            : 'This page is in the trash, with the page that holds it.'}
      </span>
      {!isDeleted && (
        <Button variant="outline" size="sm" disabled={isRestoring} onClick={restore}>
          Restore
        </Button>
      )}
    </div>
  );
}
