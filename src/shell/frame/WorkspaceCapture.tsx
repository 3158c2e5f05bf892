/*
 * Mounts the capture features for a signed-in user and gives them access to the page store and the
 * workspace refresh. Without a user nothing is mounted, and the watch part is added on Android
 * alone.
 */
import { Suspense } from 'react';
import { useStore } from 'zustand';
import { CaptureHost, loadWatchCompanion } from '../../capture';
import { useAuth } from '../../core/auth/useAuth';
import type { AuthUser } from '../../core/backend/types';
import { lazyComponent } from '../../kit/lazyComponent';
import { mobilePlatform } from '../../platform/shells';
import { extractTitle } from '../../shared/titles';
import { handleSharedPage } from '../pages/pageActions';
import { pageStore } from '../pages/pageStore';
import { refreshWorkspace } from '../pages/workspaceSync';

const WatchCompanion = lazyComponent(async () => ({ default: await loadWatchCompanion() }));
/**
 * Reads the store at the moment of the call, so the recorder gets current pages without this
 * component rendering on every page change.
 */
const getPages = () => pageStore.getState().pages;

function Watch({ user }: { user: AuthUser }) {
  // Selecting the id and the title separately avoids a render when other fields of the selected
  // page change.
  const pageId = useStore(pageStore, ({ selectedPage }) => selectedPage?.id ?? '');
  const title = useStore(pageStore, ({ selectedPage }) => extractTitle(selectedPage));
  return (
    <Suspense>
      <WatchCompanion user={user} contextPageId={pageId} contextTitle={title} onRefresh={refreshWorkspace} />
    </Suspense>
  );
}

/** Connects the recorder, Quick Task, shares and the watch with the workspace. */
export function WorkspaceCapture() {
  const { user } = useAuth();
  if (!user) return null;
  return (
    <>
      <CaptureHost user={user} getPages={getPages} onNewPage={handleSharedPage} onRefresh={refreshWorkspace} />
      {mobilePlatform() === 'android' && <Watch user={user} />}
    </>
  );
}
