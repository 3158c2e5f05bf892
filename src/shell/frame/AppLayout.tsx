/*
 * Lays out the sidebar, header, page menu and main area around the current screen, and resets what
 * belongs to the previous screen when the path changes. Sidebar, gallery and cover state live in
 * the frame store, while the sign-out failure is held through a hook here. On a phone an open
 * sidebar covers the content, which then becomes inert.
 */
import { PanelLeftOpen } from 'lucide-react';
import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { noteScreen } from '../../core/app/historyNavigation';
import { CoverOptionsProvider } from '../../core/coverOptions';
import { MobileHeader, NavigationHeader } from '../../header';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { handOverFocus, makeFocusable } from '../../kit/hand/focusHandover';
import { leaveTypingElsewhere } from '../../kit/hand/typedAhead';
import { useIsPhone } from '../../kit/viewport';
import { PageMenuBar } from '../chrome';
import { PageContextProvider } from '../pages/PageContext';
import { Sidebar } from '../sidebar';
import styles from './AppLayout.module.css';
import {
  closeCoverOptions,
  closeSidebarOnPhone,
  openTemplateGallery,
  requestCoverOptions,
  setSidebarOpen,
  toggleSidebar,
  useFrame,
} from './frameStore';
import { useScrollPlace } from './useScrollPlace';
import { useSignOutFailure } from './useSignOutFailure';
import { WorkspaceSearch } from './WorkspaceSearch';
import { WorkspaceTemplates } from './WorkspaceTemplates';

/** The frame around every signed-in screen. */
export function AppLayout({ openPageId, children }: { openPageId: string | null; children: ReactNode }) {
  const { pathname } = useLocation();
  const isPhone = useIsPhone();
  const isSidebarOpen = useFrame((state) => state.isSidebarOpen);
  // True only for an open sidebar on a phone; on wider screens the sidebar leaves the content
  // usable.
  const isCovered = isPhone && isSidebarOpen;
  const [hasSignOutFailed, setSignOutFailed] = useSignOutFailure();

  // Remembers the last layout so that the effect acts on a real change and not on the first mount,
  // which would overwrite the sidebar state already in the store. Going from wide to phone closes
  // the sidebar, and going back opens it.
  const seenWidth = useRef(isPhone);
  useEffect(() => {
    if (seenWidth.current === isPhone) return;
    seenWidth.current = isPhone;
    setSidebarOpen(!isPhone);
  }, [isPhone]);

  const main = useRef<HTMLElement>(null);
  useScrollPlace(main);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another screen begins in view
  useLayoutEffect(() => {
    // Runs on mount and after each path change, before the browser paints, so the new screen does
    // not flash with the old sidebar, cover options or sign-out error. Layout effects also precede
    // the focus effect below when both run in one commit.
    noteScreen();
    closeSidebarOnPhone();
    closeCoverOptions();
    setSignOutFailed(false);
    leaveTypingElsewhere(pathname);
  }, [pathname]);

  // An open page places the caret and the focus by its own rules, but for the buttons that ask for it.
  const isPageOpen = openPageId !== null;
  // Returns what handOverFocus gives back, so React uses it as the cleanup. With a page open only
  // marked elements qualify; otherwise the selector matches everything. It depends on whether a
  // page is open, not on which one, so moving between two pages does not start it again.
  useEffect(() => handOverFocus(main.current, isPageOpen ? '[data-hands-over-focus]' : '*'), [isPageOpen]);

  // The skip button and the main column are inert while covered, but the sidebar and its backdrop
  // stay outside that, or the user could not close the menu. The page menu bar appears only with
  // an open page id.
  return (
    <div className={cx('app-container app-layout', styles.layout, isSidebarOpen && 'sidebar-open')}>
      <Button
        variant="outline"
        className={styles.skip}
        inert={isCovered}
        onClick={() => main.current && makeFocusable(main.current).focus()}
      >
        Skip to content
      </Button>
      <Sidebar />
      <WorkspaceTemplates />
      {isCovered && (
        <button
          type="button"
          className={cx('sidebar-backdrop', styles.backdrop)}
          aria-label="Close navigation menu"
          onClick={() => setSidebarOpen(false)}
        />
      )}
      <div className={cx('app-main', styles.column)} inert={isCovered}>
        <PageContextProvider>
          <div className={styles.top}>
            {!isPhone && !isSidebarOpen && (
              <Button
                variant="ghost"
                size="icon"
                className={styles.open}
                aria-label="Open sidebar"
                title="Open sidebar"
                data-sidebar-toggle
                onClick={toggleSidebar}
              >
                <PanelLeftOpen aria-hidden />
              </Button>
            )}
            <div className={styles.header}>
              {isPhone ? (
                <MobileHeader isSidebarOpen={isSidebarOpen} onSidebarOpenChange={setSidebarOpen} />
              ) : (
                <NavigationHeader
                  search={<WorkspaceSearch />}
                  onOpenTemplates={openTemplateGallery}
                  onSignOutFailed={() => setSignOutFailed(true)}
                />
              )}
            </div>
          </div>
          {hasSignOutFailed && (
            <p role="alert" className={cx('error-message', styles.error)}>
              Failed to sign out. Please try again.
            </p>
          )}
          {openPageId && <PageMenuBar pageId={openPageId} />}
          <main ref={main} className={cx('main-content', styles.main)} data-scrolls>
            <CoverOptionsProvider onRequestCoverOptions={requestCoverOptions}>{children}</CoverOptionsProvider>
          </main>
        </PageContextProvider>
      </div>
    </div>
  );
}
