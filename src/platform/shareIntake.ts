import type { StopListening } from './types';

export interface SharedFile {
  name?: string;
  mimeType?: string;
  /** The address of the content in the app that shared it. */
  uri?: string;
  /** The file's path in the shell's cache. */
  cachePath?: string;
  dataBase64?: string;
}

/** What the user shared into the app from another app of the phone. */
export interface SharePayload {
  title?: string;
  text?: string;
  url?: string;
  mimeType?: string;
  streamUris?: string[];
  sharedFiles?: SharedFile[];
  failedImageCount?: number;
  failedFileCount?: number;
}

declare global {
  interface Window {
    /** Where the shell leaves a share that arrived while nobody listened. */
    __talvoMindraPendingAndroidShare?: SharePayload;
  }
  interface WindowEventMap {
    talvoMindraAndroidShare: CustomEvent<SharePayload>;
  }
}

/** The share that waits on the window, removed from it. */
export function takePendingShare(): SharePayload | null {
  const share = window.__talvoMindraPendingAndroidShare ?? null;
  delete window.__talvoMindraPendingAndroidShare;
  return share;
}

export function onShare(listener: (share: SharePayload) => void): StopListening {
  const receive = (event: CustomEvent<SharePayload>) => listener(event.detail);
  window.addEventListener('talvoMindraAndroidShare', receive);
  return () => window.removeEventListener('talvoMindraAndroidShare', receive);
}
