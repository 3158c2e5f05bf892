/*
 * Weighs what a column loses when its type changes, and puts that to the user. The finder counts
 * the values that turn blank and looks up the columns that read them; null means that the change
 * can go ahead unasked. Otherwise the dialog turns the same result into one sentence for each
 * loss, and adds whether the change can be undone.
 */
import { TriangleAlert } from 'lucide-react';
import { RelationEngine } from '../../../data/computed/RelationEngine';
import { DatabaseService } from '../../../data/databases/DatabaseService';
import { ConfirmDialog } from '../../../kit';
import type { DatabaseRow, SchemaProperty } from '../../../shared/databaseTypes';
import { nameReaders, type PropertyReader } from '../../engine/formula/readerNames';
import { measureOf, PROPERTY_TYPE_CONFIGS } from '../../engine/values/propertyTypes';
import { isComputedProperty } from '../../engine/values/values';
import { countUnreadable } from './propertyDefinitions';

/** What a column does not show any more when it becomes another type, and the columns that read it. */
export interface LostValues {
  before: SchemaProperty;
  after: SchemaProperty;
  /** Of a relation, its links are counted. */
  count: number;
  readers: readonly PropertyReader[];
}

/** Nothing when nobody would miss anything. The rows hold the column's stored values. */
export async function findLostValues(
  databaseId: string,
  before: SchemaProperty,
  after: SchemaProperty,
  rows: readonly DatabaseRow[],
): Promise<LostValues | null> {
  const { property_id: id, property_type: type } = before;
  // Links are asked from the engine, whereas other values are counted in the rows passed in,
  // without a request.
  const count = isComputedProperty(before)
    ? await RelationEngine.countLinks(databaseId, id)
    : countUnreadable(before, after, rows);
  // Names and dates are read in texts as well, but "12" + 1 is "121".
  const isCountedWith =
    ['number', 'checkbox', 'computed'].includes(measureOf(type)) && measureOf(type) !== measureOf(after.property_type);
  // Readers are looked up only if values turn blank or the column no longer measures the same,
  // which spares the request for a harmless change.
  const readers = count > 0 || isCountedWith ? await DatabaseService.getPropertyReaders(databaseId, id) : [];
  // Readers of a kind that is no property type are left out, since the dialog calls them columns.
  const columns = readers.filter((reader) => PROPERTY_TYPE_CONFIGS[reader.type] !== undefined);
  // A count of 0 still asks if a column reads this one: its formula may break though no cell turns
  // blank.
  return count > 0 || columns.length > 0 ? { before, after, count, readers: columns } : null;
}

interface LostValuesDialogProps {
  lost: LostValues;
  onClose: () => void;
  onConfirm: () => void;
}

export function LostValuesDialog({ lost: { before, after, count, readers }, ...actions }: LostValuesDialogProps) {
  const what = isComputedProperty(before) ? 'link' : 'value';
  // A type without an entry is shown by its own key and counts as not computed.
  const { name: type = after.property_type, isComputed } = PROPERTY_TYPE_CONFIGS[after.property_type] ?? {};
  const missing = `${count} ${what}${count === 1 ? '' : 's'} of "${before.property_name}" cannot be shown as "${type}" and will be blank. `;
  const broken = `Columns that read it may stop working: ${nameReaders(readers)}. `;
  return (
    <ConfirmDialog
      isOpen
      tone="warning"
      icon={<TriangleAlert aria-hidden />}
      title="Change type"
      description={`${count > 0 ? missing : ''}${readers.length > 0 ? broken : ''}${isComputed ? 'The type cannot be changed back.' : 'Changing the type back brings everything back.'}`}
      confirmButtonText="Change type"
      {...actions}
    />
  );
}
