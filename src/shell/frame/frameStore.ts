import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { leaveFocusTo } from '../../kit/hand/focusHandover';
import { isMobileViewport } from '../../kit/viewport';

interface FrameState {
  isSidebarOpen: boolean;
  isTemplateGalleryOpen: boolean;
  showCoverOptionsForNoCover: boolean;
}

export const frameStore = createStore<FrameState>(() => ({
  isTemplateGalleryOpen: false,
  showCoverOptionsForNoCover: false,
  isSidebarOpen: !isMobileViewport(),
}));

export const setSidebarOpen = (isSidebarOpen: boolean): void => frameStore.setState({ isSidebarOpen });

/** Each of the sidebar's two buttons is gone once it is pressed, so the other gets the focus. */
export function toggleSidebar(): void {
  leaveFocusTo(() => document.querySelector('[data-sidebar-toggle]:not([hidden] *)'));
  setSidebarOpen(!frameStore.getState().isSidebarOpen);
}

export const openTemplateGallery = (): void => frameStore.setState({ isTemplateGalleryOpen: true });

export const requestCoverOptions = (): void => frameStore.setState({ showCoverOptionsForNoCover: true });
export const closeCoverOptions = (): void => frameStore.setState({ showCoverOptionsForNoCover: false });

/** On a phone the sidebar covers the content, so it closes after navigating. */
export function closeSidebarOnPhone(): void {
  if (isMobileViewport()) setSidebarOpen(false);
}

export const useFrame = <Value>(select: (state: FrameState) => Value): Value => useStore(frameStore, select);
