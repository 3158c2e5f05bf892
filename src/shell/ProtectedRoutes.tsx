/*
 * Puts the signed-in application on screen: first the check for a user, then the background work,
 * the frame and one lazily loaded screen per path. While there is no user a spinner takes its
 * place, except at `/login`, which is handled before anything else. Once there is a user, the
 * background tasks start in an effect, and they stop when the user changes or the shell leaves the
 * screen. Meanwhile the pages in `pageStore` are mirrored on `window`, and the path decides which
 * page counts as open.
 */
import { type ComponentType, Suspense, useEffect } from 'react';
import { matchPath, Navigate, Route, Routes, useLocation, useSearchParams } from 'react-router';
import { loadAdminDashboard } from '../admin';
import { loadAIChat } from '../ai';
import { loadImportHistoryPage, loadScreenRecordingPage } from '../capture';
import { AppPart, createPart } from '../core/app/AppPart';
import { useAuth } from '../core/auth/useAuth';
import { keepConnected } from '../core/backend/BackendClient';
import { useNotification } from '../core/notices/NotificationProvider';
// What an earlier start has left in the tab's storage is taken out at once, whichever screen opens first.
import '../data/autosave/accountDrafts';
import { repeatLoadsWhenServerReturns } from '../data/live/serverReturn';
import { LoadingSpinner } from '../kit/LoadingSpinner';
import { reportLoadDelay } from '../kit/lazyComponent';
import { loadProfilePage, loadSettingsPage } from '../settings';
import { AppLayout } from './frame/AppLayout';
import { ImportHost } from './frame/ImportHost';
import { WorkspaceCapture } from './frame/WorkspaceCapture';
import { followSelectedPage } from './pages/breadcrumbs';
import { connectOpenPages, showListedPage } from './pages/pageActions';
import { pageStore } from './pages/pageStore';
import { connectNotices } from './pages/workspaceNotices';
import { startWorkspaceSync } from './pages/workspaceSync';
import { AdminRouteGuard, SignedInLoginRoute } from './routes/guards';
import { TalvoDocsHome } from './routes/TalvoDocsHome';
import { UnsavedPages } from './routes/UnsavedPages';

/**
 * Call it at module level only. Each call makes a new part and a new component type, so a call
 * during a render would make React discard the screen and mount it again every time.
 */
function screen(load: () => Promise<ComponentType>) {
  const part = createPart(load);
  return () => <AppPart part={part} props={{}} waiting={<LoadingSpinner />} />;
}

const DashboardPage = screen(async () => (await import('./dashboard/DashboardPage')).DashboardPage);
const AdminDashboard = screen(loadAdminDashboard);
const AIChat = screen(loadAIChat);
const SettingsPage = screen(loadSettingsPage);
const ProfilePage = screen(loadProfilePage);
const ImportHistoryPage = screen(loadImportHistoryPage);
const ScreenRecordingPage = screen(loadScreenRecordingPage);
const TrashPage = screen(async () => (await import('./trash/TrashPage')).TrashPage);
const ResourcePage = screen(async () => (await import('./routes/ResourcePage')).ResourcePage);
const WorkspaceScreen = screen(async () => (await import('./routes/WorkspaceRoute')).WorkspaceRoute);

/** Links anywhere in the app ask this list whether a page belongs to the workspace. */
function publishPages(): () => void {
  const publish = () => {
    window.__talvoMindraWorkspacePages = pageStore.getState().pages;
  };
  // Sets the list at once, so that links need not wait for the first change of the store.
  publish();
  const unsubscribe = pageStore.subscribe(publish);
  return () => {
    // Unsubscribes before deleting, so that no later change can put the list back.
    unsubscribe();
    delete window.__talvoMindraWorkspacePages;
  };
}

/** Keeps the workspace of the signed-in person loaded and current while the shell is on screen. */
function useWorkspace(userId: string | undefined): void {
  const { showNotification } = useNotification();
  // An effect of its own, so that a new `showNotification` reconnects the notices without
  // restarting the work below. React runs effects in the order they are written, so the notices
  // are connected before the sync starts.
  useEffect(() => connectNotices(showNotification), [showNotification]);
  useEffect(() => {
    if (!userId) return;
    // Each call starts its work and returns the function that ends it. A new entry must return one
    // too, or the cleanup would fail on it and skip those after it.
    const stops = [
      connectOpenPages(),
      startWorkspaceSync(userId),
      keepConnected(),
      repeatLoadsWhenServerReturns(),
      followSelectedPage(),
      publishPages(),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [userId]);
}

/**
 * Reads the id from the path itself, because it is called outside the `Routes` below.
 * `/files/editor/abc` gives `abc`, also when more segments follow, and `/files` gives null. The
 * effect passes null on as well, so leaving the editor is reported too.
 */
function useOpenPageId(): string | null {
  const match = matchPath('/files/editor/:pageId/*', useLocation().pathname);
  const pageId = match?.params.pageId ?? null;
  useEffect(() => showListedPage(pageId), [pageId]);
  return pageId;
}

/** `/talvodocs` is the home database, and with a teamspace that teamspace's own screen. */
function TalvoDocsRoute() {
  const [query] = useSearchParams();
  // A missing `teamspace` and an empty one both lead to the home.
  return query.get('teamspace') ? <WorkspaceScreen /> : <TalvoDocsHome />;
}

/**
 * One element serves both `/admin` and `/admin/:tab`. The dashboard is the guard's child, so it
 * renders only where the guard renders its children.
 */
const admin = (
  <AdminRouteGuard>
    <AdminDashboard />
  </AdminRouteGuard>
);

function Workspace({ userId }: { userId: string }) {
  useWorkspace(userId);
  // Replace the previous screen at once, even while the next one is still loading.
  const [, area] = useLocation().pathname.split('/');
  // The key is the first segment of the path: `/files/editor/a` splits into an empty string,
  // `files`, `editor` and `a`, so the area is `files`. Going from one page to another keeps the
  // boundary, while going to `/settings` mounts a new one with its own spinner.
  return (
    <AppLayout openPageId={useOpenPageId()}>
      <Suspense key={area} fallback={<LoadingSpinner />}>
        <Routes>
          <Route path="/dashboard" element={<DashboardPage />} />
          <Route path="/files" element={<TalvoDocsHome />} />
          <Route path="/talvodocs" element={<TalvoDocsRoute />} />
          <Route path="/imports" element={<ImportHistoryPage />} />
          <Route path="/trash" element={<TrashPage />} />
          <Route path="/files/editor/:pageId" element={<WorkspaceScreen />} />
          <Route path="/settings/*" element={<SettingsPage />} />
          <Route path="/profile" element={<ProfilePage />} />
          <Route path="/ai-chat" element={<AIChat />} />
          <Route path="/admin" element={admin} />
          <Route path="/admin/:tab" element={admin} />
          <Route path="/screen-record" element={<ScreenRecordingPage />} />
          <Route path="/remote-support" element={<Navigate to="/screen-record" replace />} />
          <Route path="/support/:sessionId" element={<Navigate to="/screen-record" replace />} />
          <Route path="/resource/:id" element={<ResourcePage />} />
          <Route path="/login" element={<SignedInLoginRoute />} />
          <Route path="/quick-task" element={<div aria-hidden="true" />} />
          <Route path="/signup" element={<Navigate to="/dashboard" replace />} />
          <Route path="/" element={<Navigate to="/dashboard" replace />} />
          <Route path="*" element={null} />
        </Routes>
      </Suspense>
      <UnsavedPages />
      <WorkspaceCapture />
    </AppLayout>
  );
}

/** Most sessions are renewed by then. */
const RENEWAL_MS = 5000;

/** Stands in place of the workspace while an expired session is renewed, which goes on until the server answers. */
function SessionRenewal() {
  useEffect(() => {
    // Reports the delay once, after five seconds of waiting. If the session is back sooner, the
    // cleanup cancels the timer and nothing is reported.
    const timer = setTimeout(reportLoadDelay, RENEWAL_MS);
    return () => clearTimeout(timer);
  }, []);
  return <LoadingSpinner />;
}

/** The signed-in application. It mounts anew when the user changes. */
export function ProtectedRoutes() {
  const { user } = useAuth();
  const { pathname } = useLocation();
  // Comes before the check for a user, so at `/login` the workspace is not mounted from here,
  // whether or not someone is signed in. The hooks stand above it because React needs them to run
  // in every render.
  if (pathname === '/login') return <SignedInLoginRoute />;
  // `ImportHost` lies outside the routes, so it stays mounted while the path changes within the
  // workspace.
  return user ? (
    <ImportHost>
      <Workspace userId={user.id} />
    </ImportHost>
  ) : (
    <SessionRenewal />
  );
}
