/*
 * Draws the header row of a group in a table: a toggle with the property's name and the group's
 * value, the row count, a button that adds a row, and a menu. Whether the group is collapsed comes
 * in as a prop, and clicks go back through the callbacks, so no state is kept here. Adding a row
 * goes to the session's actions instead. The value is turned into its shown text at each render,
 * while `groupKey` is handed back untouched.
 */
import { ChevronDown, ChevronRight, Ellipsis, Plus } from 'lucide-react';
import { type CSSProperties, memo } from 'react';
import {
  cx,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../kit';
import type { GroupHeaderEntry, GroupInfo } from '../../../shared/databaseTypes';
import { addsRow } from '../../cells/addsRow';
import { PropertyTypeIcon } from '../../cells/PropertyTypeIcon';
import { holdsUserIds, userNamesOf } from '../../cells/values/valueTexts';
import { formatFormulaValue } from '../../engine/computed/display';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { readStart } from '../../engine/dates/dates';
import { getGroupLinks, getGroupRowDefaults, takesNewRows } from '../../engine/rows/rows';
import { formatShownDate } from '../../engine/values/format';
import { holdsTime, kindOf, type ValueKind } from '../../engine/values/propertyTypes';
import { useDatabaseSession } from '../../session/session';
import { useCurrentTexts } from '../cards/rowText';
import styles from './table.module.css';

/**
 * For these kinds the text of an empty group gets the `empty-value` class; for others it is shown
 * like a normal value.
 */
const SHOWS_EMPTY: readonly ValueKind[] = ['option', 'options', 'people'];

interface GroupRowProps {
  header: GroupHeaderEntry;
  groupKey: string;
  isCollapsed: boolean;
  /**
   * Counts the property columns only; the cell spans two more, for the add button's column and the
   * filler behind it.
   */
  columnCount: number;
  onToggle: (groupKey: string) => void;
  /**
   * True collapses all groups, false expands them.
   */
  onToggleAll: (isCollapsed: boolean) => void;
}

/** A group is known by its `value`, which therefore stays the same whoever looks at it, and when. */
function shownValueOf({ property, sortValue, value, isEmpty }: GroupInfo): string {
  // Comes first, so that an empty group keeps its own text and its `sortValue` is never read as a
  // user or a date.
  if (isEmpty) return value;
  if (holdsUserIds(property)) return formatFormulaValue(userNamesOf(sortValue), ON_DEVICE);
  if (!holdsTime(property.property_type)) return value;
  // `include_time` must follow the spread to override the property's own setting: a group's date
  // is shown without a time even where the property has one.
  return formatShownDate(readStart(sortValue), { ...property.property_config, include_time: false });
}

/** The header of a group of rows. */
export const GroupRow = memo(function GroupRow({
  header: { groupInfo, level, rowCount },
  groupKey,
  isCollapsed,
  columnCount,
  onToggle,
  onToggleAll,
}: GroupRowProps) {
  const { actions } = useDatabaseSession();
  const { property, isEmpty } = groupInfo;
  // The result is not used. User names and relative dates can change while the props of this
  // memoized row stay equal.
  useCurrentTexts();
  const value = shownValueOf(groupInfo);
  const name = property.property_name || 'group';
  // A property "Status" with the value "Done" gives "Status: Done"; its empty group gives "Status:
  // Empty", whatever text `value` holds.
  const label = `${name}: ${isEmpty ? 'Empty' : value}`;
  // Names what a click will do, not the present state, which `aria-expanded` tells.
  const action = isCollapsed ? 'Expand' : 'Collapse';
  const indent: CSSProperties & Record<`--${string}`, number> = { '--group-level': level };
  // Decides the wording of the button and the menu item only; `addRow` passes the group's defaults
  // and links in both cases.
  const isOpenToNew = takesNewRows(groupInfo);
  const addRow = () => void actions.addDatabaseRow(getGroupRowDefaults(groupInfo), { links: getGroupLinks(groupInfo) });
  return (
    <tr
      className={cx('notion-db-group-header', isEmpty && 'empty-group', styles.group)}
      data-level={level}
      data-empty-group={isEmpty}
      style={indent}
    >
      <td colSpan={columnCount + 2}>
        <div className={styles.groupBar}>
          <button
            type="button"
            className={styles.groupName}
            title={`${action} group`}
            aria-description={`${action} ${label} group`}
            aria-expanded={!isCollapsed}
            onClick={() => onToggle(groupKey)}
          >
            {isCollapsed ? <ChevronRight size={14} aria-hidden /> : <ChevronDown size={14} aria-hidden />}
            <span className={styles.typeIcon} aria-hidden>
              <PropertyTypeIcon type={property.property_type} />
            </span>
            <span className={styles.groupProperty}>{name}</span>
            <span
              title={property.property_config.date_format === 'relative' ? groupInfo.value : undefined}
              className={cx(isEmpty && SHOWS_EMPTY.includes(kindOf(property.property_type)) && 'empty-value')}
            >
              {value}
            </span>
          </button>
          <span className={styles.groupCount}>{rowCount === 1 ? '1 item' : `${rowCount} items`}</span>
          <button
            type="button"
            className={styles.quiet}
            title={isOpenToNew ? 'Add a page to this group' : 'Add a page'}
            aria-label={isOpenToNew ? `New page in ${label}` : 'New page'}
            {...addsRow}
            onClick={addRow}
          >
            <Plus size={14} aria-hidden /> New
          </button>
          <DropdownMenu>
            <DropdownMenuTrigger
              className={styles.quiet}
              title="Group actions"
              aria-label={`Group actions for ${label}`}
            >
              <Ellipsis size={14} aria-hidden />
            </DropdownMenuTrigger>
            <DropdownMenuContent>
              <DropdownMenuItem onClick={addRow}>{isOpenToNew ? 'New in group' : 'New page'}</DropdownMenuItem>
              <DropdownMenuItem onClick={() => onToggle(groupKey)}>{action} group</DropdownMenuItem>
              <DropdownMenuSeparator />
              <DropdownMenuItem onClick={() => onToggleAll(true)}>Collapse all groups</DropdownMenuItem>
              <DropdownMenuItem onClick={() => onToggleAll(false)}>Expand all groups</DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </div>
      </td>
    </tr>
  );
});
