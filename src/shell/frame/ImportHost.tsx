/*
 * Provides the import dialog's opener and a completion counter to the screens inside it, and loads
 * the dialog's code only when it is first needed.
 */
import { type ReactNode, useCallback, useState } from 'react';
import { ImportDialogProvider, loadImportDialog } from '../../capture';
import { useAuth } from '../../core/auth/useAuth';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { refreshWorkspace } from '../pages/workspaceSync';

const ImportDialog = lazyComponent(async () => ({ default: await loadImportDialog() }));

/** Lets every screen open the import dialog. Once opened it stays mounted, so that an upload goes on behind it. */
export function ImportHost({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  // "closed" hides the dialog but keeps it mounted, while "unused" removes it. Cancelling through
  // OverlayPart goes back to "unused"; closing the dialog itself does not.
  const [dialog, setDialog] = useState<'unused' | 'open' | 'closed'>('unused');
  const [importCompletionVersion, setCompletionVersion] = useState(0);
  const openImportDialog = useCallback(() => setDialog('open'), []);
  // Each finished import raises the counter, 0 to 1 to 2, so consumers can notice it even when
  // nothing else changed.
  const onImportComplete = () => {
    setCompletionVersion((version) => version + 1);
    void refreshWorkspace();
  };
  return (
    <ImportDialogProvider openImportDialog={openImportDialog} importCompletionVersion={importCompletionVersion}>
      {children}
      {dialog !== 'unused' && (
        <OverlayPart onCancel={() => setDialog('unused')}>
          <ImportDialog
            isOpen={dialog === 'open'}
            onClose={() => setDialog('closed')}
            user={user}
            onImportComplete={onImportComplete}
          />
        </OverlayPart>
      )}
    </ImportDialogProvider>
  );
}
