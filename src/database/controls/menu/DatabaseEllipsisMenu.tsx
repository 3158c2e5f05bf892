/*
 * Assembles the database menu from its sections and guards the ways out of it while an automation
 * has unsaved changes. The draft lives in the unsavedAutomations store under the database's id,
 * not in this component. Closing the menu, opening another panel or folding the automations goes
 * through askBefore, which runs the action at once or holds it in `leave` until the dialog is
 * confirmed. ViewEntries gets the same guard for its own entries.
 */
import { ArrowDownUp, ListFilter, Rows3, SlidersHorizontal, Zap } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { type Anchor, anchorElement, ConfirmDialog, cx, Popover, PopoverItem, PopoverSeparator } from '../../../kit';
import { leaveFocusTo } from '../../../kit/hand/focusHandover';
import { DATABASE_TOOLBAR_PANELS as PANELS } from '../../engine/layouts/visibility';
import { useDatabaseSession } from '../../session/session';
import { currentViewOf } from '../../session/stores/viewStore';
import { DatabaseAutomationBuilder } from '../automations/DatabaseAutomationBuilder';
import { dropUnsavedAutomation, unsavedAutomations } from '../automations/unsavedAutomations';
import { AccessSection } from './AccessSection';
import { LayoutSections } from './LayoutSections';
import { Expander } from './MenuSection';
import styles from './menu.module.css';
import { TransferSection } from './TransferSection';
import { ViewEntries } from './ViewEntries';
import { ViewIdentity } from './ViewIdentity';

const PLACE = { margin: 10, gap: 4, align: 'end', maxHeight: 400, enough: 400 } as const;

/** The settings of the current view and of its database. */
export default function DatabaseEllipsisMenu({ anchor }: { anchor: Anchor }) {
  const { databaseId, views, schema, actions } = useDatabaseSession();
  const view = useStore(views, currentViewOf);
  const allViews = useStore(views, (state) => state.views);
  const properties = useStore(schema, (state) => state.properties);
  const hasUnsavedAutomation = useStore(unsavedAutomations, (drafts) => drafts.has(databaseId));
  // Just the initial state: a menu opened while a draft exists starts with the automations
  // unfolded, so the draft is in sight. Later changes to the draft do not fold or unfold them.
  const [showsAutomations, setShowsAutomations] = useState(hasUnsavedAutomation);
  // The action waiting for an answer. Being non-null is also what keeps the dialog open, so there
  // is no separate flag.
  const [leave, setLeave] = useState<(() => void) | null>(null);
  // Where the focus goes when the dialog closes.
  const focusedBefore = useRef<HTMLElement | null>(null);
  /** A stray Escape or click must not discard an automation. */
  const askBefore = (action: () => void) => () => {
    // With no draft there is nothing to lose, so the action runs without a question.
    if (!hasUnsavedAutomation) return action();
    // Must be read before the dialog opens and takes the focus. The check is needed because
    // activeElement can be null or an element that is not an HTMLElement.
    if (document.activeElement instanceof HTMLElement) focusedBefore.current = document.activeElement;
    // The extra arrow function is required: a state setter treats a function as an updater, so
    // setLeave(action) would call the action instead of storing it.
    setLeave(() => action);
  };

  // Most entries close the menu from outside, which would leave the focus nowhere.
  useEffect(() => () => leaveFocusTo(() => anchorElement(anchor)), [anchor]);

  // The key on ViewIdentity gives it fresh state when another view becomes current. The parts that
  // need a view are left out when there is none, while the entries for the database remain.
  return (
    <Popover
      label="Database menu"
      anchor={anchor}
      placement={PLACE}
      width="min(360px, 100vw - 20px)"
      className={cx('notion-db-view-dropdown notion-db-ellipsis-dropdown', styles.menu)}
      backdrop="Close database menu"
      onClose={askBefore(actions.closePanels)}
    >
      {view && <ViewIdentity key={view.id} view={view} />}
      {view && <LayoutSections view={view} />}
      <PopoverSeparator />
      <PopoverItem icon={<SlidersHorizontal />} onClick={askBefore(() => actions.togglePanel(PANELS.PROPERTIES))}>
        Properties
      </PopoverItem>
      <Expander
        icon={<Zap />}
        isExpanded={showsAutomations}
        onToggle={askBefore(() => setShowsAutomations(!showsAutomations))}
      >
        Automations
      </Expander>
      {showsAutomations && (
        <DatabaseAutomationBuilder databaseId={databaseId} properties={properties} views={allViews} />
      )}
      <ConfirmDialog
        isOpen={leave !== null}
        finalFocus={focusedBefore}
        onClose={() => setLeave(null)}
        onConfirm={() => {
          // Closes the dialog. The `leave` called below is the one captured by this render, so
          // clearing the state does not lose it.
          setLeave(null);
          // Drops the draft before the action runs, so the action does not meet a draft that the
          // user has agreed to discard.
          dropUnsavedAutomation(databaseId);
          // Calls the stored action directly, without passing through askBefore again, so there is
          // no second question.
          leave?.();
        }}
        title="Discard changes?"
        description="The automation has changes that are not saved."
        confirmButtonText="Discard changes"
        cancelButtonText="Keep editing"
      />
      <PopoverSeparator />
      <PopoverItem icon={<ListFilter />} onClick={askBefore(() => actions.togglePanel(PANELS.FILTER))}>
        Filter
      </PopoverItem>
      <PopoverItem icon={<ArrowDownUp />} onClick={askBefore(() => actions.togglePanel(PANELS.SORT))}>
        Sort
      </PopoverItem>
      <PopoverItem icon={<Rows3 />} onClick={askBefore(() => actions.togglePanel(PANELS.GROUP))}>
        Group
      </PopoverItem>
      <PopoverSeparator />
      <AccessSection />
      <PopoverSeparator />
      <TransferSection />
      <PopoverSeparator />
      {view && <ViewEntries view={view} askBefore={askBefore} />}
    </Popover>
  );
}
