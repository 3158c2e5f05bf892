/*
 * Renders the dialog for the share that the inbox holds. It subscribes to the inbox's store: while
 * sharePayload is set it shows the form, and once that is null it shows the confirmation for
 * savedItem. The button actions are rebuilt on each render from the inbox, the user and the auth
 * and notice hooks. They write their results back into the same store, and that is what moves the
 * dialog from form to confirmation or on to the next waiting share.
 */
import { CircleCheck } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import { useStore } from 'zustand';
import { useAuth } from '../../core/auth/useAuth';
import type { AuthUser } from '../../core/backend/types';
import { navigateInApp } from '../../core/links/openLink';
import { useNotification } from '../../core/notices/NotificationProvider';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { buildPagePath } from '../../shared/pagePaths';
import type { PageRecord } from '../../shared/records';
import capture from '../capture.module.css';
import { ShareForm } from './ShareForm';
import type { ShareInbox } from './ShareInbox';
import { createShareActions } from './shareActions';
import { getShareTitle } from './shareSummary';

const DONE_AFTER_MS = 10_000;

function Saved({ title, onDone, onOpen }: { title: string; onDone: () => void; onOpen: () => void }) {
  // The effect below runs once per mount, yet the timer must call the latest onDone. The parent
  // passes a newly built function on each render, so listing it as a dependency would restart the
  // countdown every time.
  const finish = useEffectEvent(onDone);
  useEffect(() => {
    const timer = setTimeout(finish, DONE_AFTER_MS);
    // Leaving the confirmation early, by a button or because the next share appears, cancels the
    // pending finish.
    return () => clearTimeout(timer);
  }, []);
  return (
    <>
      <p role="status" className={cx(capture.card, capture.row)}>
        <CircleCheck aria-hidden size={18} /> <strong>Saved</strong> {title}
      </p>
      <DialogFooter>
        <Button variant="outline" onClick={onDone}>
          Done
        </Button>
        <Button onClick={onOpen}>Open</Button>
      </DialogFooter>
    </>
  );
}

interface ShareSaveDialogProps {
  inbox: ShareInbox;
  user: AuthUser;
  /** The workspace's pages, offered until the full list has loaded. */
  getPages: () => readonly PageRecord[];
  onNewPage: (page: PageRecord) => void;
}

export function ShareSaveDialog({ inbox, user, getPages, onNewPage }: ShareSaveDialogProps) {
  // Swapping in the prepared copy during a save leaves opening unchanged, so the form keeps its
  // key and its state.
  const { opening, sharePayload, savedItem, isSaving, error } = useStore(inbox.store);
  const actions = createShareActions({
    inbox,
    userId: user.id,
    auth: useAuth(),
    notify: useNotification().showNotification,
    onNewPage,
  });
  // savedItem is this render's value, so its id is still available after closing has cleared it in
  // the store.
  const openSavedShareItem = () => {
    inbox.closeShareDialog();
    navigateInApp(buildPagePath(savedItem?.id));
  };
  return (
    <Dialog open onOpenChange={inbox.closeShareDialog}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{sharePayload ? 'Save to TalvoMindra' : 'Saved to TalvoMindra'}</DialogTitle>
          <DialogDescription>{sharePayload ? getShareTitle(sharePayload) : savedItem?.title}</DialogDescription>
        </DialogHeader>
        {sharePayload ? (
          <ShareForm
            key={opening}
            share={sharePayload}
            user={user}
            pages={getPages()}
            isSaving={isSaving}
            error={error}
            actions={actions}
            onClose={inbox.closeShareDialog}
          />
        ) : (
          <Saved title={savedItem?.title ?? ''} onDone={actions.finishShare} onOpen={openSavedShareItem} />
        )}
      </DialogContent>
    </Dialog>
  );
}
