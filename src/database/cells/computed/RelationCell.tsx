/*
 * Draws the cell for a relation property: tags for the related rows, a way to reach those that do
 * not fit, and a button that opens the linking dialog. RelationCell first decides between imported
 * entries, drawn straight from the stored value, and live links, which come through
 * useComputedValue. Both end up as the same list of id and name and are drawn by RelatedList. In
 * the live case the cell owns the sort order, so a choice made in the dialog also orders the tags
 * outside it. A locked page takes away the callbacks for removing and linking.
 */
import { Plus } from 'lucide-react';
import { type ReactNode, use, useRef, useState, useSyncExternalStore } from 'react';
import { useNotification } from '../../../core/notices/NotificationProvider';
import { RelationEngine } from '../../../data/computed/RelationEngine';
import { relatedRowSource } from '../../../data/computed/relatedRowSource';
import { cx, Popover, usePopover } from '../../../kit';
import { lazyComponent } from '../../../kit/lazyComponent';
import { OverlayPart } from '../../../kit/OverlayPart';
import type { PropertyValue, RelatedRowRef, RelationConfig } from '../../../shared/databaseTypes';
import { errorText } from '../../../shared/errorText';
import { isRecord } from '../../../shared/objects';
import { withComputedValues } from '../../engine/computed/computeValues';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { normalizeRelationConfig } from '../../engine/values/relations';
import { getComputedValue, getRawPropertyValue } from '../../engine/values/values';
import { DatabaseSessionContext } from '../../session/session';
import type { CellProps } from '../cellContext';
import { useClippedCount } from '../useClippedCount';
import { FailedCell, PendingCell } from './CellStates';
import styles from './computed.module.css';
import { RelationTags } from './RelationTags';
import { DEFAULT_RELATION_SORT, useSortedRelations } from './relationSort';
import { isNewRow, useComputedValue } from './useComputedValue';

/**
 * The dynamic import lets cells draw without the dialog's code, which is needed only once someone
 * starts linking.
 */
export const RelationLinkDialog = lazyComponent(() => import('./RelationLinkDialog'));

const RELATION_PAGE_SIZE = 20;

/** The entries of a relation's value. An import stores them as texts or as records of several shapes. */
function normalizeImportedRelations(value: PropertyValue): RelatedRowRef[] {
  // Anything but an array counts as no relations, which also covers a computed value that has not
  // arrived yet.
  return (Array.isArray(value) ? value : []).map((entry: unknown, index) => {
    // A bare text is wrapped so that it takes the same path as a record. The text "Alpha" at index
    // 2 becomes id "imported-relation-2" and name "Alpha". Empty ids and titles fall through to
    // the next candidate because the chain uses ||, and ids end up as texts even if they were
    // stored as numbers.
    const record = isRecord(entry) ? entry : { title: entry };
    return {
      id: String(record.page_id || record.id || `imported-relation-${index}`),
      name: String(record.title || record.name || record.plain_text || 'Untitled'),
      ...(typeof record.preview === 'string' && { preview: record.preview }),
    };
  });
}

interface ShowAllButtonProps {
  /**
   * The whole list, not just the hidden part: the tooltip and the popover name every related row.
   */
  related: readonly RelatedRowRef[];
  opensRows?: boolean;
  /** Opens the list in which the relation is edited. Without it, the button lists the names itself. */
  onShowAll?: () => void;
  children: ReactNode;
}

function ShowAllButton({ related, opensRows, onShowAll, children }: ShowAllButtonProps) {
  // The popover stays closed when onShowAll is given, as the button then gets that handler in
  // place of the popover's trigger.
  const names = usePopover();
  return (
    <>
      <button
        type="button"
        className={styles.unseen}
        title={related.map(({ name }) => name).join('\n')}
        // The keyboard opens the list for editing with the button behind it.
        {...(onShowAll ? { tabIndex: -1, onClick: onShowAll } : names.trigger)}
      >
        {children}
      </button>
      {names.isOpen && (
        <Popover label="Related pages" width={280} placement={{ align: 'end', maxHeight: 320 }} {...names.popover}>
          <div className={styles.all}>
            <RelationTags related={related} opensRows={opensRows} />
          </div>
        </Popover>
      )}
    </>
  );
}

interface RelatedListProps {
  related: readonly RelatedRowRef[];
  config: RelationConfig;
  /** How many more tags "Load more" shows. */
  pageSize: number;
  opensRows?: boolean;
  /**
   * Passed on to RelationTags together with opensRows and onRemove, through the rest props.
   */
  isBusy?: boolean;
  onRemove?: (rowId: string) => void;
  /** Opens the list of all related rows. */
  onShowAll?: () => void;
}

function RelatedList({ related, config, pageSize, onShowAll, ...tags }: RelatedListProps) {
  // Grows by pageSize with each "Load more" and is kept while the cell stays mounted, even if the
  // links change.
  const [count, setCount] = useState(pageSize);
  const box = useRef<HTMLSpanElement>(null);
  const isCount = config.display_mode === 'count';
  // Two caps apply, the pages opened so far and the property's own limit. With 50 links, a limit
  // of 25 and pages of 20, the list shows 20 tags, then 25.
  const shown = isCount ? [] : related.slice(0, Math.min(count, config.relation_limit));
  // Joining the ids gives a text that is equal for equal lists, although the array is a new one on
  // each render. The hook has to run before the early returns below, so that the order of hooks
  // stays the same.
  const clipped = useClippedCount(box, shown.map(({ id }) => id).join());
  if (isCount) return <span className={styles.text}>{related.length} related pages</span>;
  if (related.length === 0) return <span className={cx(styles.text, styles.none)}>No relations</span>;
  // Adds the rows that were not drawn to the drawn ones that are cut off. With 25 links, 20 drawn
  // and 3 cut off, this is 5 + 3 = 8. At least one drawn tag counts as seen, so a single tag that
  // is too wide does not lead to "+1".
  const unseen = related.length - shown.length + Math.min(clipped, shown.length - 1);
  // False once the limit is reached, even if more rows are related; those stay in the unseen
  // count. The button also waits until no tag is cut off, as more tags would not be visible
  // either.
  const canLoadMore = shown.length < Math.min(related.length, config.relation_limit);
  return (
    <span className={styles.related}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only watches where the focus goes */}
      <span
        ref={box}
        className={styles.tags}
        // The focus scrolls to names that are cut off, and the first ones would stay out of sight.
        onBlur={({ currentTarget, relatedTarget }) => {
          // Moving between two tags keeps the scroll position. When the focus goes nowhere,
          // relatedTarget is null and contains answers false, so the list scrolls back then too.
          if (!currentTarget.contains(relatedTarget)) currentTarget.scrollLeft = 0;
        }}
      >
        <RelationTags related={shown} {...tags} />
      </span>
      {unseen > 0 && (
        <ShowAllButton related={related} opensRows={tags.opensRows} onShowAll={onShowAll}>
          +{unseen}
          <span className={styles.word}> more</span>
        </ShowAllButton>
      )}
      {canLoadMore && clipped === 0 && (
        <button type="button" className={styles.more} onClick={() => setCount(count + pageSize)}>
          Load more
        </button>
      )}
    </span>
  );
}

/**
 * Defined once outside the hook, because useSyncExternalStore subscribes again whenever it gets a
 * different function.
 */
const subscribeToNothing = () => () => {};

/** Links are not saved through the database's actions, so the cell has to respect a locked page itself. */
function useIsLocked(): boolean {
  const host = use(DatabaseSessionContext)?.host;
  // The snapshot is a plain boolean, so the cell renders again only when the lock flips and not on
  // other changes of the host's state. Without a session the cell counts as unlocked. The
  // subscribe function is handed over detached from its host, so it must not rely on "this".
  return useSyncExternalStore(host?.subscribe ?? subscribeToNothing, () => host?.getState().isLocked === true);
}

function LinkedRelationCell({ row, property, schema, label, expectsComputedValues, isOnRowPage }: CellProps) {
  const { showNotification } = useNotification();
  const [isBusy, setBusy] = useState(false);
  const [isLinking, setLinking] = useState(false);
  // Held here and not in the dialog, so the chosen order outlives the dialog and applies to the
  // cell's tags as well.
  const [sort, setSort] = useState(DEFAULT_RELATION_SORT);
  const addButton = useRef<HTMLButtonElement>(null);
  const readOnly = useIsLocked();
  const propertyId = property.property_id;
  const config = normalizeRelationConfig(property.property_config);
  // A new row starts with an empty list and so needs no request. Any other row without a computed
  // value stays undefined, which makes the hook load one.
  const { result, refresh } = useComputedValue({
    rowId: row.id,
    known: getComputedValue(row, property) ?? (isNewRow(row) ? { value: [] } : undefined),
    inputs: config,
    isExpected: expectsComputedValues,
    schema,
    load: async () => {
      // The row itself stands in if no row comes back.
      const [loaded = row] = await withComputedValues([row], [property], [property], {
        source: relatedRowSource,
        time: ON_DEVICE,
      });
      // An empty list instead of undefined ends the pending state; without it the cell would go on
      // showing "Loading relations...".
      return getComputedValue(loaded, property) ?? { value: [] };
    },
  });

  // Runs before the returns for pending and failed values, since it is a hook. Until there is a
  // result it sorts an empty list.
  const related = useSortedRelations(row.id, propertyId, normalizeImportedRelations(result?.value), sort);

  // Does not touch the list on screen. useComputedValue loads the links again when a change that
  // names this row is announced.
  const unlink = async (targetId: string) => {
    setBusy(true);
    try {
      await RelationEngine.unlinkPages(row.id, targetId, propertyId);
    } catch (error) {
      showNotification({ message: errorText(error, 'Unable to remove this relation.'), type: 'error' });
    } finally {
      // Also runs after a failure, so the buttons can be used again.
      setBusy(false);
    }
  };

  const showAll = () => {
    // The dialog gives the focus back, and "+2 more" may be gone by then.
    addButton.current?.focus();
    setLinking(true);
  };

  if (!result) return <PendingCell text="Loading relations..." />;
  if (result.error) {
    return (
      <FailedCell text="Error loading relations" retryLabel="Retry loading" message={result.error} onRetry={refresh} />
    );
  }
  // In count mode the cell already reads "0 related pages", so the add button keeps its short form
  // there.
  const isBlank = related.length === 0 && config.display_mode !== 'count';
  return (
    <span className={cx(styles.cell, styles.relation, isOnRowPage && styles.onRowPage)}>
      <RelatedList
        related={related}
        config={config}
        pageSize={RELATION_PAGE_SIZE}
        opensRows
        isBusy={isBusy}
        onRemove={readOnly ? undefined : unlink}
        onShowAll={readOnly ? undefined : showAll}
      />
      {!readOnly && (
        <button
          ref={addButton}
          type="button"
          data-opens-value
          className={cx(styles.add, isBlank ? styles.addFirst : styles.addMore)}
          title="Add relation"
          aria-label={`Add relation: ${label}`}
          aria-haspopup="dialog"
          aria-expanded={isLinking}
          disabled={isBusy}
          onClick={() => setLinking(true)}
        >
          <Plus aria-hidden />
          {isBlank && 'Add relation'}
        </button>
      )}
      {isLinking && (
        <OverlayPart onCancel={() => setLinking(false)}>
          <RelationLinkDialog
            rowId={row.id}
            propertyId={propertyId}
            sort={sort}
            onSortChange={setSort}
            onClose={() => setLinking(false)}
          >
            <RelationTags related={related} isBusy={isBusy} onRemove={unlink} />
          </RelationLinkDialog>
        </OverlayPart>
      )}
    </span>
  );
}

/** The rows that a row links to. Imported relations are shown as they were stored and cannot be changed. */
export function RelationCell(props: CellProps) {
  const { row, property } = props;
  // The live variant is a component of its own, so its hooks and requests do not exist for
  // imported values.
  if (property.property_config.imported_static !== true) return <LinkedRelationCell {...props} />;
  const related = normalizeImportedRelations(getRawPropertyValue(row, property));
  const config = normalizeRelationConfig(property.property_config);
  return (
    <span className={cx(styles.cell, styles.relation, props.isOnRowPage && styles.onRowPage)}>
      <RelatedList related={related} config={config} pageSize={config.relation_limit} />
    </span>
  );
}
