/*
 * Shows a database's views as a strip of tabs with a list for the overflow, or as one dropdown,
 * and opens the menus and dialogs that change them. The views, the current one and the one being
 * renamed come from the session's store; which menu or dialog is open is local state. Selecting,
 * renaming and deleting go out through the session, and the strip is drawn again when the store
 * changes. Since such changes can remove the focused element, focus is arranged before they
 * happen.
 */
import { ChevronDown, Plus } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useStore } from 'zustand';
import type { ViewRecord } from '../../../data/databases/DatabaseViewService';
import { cx, focusNeighbor, Popover, PopoverItem, PopoverSeparator, usePopover } from '../../../kit';
import { ConfirmTrashDialog } from '../../../kit/ConfirmTrashDialog';
import { handOverFocus, leaveFocusTo } from '../../../kit/hand/focusHandover';
import { InlineRename } from '../../../kit/InlineRename';
import { useDatabaseSession } from '../../session/session';
import { AddViewMenu } from './AddViewMenu';
import { useTabDisplayMode } from './useTabDisplayMode';
import { useViewReorder } from './useViewReorder';
import { ViewActionMenu } from './ViewActionMenu';
import { ViewIcon } from './ViewIcon';
import styles from './viewTabs.module.css';

export const VIEW_TAB_LIMIT = 5;

const LIST_PLACEMENT = { margin: 8, gap: 4, maxHeight: 360 };
const MODES = [
  { mode: 'tabs', label: 'Show as tabs', mark: '▤' },
  { mode: 'dropdown', label: 'Show as dropdown', mark: '▾' },
] as const;

/**
 * Takes the place of a tab while its view is renamed. The key handler runs in the capture phase,
 * so the focus is arranged before the field acts on Enter or Escape and disappears. Leaving the
 * field by pointer skips that step, so the focus can stay where the user clicked. An empty name is
 * sent on as well, as an empty string.
 */
function RenameField({ view, onFinishKey }: { view: ViewRecord; onFinishKey: () => void }) {
  const { views, viewList } = useDatabaseSession();
  return (
    <span className={cx(styles.tab, styles.renaming)} data-view-id={view.id}>
      <ViewIcon view={view} />
      <InlineRename
        aria-label={`Rename ${view.name} view`}
        name={view.name}
        onKeyDownCapture={({ key }) => (key === 'Enter' || key === 'Escape') && onFinishKey()}
        onRename={(name) => void viewList.handleRenameView(view.id, name)}
        onEmpty={() => void viewList.handleRenameView(view.id, '')}
        onFinish={() => views.setState({ renamingViewId: null })}
      />
    </span>
  );
}

/**
 * Moves the focus without selecting a view; pressing the focused tab does that. The tabs are read
 * from the page in their drawn order, so a rename field among them is passed over. Right from the
 * last tab wraps to the first.
 */
function moveBetweenTabs(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget } = event;
  if (!['ArrowLeft', 'ArrowRight', 'Home', 'End'].includes(key)) return;
  event.preventDefault();
  const tabs = [...currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  if (key.startsWith('Arrow')) focusNeighbor(tabs, key === 'ArrowRight' ? 1 : -1, { wrap: true });
  else tabs.at(key === 'Home' ? 0 : -1)?.focus();
}

/** The width over which the strip fades out where more tabs are. */
const FADE_WIDTH = 24;

/** Only the strip scrolls: a database far down a page must not pull the page to itself. */
function revealTab(strip: HTMLElement, viewId: string | null | undefined): void {
  // A view that sits in the closed list has no tab here, and the strip then stays where it is.
  const tab = [...strip.children].find((child) => child.getAttribute('data-view-id') === viewId);
  if (!(tab instanceof HTMLElement)) return;
  const { scrollLeft, clientWidth } = strip;
  const start = tab.offsetLeft - FADE_WIDTH;
  const end = tab.offsetLeft + tab.offsetWidth + FADE_WIDTH;
  // Scrolls no further than needed. With a strip 300 wide at 0 and a tab from 280 to 380, `start`
  // is 256 and `end` 404, so it scrolls to 104. From 400 it would go back to 256. `Math.min` comes
  // last, so a tab wider than the strip shows its beginning. For the first tab `start` is -24,
  // which the browser takes as 0.
  strip.scrollLeft = Math.min(start, Math.max(scrollLeft, end - clientWidth));
}

/**
 * Sets the attributes that tell whether tabs are hidden on either side. Scroll positions can be
 * fractions, so up to one pixel counts as the end: 500 of content in a width of 300, scrolled to
 * 199.5, leaves 0.5 and nothing marked on the right.
 */
function markHiddenTabs(strip: HTMLElement): void {
  const { scrollLeft, scrollWidth, clientWidth } = strip;
  strip.toggleAttribute('data-more-left', scrollLeft > 1);
  strip.toggleAttribute('data-more-right', scrollWidth - clientWidth - scrollLeft > 1);
}

/** The views of a database as tabs or as a dropdown, with the menus that add and change them. */
export function ViewTabs() {
  const { databaseId, views, viewList, actions } = useDatabaseSession();
  const all = useStore(views, (state) => state.views);
  const currentViewId = useStore(views, (state) => state.currentViewId);
  const renamingViewId = useStore(views, (state) => state.renamingViewId);
  const [mode, setMode] = useTabDisplayMode(databaseId);
  // Holds the view's id and not its record, which is looked up on each draw. The menu thus shows a
  // new name at once, and disappears when its view is deleted.
  const [menu, setMenu] = useState<{ viewId: string; anchor: HTMLElement } | null>(null);
  const [viewToDelete, setViewToDelete] = useState<ViewRecord | null>(null);
  const list = usePopover();
  const addMenu = usePopover();
  const reorderProps = useViewReorder(list.close);
  const strip = useRef<HTMLDivElement>(null);

  const isDropdown = mode === 'dropdown';
  // An unknown or missing current id falls back to the first view. It is undefined when there are
  // no views at all, which the code below has to allow for.
  const current = all.find(({ id }) => id === currentViewId) ?? all[0];
  // A view of the closed list gets a tab while it is renamed, or its field would be out of sight.
  const tabs = all.filter((view, index) => view.id === renamingViewId || (!isDropdown && index < VIEW_TAB_LIMIT));
  // With seven views in tab mode, five are tabs and two are listed. Renaming the seventh gives it
  // a sixth tab while it stays in the list. As a dropdown, all seven are listed and the strip
  // exists just during a rename.
  const listed = isDropdown ? all : all.slice(VIEW_TAB_LIMIT);
  const isCurrentListed = current !== undefined && listed.includes(current);
  const listLabel = isCurrentListed ? `More: ${current.name}` : 'More';
  const menuView = all.find(({ id }) => id === menu?.viewId);

  // Renaming, adding and deleting a view all take the focused element away.
  const keepFocus = () =>
    leaveFocusTo(() => strip.current?.querySelector('[aria-selected="true"]') ?? list.trigger.ref.current);

  // The field being renamed is brought into view before the current tab.
  const shownId = renamingViewId ?? currentViewId;
  // biome-ignore lint/correctness/useExhaustiveDependencies: these change which tabs the strip holds
  useEffect(() => {
    const element = strip.current;
    if (!element) return;
    // An observer reports once when it starts to observe, so this also does the first scroll and
    // marking after each change of the tabs.
    const observer = new ResizeObserver(() => {
      // Also when a toolbar that is drawn later takes room from the tabs.
      revealTab(element, shownId);
      // Comes after the reveal, because scrolling changes which sides hide tabs.
      markHiddenTabs(element);
    });
    // The tabs are observed too: a longer name widens a tab without changing the strip's own size.
    // New tabs are not picked up by themselves, so the effect runs again when the set changes.
    for (const part of [element, ...element.children]) observer.observe(part);
    return () => observer.disconnect();
  }, [all, renamingViewId, mode, shownId]);

  // Replaces the browser's own context menu. The list is closed here, so an entry in it cannot
  // serve as the anchor; entries pass the list's button instead. Without an anchor no menu opens.
  const openMenu = (event: MouseEvent, viewId: string, anchor: HTMLElement | null) => {
    event.preventDefault();
    list.close();
    if (anchor) setMenu({ viewId, anchor });
  };

  const deleteView = (view: ViewRecord) => {
    // The dialog gives the focus back first, so that the deletion can move it on.
    flushSync(() => setViewToDelete(null));
    queueMicrotask(() => {
      // Must come before the deletion, which can take the focused tab away.
      keepFocus();
      void viewList.deleteView(view.id);
    });
  };

  // At most one tab button can be reached with the Tab key, and the arrow keys lead to the others.
  // That is the current view's tab or, when the current view is in the list, the first one: with
  // the sixth of seven views open, Tab lands on the first.
  return (
    <div ref={handOverFocus} className={cx('notion-db-view-controls', styles.controls)}>
      {tabs.length > 0 && (
        <div
          ref={strip}
          className={styles.strip}
          role="tablist"
          aria-label="Views"
          onKeyDown={moveBetweenTabs}
          onScroll={({ currentTarget }) => markHiddenTabs(currentTarget)}
        >
          {tabs.map((view, index) =>
            view.id === renamingViewId ? (
              <RenameField key={view.id} view={view} onFinishKey={keepFocus} />
            ) : (
              <button
                key={view.id}
                type="button"
                role="tab"
                className={styles.tab}
                data-view-id={view.id}
                title={view.name}
                aria-label={`${view.name} view`}
                aria-selected={view === current}
                aria-keyshortcuts="Shift+ArrowLeft Shift+ArrowRight"
                tabIndex={view === current || (isCurrentListed && index === 0) ? 0 : -1}
                {...reorderProps(view.id)}
                // A finger has no right click, so a press on the open tab opens its menu too.
                onClick={(event) => {
                  // This test has to come first: otherwise a second press on the current tab would
                  // open its menu again instead of closing it.
                  if (menu?.viewId === view.id) setMenu(null);
                  else if (view === current) openMenu(event, view.id, event.currentTarget);
                  else actions.selectView(view.id);
                }}
                onContextMenu={(event) => openMenu(event, view.id, event.currentTarget)}
              >
                <ViewIcon view={view} />
                <span className={styles.name}>{view.name}</span>
              </button>
            ),
          )}
        </div>
      )}
      {(isDropdown || listed.length > 0) && (
        <button
          type="button"
          className={cx(styles.tab, isDropdown ? styles.dropdown : styles.more, isCurrentListed && styles.holdsCurrent)}
          title={isCurrentListed ? current.name : undefined}
          aria-description={isDropdown ? 'Select database view' : undefined}
          {...list.trigger}
          onContextMenu={(event) => isCurrentListed && openMenu(event, current.id, event.currentTarget)}
        >
          {isDropdown && <ViewIcon view={current} />}
          <span className={styles.name}>{isDropdown ? (current?.name ?? 'Views') : listLabel}</span>
          <ChevronDown size={14} aria-hidden />
        </button>
      )}
      <button
        type="button"
        className={cx('notion-db-add-view', styles.add)}
        title="Add a view"
        aria-label="Add a view"
        {...addMenu.trigger}
      >
        <Plus size={16} aria-hidden />
      </button>

      {list.isOpen && (
        <Popover
          label={isDropdown ? 'Database views' : 'More database views'}
          width={220}
          placement={LIST_PLACEMENT}
          {...list.popover}
        >
          {listed.map((view) => (
            <PopoverItem
              key={view.id}
              className={styles.entry}
              icon={<ViewIcon view={view} />}
              aria-current={view === current}
              {...reorderProps(view.id)}
              onClick={(event) => {
                // Pressing the view that is already current opens its menu, as on a tab.
                if (view === current) return openMenu(event, view.id, list.trigger.ref.current);
                actions.selectView(view.id);
                list.close();
                // The pressed entry goes away with the list, so the focus returns to the button
                // that opened it.
                list.trigger.ref.current?.focus();
              }}
              onContextMenu={(event) => openMenu(event, view.id, list.trigger.ref.current)}
            >
              <span className={styles.name}>{view.name}</span>
            </PopoverItem>
          ))}
          <PopoverSeparator />
          <fieldset className={styles.group} aria-label="View display mode">
            {MODES.map((choice) => (
              <PopoverItem
                key={choice.mode}
                className={styles.entry}
                icon={choice.mark}
                aria-pressed={choice.mode === mode}
                onClick={() => {
                  // The same list offers both modes, so a user can switch back from either,
                  // provided the list's button is shown: in tab mode that takes more than five
                  // views.
                  setMode(choice.mode);
                  list.close();
                }}
              >
                {choice.label}
              </PopoverItem>
            ))}
          </fieldset>
        </Popover>
      )}
      {addMenu.isOpen && <AddViewMenu {...addMenu.popover} onCreate={keepFocus} />}
      {menu && menuView && (
        <ViewActionMenu
          view={menuView}
          anchor={menu.anchor}
          onDelete={() => setViewToDelete(menuView)}
          onClose={() => setMenu(null)}
        />
      )}
      <ConfirmTrashDialog
        isOpen={viewToDelete !== null}
        variant="delete"
        title="Delete view"
        description={`Delete "${viewToDelete?.name}"? Its filters, sorts and other settings go with it, and the pages of this database stay. This action cannot be undone.`}
        confirmButtonText="Delete"
        onClose={() => setViewToDelete(null)}
        onConfirm={() => viewToDelete && deleteView(viewToDelete)}
      />
    </div>
  );
}
