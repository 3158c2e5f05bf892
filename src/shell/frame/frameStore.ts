import { useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';

/** Up to this width the sidebar lies over the content. */
const PHONE = '(max-width: 768px)';

const isPhoneWidth = (): boolean => window.matchMedia(PHONE).matches;

interface FrameState {
  isSidebarOpen: boolean;
}

/** What of the frame is open. */
export const frameStore = createStore<FrameState>(() => ({
  isSidebarOpen: typeof window !== 'undefined' && !isPhoneWidth(),
}));

export const setSidebarOpen = (isSidebarOpen: boolean): void => frameStore.setState({ isSidebarOpen });

/** On a phone the sidebar covers the content, so it goes once it has led somewhere. */
export function closeSidebarOnPhone(): void {
  if (isPhoneWidth()) setSidebarOpen(false);
}

export const useFrame = <Value>(select: (state: FrameState) => Value): Value => useStore(frameStore, select);

function followWidth(onChange: () => void): () => void {
  const query = window.matchMedia(PHONE);
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

export const useIsPhone = (): boolean => useSyncExternalStore(followWidth, isPhoneWidth);
