/*
 * Lays out the sidebar: brand, quick actions, page sections and chats, with the row menu and
 * dialogs beside it. The frame store says whether it is open, and the sidebar store holds what its
 * rows share, such as the focused row. Focus events from all rows bubble up to one handler that
 * records the row. On a phone the sidebar acts like an overlay: it takes the focus, closes with
 * Escape and gives the focus back.
 */
import { PanelLeftClose, Plus } from 'lucide-react';
import { type FocusEvent, useEffect, useRef } from 'react';
import { cx } from '../../kit/cx';
import { handOverFocus, leaveFocusTo } from '../../kit/hand/focusHandover';
import { keysIn } from '../../kit/hand/keyOwner';
import { useIsPhone } from '../../kit/viewport';
import { setSidebarOpen, toggleSidebar, useFrame } from '../frame/frameStore';
import { usePageTree } from '../pages';
import { ChatSection } from './ChatSection';
import { PageDragArea } from './PageDragArea';
import { PhoneTools } from './PhoneTools';
import { QuickActions } from './QuickActions';
import { RowMenu } from './RowMenu';
import { handleRowKeys } from './rowKeys';
import { Section, SectionAction } from './Section';
import styles from './Sidebar.module.css';
import { SidebarDialogs } from './SidebarDialogs';
import { SidebarPageList } from './SidebarPageList';
import { addPage, followHomeDatabase, followOpenPage, isSameRow, sidebarStore } from './sidebarStore';
import { Teamspaces } from './Teamspaces';

/** Sections that are only there when they have pages. */
function OptionalSection({ id, title, takesPages }: { id: string; title: string; takesPages?: boolean }) {
  // Counts the section's pages, so the section appears with its first page and goes with its last.
  const { total } = usePageTree(id);
  if (total === 0) return null;
  return (
    <Section id={id} title={title} takesPages={takesPages}>
      <SidebarPageList sectionId={id} />
    </Section>
  );
}

/**
 * Shown even without pages, unlike the optional sections, so that adding a page stays within
 * reach.
 */
function PrivateSection() {
  return (
    <Section
      id="private"
      title="Private"
      takesPages
      actions={
        <SectionAction label="Add a page" onClick={addPage}>
          <Plus aria-hidden />
        </SectionAction>
      }
    >
      <SidebarPageList sectionId="private" />
    </Section>
  );
}

/**
 * Handles focus for the whole sidebar, since React's focus events bubble. Focus outside a row, on
 * the collapse button for instance, counts as no row.
 */
function followFocus({ target }: FocusEvent<HTMLElement>): void {
  const { row: sectionId, pageId } = target.closest<HTMLElement>('[data-row]')?.dataset ?? {};
  const focused = sectionId && pageId ? { sectionId, pageId } : null;
  const before = sidebarStore.getState().focused;
  // Writes only on a real change. Going from a row's link to a button of the same row writes
  // nothing, and leaving the rows writes null once, not again for each further element.
  if (focused ? !isSameRow(before, focused.pageId, focused.sectionId) : before) sidebarStore.setState({ focused });
}

/** A page that is deleted from its row leaves the focus to its neighbor. */
const handOverRowFocus = (sidebar: HTMLElement | null) => handOverFocus(sidebar, '[data-hands-over-focus]');

/** The workspace's pages beside the content; on a phone, over it. */
export function Sidebar() {
  const isOpen = useFrame((state) => state.isSidebarOpen);
  const isPhone = useIsPhone();

  // On a phone the sidebar covers the button that opened it, so the focus moves in, and back on closing.
  const close = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // On wide screens the sidebar stands beside the content, so it neither takes the focus nor
    // listens for Escape.
    if (!isPhone || !isOpen) return;
    // Must be read before the next line moves the focus. Read later, it would be the close button,
    // which is hidden when the focus has to go back.
    const opener = document.activeElement;
    close.current?.focus({ preventScroll: true });
    // Menus and dialogs, which lie above the sidebar, keep their Escape.
    const closeByKey = ({ key, defaultPrevented }: KeyboardEvent) => {
      if (key === 'Escape' && !defaultPrevented && keysIn(null) !== null) setSidebarOpen(false);
    };
    document.addEventListener('keydown', closeByKey);
    // Runs when the sidebar closes, when the screen stops being a phone's, and on unmount.
    return () => {
      document.removeEventListener('keydown', closeByKey);
      leaveFocusTo(() => opener);
    };
  }, [isPhone, isOpen]);

  // Both effects run once per mount, and whatever function they return serves as their cleanup.
  useEffect(followOpenPage, []);
  useEffect(followHomeDatabase, []);

  // Closing only hides the `aside`; its sections stay mounted. The menu and the dialogs stand
  // outside it, so hiding the sidebar does not hide them. The phone tools are mounted only while
  // open on a phone.
  return (
    <>
      <aside
        ref={handOverRowFocus}
        className={cx('sidebar', styles.sidebar, isOpen && 'open')}
        aria-label="Sidebar"
        hidden={!isOpen}
        // A click between rows keeps the focus in the sidebar.
        tabIndex={-1}
        onKeyDown={handleRowKeys}
        onFocus={followFocus}
      >
        <div className={styles.brand}>
          <img src="/logo.svg" alt="" width={22} height={22} />
          <span className={styles.name}>TalvoMindra</span>
          <button
            ref={close}
            type="button"
            className={styles.collapse}
            data-sidebar-toggle
            aria-label={isPhone ? 'Close Sidebar' : 'Collapse sidebar'}
            title={isPhone ? 'Close Sidebar' : 'Collapse sidebar'}
            onClick={toggleSidebar}
          >
            <PanelLeftClose aria-hidden />
          </button>
        </div>
        {isPhone && isOpen ? (
          <PhoneTools>
            <QuickActions />
          </PhoneTools>
        ) : (
          <QuickActions />
        )}
        <p className={styles.caption}>Workspace</p>
        <PageDragArea>
          <OptionalSection id="favorites" title="Favorites" takesPages />
          <OptionalSection id="recent" title="Recent" />
          <Teamspaces />
          <PrivateSection />
        </PageDragArea>
        <ChatSection />
      </aside>
      <RowMenu />
      <SidebarDialogs />
    </>
  );
}
