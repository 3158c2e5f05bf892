import { useState } from 'react';
import { ConfirmTrashDialog } from '../../kit/ConfirmTrashDialog';
import { movePageToTrash, usePage } from '../pages';
import { LazyMovePageDialog } from './LazyMovePageDialog';
import { openDialog, useSidebar } from './sidebarStore';
import { NewTeamspaceDialog } from './Teamspaces';

function MoveDialog() {
  const pageId = useSidebar(({ dialog }) => (dialog?.kind === 'move' ? dialog.pageId : null));
  return <LazyMovePageDialog pageId={pageId} onClose={() => openDialog(null)} />;
}

function TrashDialog() {
  const pageId = useSidebar(({ dialog }) => (dialog?.kind === 'trash' ? dialog.pageId : null));
  const page = usePage(pageId);
  const [isLoading, setLoading] = useState(false);
  const confirm = async () => {
    if (!pageId) return;
    setLoading(true);
    await movePageToTrash(pageId);
    setLoading(false);
    openDialog(null);
  };
  return (
    <ConfirmTrashDialog
      isOpen={pageId !== null}
      onClose={() => openDialog(null)}
      onConfirm={confirm}
      itemName={page?.title || 'Untitled'}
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
