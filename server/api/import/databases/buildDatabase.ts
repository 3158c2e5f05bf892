/** The properties and values of a table whose rows are all known. */
import { toRichText } from '../../../../src/database/engine/values/text';
import type { JsonRecord, SchemaProperty } from '../../../../src/shared/databaseTypes';
import { asRecord } from '../../../../src/shared/json';
import { type ColumnSetting, type TypedColumn, typeColumn } from './columnTypes';
import { type RelatedRow, readRelatedRows } from './relationCells';
import { type Cell, isFilled, type Table, type TableRow } from './table';

/** A relation waits until the rows on both sides are stored. Its ids are those of the export. */
export interface PendingRelation {
  /**
   * Its database_id is already the one here, whereas targetId and links wait for convertRelations
   * to translate them.
   */
  property: SchemaProperty;
  targetId: string;
  links: Array<[from: string, to: string]>;
}

export interface BuiltRow {
  id: string;
  properties: JsonRecord;
  /**
   * Set only where the table has a column of that type and the row's cell in it is filled.
   */
  created_at?: string;
  updated_at?: string;
}

export interface DatabaseSetting extends ColumnSetting {
  databaseOfRow: ReadonlyMap<string, string>;
  /** The id here of a page of the export. */
  idOf(exportId: string): string;
}

/**
 * Values of these columns become the times of the row itself and are not stored as cells.
 */
const ROW_TIMES = new Map<string, 'created_at' | 'updated_at'>([
  ['created_time', 'created_at'],
  ['last_edited_time', 'updated_at'],
]);

/** Rows that are not in the export are shown by their titles. */
const absentRows = (read: (cell: Cell) => RelatedRow[]): TypedColumn => ({
  type: 'relation',
  config: { imported_static: true },
  // Only titles are kept, since an id would point to a row that does not exist here.
  read: (cell) => read(cell).map(({ title }) => ({ title })),
});

export function buildDatabase(databaseId: string, table: Table, setting: DatabaseSetting) {
  const properties: SchemaProperty[] = [];
  const relations: PendingRelation[] = [];
  const built = new Map<TableRow, BuiltRow>(
    table.rows.map((row, at) => [
      row,
      { id: row.id ?? `${databaseId}:${at}`, properties: { title: toRichText(row.title) } },
    ]),
  );
  let position = 0;
  // Relations take their numbers from the same count as other columns, so ids stay unique:
  // "title", "imported_1", "imported_2". The id is built before the last line raises the count, so
  // it matches the property's position.
  const nextProperty = (name: string, type: string, config: JsonRecord): SchemaProperty => ({
    database_id: setting.idOf(databaseId),
    property_id: position === 0 ? 'title' : `imported_${position}`,
    property_name: name,
    property_type: type,
    property_config: config,
    property_position: position++,
  });
  properties.push(nextProperty(table.titleName, 'title', {}));

  for (const [name, namedType] of table.columns) {
    const filled = [...built].flatMap(([{ cells }, row]) => {
      const cell = cells.get(name);
      return isFilled(cell) ? [{ cell, row }] : [];
    });
    const addColumn = (columnName: string, { type, config, read }: TypedColumn) => {
      const property = nextProperty(columnName, type, config);
      properties.push(property);
      const rowTime = ROW_TIMES.get(type);
      for (const { cell, row } of filled) {
        // The column itself is still added to the properties; only its value goes to the row.
        if (rowTime) row[rowTime] = String(asRecord(read(cell)).start);
        else row.properties[property.property_id] = read(cell);
      }
    };

    // A column without a known type, or one called a rollup, is tried as a relation if it has any
    // filled cell. One cell that does not read as related rows turns the whole column into an
    // ordinary one.
    const mayRelate = namedType === 'relation' || (filled.length > 0 && (namedType ?? 'rollup') === 'rollup');
    if (!mayRelate || !filled.every(({ cell }) => readRelatedRows(cell))) {
      addColumn(
        name,
        typeColumn(
          namedType,
          filled.map(({ cell }) => cell),
          { ...setting, hasBlanks: table.blanks?.has(name) },
        ),
      );
      continue;
    }
    const related = (cell: Cell) => readRelatedRows(cell) ?? [];
    const named = filled.flatMap(({ cell, row }) => related(cell).map(({ id }): [string, string] => [row.id, id]));
    // The first linked row that belongs to a database of the export decides the target for the
    // whole column.
    const targetId = named.map(([, id]) => setting.databaseOfRow.get(id)).find(Boolean);
    if (!targetId) {
      // Without a target, one link to a page of the export makes the column text. Otherwise it
      // becomes addresses if each filled cell is just one, and a list of titles if not.
      const isAddress = filled.length > 0 && filled.every(({ cell }) => /^https?:\S+$/.test(cell.text));
      const namesPages = named.some(([, id]) => setting.findPage(id));
      const plainType = namesPages ? 'text' : isAddress && 'url';
      addColumn(name, plainType ? typeColumn(plainType, [], setting) : absentRows(related));
      continue;
    }
    // A row of another database in the export counts as absent too, since a relation has a single
    // target.
    const isPresent = (id: string) => setting.databaseOfRow.get(id) === targetId;
    const links = named.filter(([, id]) => isPresent(id));
    const config = { database_id: setting.idOf(targetId), relation_type: 'one_way', two_way: false };
    relations.push({ property: nextProperty(name, 'relation', config), targetId, links });
    // If three of five links lead to the target, the relation gets those three and a second column
    // shows the titles of the other two.
    if (links.length < named.length) {
      addColumn(
        `${name} (not in the export)`,
        absentRows((cell) => related(cell).filter(({ id }) => !isPresent(id))),
      );
    }
  }
  return { properties, relations, rows: [...built.values()] };
}

/** Two relations that hold the same links from both ends were one two-way relation. */
export function findTwoWayPairs(relations: readonly PendingRelation[]): Array<[PendingRelation, PendingRelation]> {
  const waiting = new Map<string, PendingRelation>();
  const pairs: Array<[PendingRelation, PendingRelation]> = [];
  // Sorted, because the two databases list their rows in different orders. The links a→x and b→x
  // give "a,x b,x", and so do x→b and x→a once they are reversed.
  const keyOf = (links: PendingRelation['links']) => links.map(String).sort().join(' ');
  for (const relation of relations) {
    const reversed = keyOf(relation.links.map(([from, to]) => [to, from]));
    const other = waiting.get(reversed);
    if (other) pairs.push([other, relation]);
    // A relation that has found its partner leaves the map, so a third one with the same links
    // cannot pair with it again.
    if (other) waiting.delete(reversed);
    else waiting.set(keyOf(relation.links), relation);
  }
  return pairs;
}
