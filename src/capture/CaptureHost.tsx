/*
 * Mounts the capture tools that have to be at hand on whatever screen is open: quick tasks, the
 * audio recorder, unsaved recordings and incoming shares. The last two are driven by stores and
 * appear only while there is something to show, so their lazily loaded code is not needed before
 * that. Their surroundings stay mounted and only the content comes and goes.
 */
import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import type { AuthUser } from '../core/backend/types';
import { useNotification } from '../core/notices/NotificationProvider';
import { lazyComponent } from '../kit/lazyComponent';
import { OverlayPart } from '../kit/OverlayPart';
import type { PageRecord } from '../shared/records';
import { AudioRecorder } from './microphone/AudioRecorder';
import { QuickTaskHost } from './quickTask/QuickTaskHost';
import { loadUnsavedRecordingList } from './recordings/loadRecorder';
import { tellWhenSignedOut, unsavedRecordings } from './recordings/unsavedRecordings';
import { ShareInbox } from './shares/ShareInbox';

const UnsavedRecordingList = lazyComponent(async () => ({
  default: await loadUnsavedRecordingList(),
}));

const ShareSaveDialog = lazyComponent(async () => ({
  default: (await import('./shares/ShareSaveDialog')).ShareSaveDialog,
}));

interface CaptureHostProps {
  user: AuthUser;
  getPages: () => readonly PageRecord[];
  onNewPage: (page: PageRecord) => void;
  onRefresh: () => void;
}

/** The ways of capturing that work on every screen. Each loads on first use. */
export function CaptureHost({ user, getPages, onNewPage, onRefresh }: CaptureHostProps) {
  const saves = useStore(unsavedRecordings);
  const { showNotification } = useNotification();
  useEffect(() => tellWhenSignedOut(showNotification), [showNotification]);
  // Created in the state initializer, so one inbox lasts as long as this component; a new one per
  // render would restart the listening each time.
  const [inbox] = useState(() => new ShareInbox());
  useEffect(() => inbox.listen(), [inbox]);
  // A saved item alone also counts, so the dialog stays up after the payload is gone. Reduced to a
  // boolean, the value spares this component a render when only the details of a share change.
  const hasShare = useStore(inbox.store, ({ sharePayload, savedItem }) => Boolean(sharePayload ?? savedItem));
  return (
    <>
      <QuickTaskHost onRefresh={onRefresh} />
      <AudioRecorder user={user} />
      <OverlayPart>{saves.length > 0 && <UnsavedRecordingList userId={user.id} saves={saves} />}</OverlayPart>
      <OverlayPart>
        {hasShare && <ShareSaveDialog inbox={inbox} user={user} getPages={getPages} onNewPage={onNewPage} />}
      </OverlayPart>
    </>
  );
}
