import { useState } from 'react';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { movePageToTrash, notify, usePage } from '../pages';
import { LazyMovePageDialog } from './LazyMovePageDialog';
import { openDialog, useSidebar } from './sidebarStore';
import { NewTeamspaceDialog } from './Teamspaces';

function MoveDialog() {
  const pageId = useSidebar(({ dialog }) => (dialog?.kind === 'move' ? dialog.pageId : null));
  return <LazyMovePageDialog pageId={pageId} onClose={() => openDialog(null)} />;
}

function TrashDialog() {
  const pageId = useSidebar(({ dialog }) => (dialog?.kind === 'trash' ? dialog.pageId : null));
  const title = usePage(pageId)?.title || 'Untitled';
  const [isLoading, setLoading] = useState(false);
  const confirmSidebarPageDelete = async () => {
    if (!pageId) return;
    setLoading(true);
    if (await movePageToTrash(pageId)) notify(`Moved "${title}" to trash.`, 'success');
    setLoading(false);
    openDialog(null);
  };
  return (
    <ConfirmTrashDialog
      isOpen={pageId !== null}
      onClose={() => openDialog(null)}
      onConfirm={confirmSidebarPageDelete}
      itemName={title}
      itemType="page"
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
