/*
 * Shows a stored filter in a popover and reports each edit as a whole tree. The stored value,
 * whatever its shape, is first normalized into a tree with ids, which `FilterGroup` then edits, or
 * `AddButtons` alone while it is empty. Edits are not kept here: they go out through
 * `onFiltersChange` and are seen once the parent passes a new `filter`.
 */
import { X } from 'lucide-react';
import { useMemo } from 'react';
import { type Anchor, anchorElement, Popover } from '../../kit';
import { ToolButton } from '../../kit/ToolButton';
import type { DatabaseRow, FilterTree, SchemaProperty } from '../../shared/databaseTypes';
import { generateUuid } from '../../shared/ids';
import { AddButtons, FilterGroup } from './FilterGroup';
import { countFilterRules, normalizeFilterQuery } from './filterRules';
import styles from './filters.module.css';

interface FilterPopoverProps {
  anchor: Anchor;
  properties: readonly SchemaProperty[];
  /** People are offered from these. */
  rows: readonly DatabaseRow[];
  /** A group, a list of rules, or nothing. */
  filter: unknown;
  /** Receives the whole tree after every change. */
  onFiltersChange: (filter: FilterTree) => unknown;
  onClose: () => void;
}

const PLACE = { margin: 10, gap: 4, align: 'center' } as const;

/** Edits a filter of nested rules. */
export function FilterPopover({ anchor, properties, rows, filter, onFiltersChange, onClose }: FilterPopoverProps) {
  // Missing ids are counted, so that a refresh of the rows does not remount the field being typed in.
  const idPrefix = useMemo(generateUuid, []);
  // The counter restarts at 0 on each run, so an unchanged filter gets the same ids again: for a
  // list without ids, the root ends in `-0` and its first rule in `-1`.
  const tree = useMemo(() => {
    let count = 0;
    return normalizeFilterQuery(filter, properties, rows, () => `${idPrefix}-${count++}`);
  }, [filter, properties, rows, idPrefix]);
  // Counts complete rules only, so it can be 0 while the tree shows rules still waiting for a
  // value.
  const count = countFilterRules(tree);
  const root = { node: tree, properties, rows, onChange: (next: FilterTree) => void onFiltersChange(next) };
  // Focus goes back to the anchor after `onClose`, and `preventScroll` keeps the page from jumping
  // to it.
  const close = () => {
    onClose();
    anchorElement(anchor)?.focus({ preventScroll: true });
  };

  // What is shown depends on the tree's nodes and not on `count`, so that an empty group or an
  // unfinished rule stays editable. In an empty tree, the `initialFocus` selector can only match
  // "Add filter", and not even that when it is disabled for want of properties.
  return (
    <Popover
      label="Filter"
      anchor={anchor}
      placement={PLACE}
      width="min(600px, 100vw - 20px)"
      className={styles.panel}
      initialFocus="select, [data-add]:enabled"
      onClose={onClose}
    >
      <div className={styles.head}>
        <h3>Filter</h3>
        {tree.filters.length > 0 && (
          <button
            type="button"
            className={styles.clear}
            title="Clear all filters"
            onClick={() => root.onChange({ ...tree, filters: [] })}
          >
            Clear all
          </button>
        )}
        <ToolButton label="Close" onClick={close}>
          <X />
        </ToolButton>
      </div>
      {tree.filters.length > 0 ? (
        <FilterGroup {...root} depth={0} />
      ) : (
        <>
          <p className={styles.empty}>
            <strong>No filters applied to this view</strong>
            Add a filter or group to narrow down your data
          </p>
          <AddButtons {...root} />
        </>
      )}
      {count > 0 && (
        <p className={styles.summary} role="status">
          {count} filter rule{count > 1 ? 's' : ''} applied
        </p>
      )}
    </Popover>
  );
}
