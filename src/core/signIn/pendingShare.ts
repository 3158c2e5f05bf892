import { localStore } from '../safeStorage';

/** Moves a share that is still waiting in the window to storage, so that it survives the sign-in. */
export function stashPendingAndroidShare(): void {
  const share = window.__talvoMindraPendingAndroidShare;
  if (!share) return;
  // Kept in the window when storage refuses it: a share is lost only if the app closes first.
  if (localStore.setJson('talvomindra.pendingNativeShare', share)) delete window.__talvoMindraPendingAndroidShare;
}
