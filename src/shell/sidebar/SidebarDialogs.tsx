/*
 * Connects the sidebar store's `dialog` to the dialogs for moving and trashing a page. Each picks
 * out its own kind and treats any other as closed, so these two are never open together, and
 * closing either one sets the field to null.
 */
import { useState } from 'react';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { trashWithNotice } from '../trash/trashPage';
import { useReaderNames } from '../trash/useReaderNames';
import { LazyMovePageDialog } from './LazyMovePageDialog';
import { openDialog, useSidebar } from './sidebarStore';
import { NewTeamspaceDialog } from './Teamspaces';

function MoveDialog() {
  const pageId = useSidebar(({ dialog }) => (dialog?.kind === 'move' ? dialog.pageId : null));
  return <LazyMovePageDialog pageId={pageId} onClose={() => openDialog(null)} />;
}

function TrashDialog() {
  // The whole entry is kept, not just an id, because it carries the page record and perhaps its
  // readers.
  const question = useSidebar(({ dialog }) => (dialog?.kind === 'trash' ? dialog : null));
  const [isLoading, setLoading] = useState(false);
  const readers = useReaderNames(question ? [question.page.id] : [], question?.readers);
  // The dialog stays open and marked as loading until the trashing is done, and closes only then.
  const confirmSidebarPageDelete = async () => {
    if (!question) return;
    setLoading(true);
    await trashWithNotice(question.page);
    setLoading(false);
    openDialog(null);
  };
  return (
    <ConfirmTrashDialog
      isOpen={question !== null}
      onClose={() => openDialog(null)}
      onConfirm={confirmSidebarPageDelete}
      itemName={question?.page.title || 'Untitled'}
      itemType="page"
      note={readers && `Until then, it will be missing in ${readers}.`}
      isLoading={isLoading}
    />
  );
}

/** The dialogs that the sidebar's menus and buttons open. */
export function SidebarDialogs() {
  return (
    <>
      <MoveDialog />
      <TrashDialog />
      <NewTeamspaceDialog />
    </>
  );
}
