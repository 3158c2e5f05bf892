import { useEffect } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { AuthUser } from '../../core/backend/types';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { loadRecorder } from '../recordings/loadRecorder';

const AudioRecorderDialog = lazyComponent(async () => ({
  default: (await loadRecorder(import('./AudioRecorderDialog'))).AudioRecorderDialog,
}));

/** When somebody asked for the dialog; null while it is closed. */
const askedAt = createStore<number | null>(() => null);

/** Opens the recording dialog, which starts to record at once. */
export const openAudioRecorder = (): void => askedAt.setState(Date.now());
const close = (): void => askedAt.setState(null);

/** The microphone recorder of the whole frame, so that a recording does not depend on the button that started it. */
export function AudioRecorder({ user }: { user: AuthUser }) {
  useEffect(() => close, []);
  const openedAt = useStore(askedAt);
  if (openedAt === null) return null;
  return (
    <OverlayPart onCancel={close}>
      <AudioRecorderDialog userId={user.id} username={user.email} askedAt={openedAt} onClose={close} />
    </OverlayPart>
  );
}
