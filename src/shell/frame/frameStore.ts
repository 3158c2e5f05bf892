import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { isMobileViewport } from '../../kit/viewport';

interface FrameState {
  isSidebarOpen: boolean;
}

export const frameStore = createStore<FrameState>(() => ({ isSidebarOpen: !isMobileViewport() }));

export const setSidebarOpen = (isSidebarOpen: boolean): void => frameStore.setState({ isSidebarOpen });

/** On a phone the sidebar covers the content, so it closes after navigating. */
export function closeSidebarOnPhone(): void {
  if (isMobileViewport()) setSidebarOpen(false);
}

export const useFrame = <Value>(select: (state: FrameState) => Value): Value => useStore(frameStore, select);
