import { lazy, Suspense } from 'react';
import { useStore } from 'zustand';
import { loadWhenOnline } from '../core/app/loadWhenOnline';
import type { AuthUser } from '../core/backend/types';
import { AudioRecorder } from './microphone/AudioRecorder';
import { QuickTaskHost } from './quickTask/QuickTaskHost';
import { unsavedRecordings } from './recordings/unsavedRecordings';

const UnsavedRecordingList = lazy(async () => ({
  default: (await loadWhenOnline(() => import('./recordings/UnsavedRecordingList'))).UnsavedRecordingList,
}));

interface CaptureHostProps {
  user: AuthUser;
  onRefresh: () => void;
}

/** The ways of capturing that work on every screen. Each loads on first use. */
export function CaptureHost({ user, onRefresh }: CaptureHostProps) {
  const saves = useStore(unsavedRecordings).filter((save) => save.userId === user.id);
  return (
    <>
      <QuickTaskHost onRefresh={onRefresh} />
      <AudioRecorder user={user} />
      <Suspense>{saves.length > 0 && <UnsavedRecordingList saves={saves} />}</Suspense>
    </>
  );
}
