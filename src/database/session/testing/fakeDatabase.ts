/*
 * Plays the backend for tests: it makes sample properties and rows, and opens a real session in
 * which part of the services and operations work on data in memory. Calls that read or change
 * rows, views or the schema pass through `answer`, which can hold them, fail them or lose their
 * result. A test creates the server, opens a session, and sets fields such as `held` or `failure`,
 * which are read anew at each call. Afterwards it looks at the data, or at what was recorded in
 * `queries`, `saves` and `notices`.
 */
import { ApiError } from '../../../core/backend/apiRequest';
import { makeOnce } from '../../../data/autosave/reconnect';
import type { DatabaseBlockUpdate, RowUpdate } from '../../../data/databases/DatabaseService';
import type { SettingsChange, ViewPatch, ViewRecord } from '../../../data/databases/DatabaseViewService';
import { createDatabaseOperations, type RowContext } from '../../../data/databases/databaseOperations';
import type { DatabaseQuery, DatabaseQueryResult, DuplicateRowOptions } from '../../../data/databases/databaseRows';
import type { PropertyDraft } from '../../../data/databases/databaseSchemas';
import type { RowPosition } from '../../../data/databases/rowPositions';
import type {
  DatabaseRow,
  PropertyType,
  RowProperties,
  SchemaProperty,
  SelectOption,
} from '../../../shared/databaseTypes';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { filterRows } from '../../engine/query/filter';
import { addSelectOption } from '../../engine/values/options';
import { toRichText } from '../../engine/values/text';
import { joinTypedTexts } from '../../engine/values/typedTexts';
import { createSession } from '../createSession';
import { databaseServices } from '../services';

/**
 * The id serves as the name too, so a test can refer to a property by one word.
 */
export const property = (id: string, type: PropertyType, position = 0, config = {}): SchemaProperty => ({
  property_id: id,
  property_name: id,
  property_type: type,
  property_config: config,
  property_position: position,
});

/**
 * Positions leave gaps: `row-0` is at 10, `row-1` at 20. All rows share one stamp, which `write`
 * replaces when it changes a row.
 */
export const makeRows = (count: number): DatabaseRow[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `row-${index}`,
    type: 'database_row',
    database_id: 'db',
    position: (index + 1) * 10,
    updated_at: '2026-01-01T00:00:00.000Z',
    properties: { title: toRichText(`Task ${index}`), amount: index, note: `Note ${index}` },
  }));

const TABLE_VIEW: ViewRecord = {
  id: 'view',
  database_id: 'db',
  name: 'Table',
  view_type: 'table',
  config: {},
  format: {},
  query: { filter: [], sorts: [], groups: [] },
  is_default: true,
};

const BLANK_ROW = {
  type: 'database_row',
  parent_id: null,
  database_id: 'db',
  teamspace_id: null,
  position: null,
  created_by: null,
  last_edited_by: null,
  created_at: '2026-01-01T00:00:00.000Z',
  updated_at: '2026-01-01T00:00:00.000Z',
  archived: false,
  in_trash: false,
};

/** A server that answers when the test says so. */
export class FakeServer {
  rows: DatabaseRow[];
  /** The name and description of the database. */
  block: RowProperties = {};
  views: ViewRecord[] = [];
  /**
   * Recorded at the call, so queries that are held back or fail are listed as well.
   */
  queries: DatabaseQuery[] = [];
  /**
   * Recorded when the server does the work: a save that is held back or meets `failure` is
   * missing, while one that hits the locked row or loses its answer is listed.
   */
  saves: Array<{ rowId: string; propertyId: string; value: unknown }> = [];
  /** Set to hold answers back; call what it holds to let them through. */
  held: Array<() => void> | null = null;
  /**
   * Checked after a call was let through, so setting it in the meantime also fails the calls that
   * were waiting.
   */
  failure: Error | null = null;
  /** Does what it is asked, but no answer arrives. */
  losesAnswers = false;
  /** A row that cannot be written. */
  lockedRowId: string | null = null;
  trashedIds: string[] = [];
  notices: string[] = [];

  constructor(
    rows: DatabaseRow[],
    public schema: SchemaProperty[] = [
      property('title', 'title'),
      property('amount', 'number', 1),
      property('note', 'text', 2),
    ],
    view: Partial<ViewRecord> = {},
  ) {
    this.rows = rows;
    // Cloned, so that servers do not share the nested objects of the constant.
    this.views = [{ ...structuredClone(TABLE_VIEW), ...view }];
  }

  /**
   * The order matters: wait, fail, do the work, lose the answer. A failed call therefore changes
   * nothing, a lost one has already taken effect, and a held one works on the data as it is on
   * release. Without a hold, `make` runs before the call returns its promise.
   */
  private async answer<Result>(make: () => Result): Promise<Result> {
    // Every waiting call adds its own function. Setting `held` to null lets later calls pass, but
    // those that wait go on only when their functions are called.
    if (this.held) await new Promise<void>((resolve) => this.held?.push(resolve));
    if (this.failure) throw this.failure;
    // The copy keeps the session and the server from changing each other's objects through an
    // answer.
    const answer = structuredClone(make());
    // `fetch` also rejects with a TypeError when the network fails, so this looks like a lost
    // connection and not like a refusal.
    if (this.losesAnswers) throw new TypeError('Failed to fetch');
    return answer;
  }

  /**
   * Merges the values into the row and returns all of its properties, or none for an unknown id.
   * The lock is checked first, so a locked row keeps its values and its stamp.
   */
  private write(rowId: string, values: RowProperties): RowProperties {
    if (rowId === this.lockedRowId) throw new Error('This row is locked');
    const updated_at = new Date().toISOString();
    this.rows = this.rows.map((row) =>
      row.id === rowId ? { ...row, updated_at, properties: { ...row.properties, ...values } } : row,
    );
    return this.rows.find((row) => row.id === rowId)?.properties ?? {};
  }

  /**
   * Sessions opened from the same server share its data, so a second one sees what the first has
   * stored.
   */
  open() {
    const services = {
      ...databaseServices,
      // This call and the two below bypass `answer`, so neither a hold nor a failure affects them.
      databaseExists: async () => true,
      findTrashedRows: async (ids: readonly string[]) => this.trashedIds.filter((id) => ids.includes(id)),
      countOpenThreads: async () => ({}),
      views: {
        ...databaseServices.views,
        getDatabaseViews: () => this.answer(() => this.views),
        createView: (database_id: string, view: ViewPatch) =>
          this.answer(() => {
            const created = { ...TABLE_VIEW, ...view, id: crypto.randomUUID(), database_id };
            this.views = [...this.views, created];
            return created;
          }),
        deleteView: (id: string) =>
          this.answer((): true => {
            this.views = this.views.filter((view) => view.id !== id);
            return true;
          }),
        // With `changed_keys`, only those keys of the format are taken over: a stored { a: 1, b: 2
        // } patched with { a: 9, b: 0 } for ['a'] becomes { a: 9, b: 2 }. Without it, a format in
        // the patch replaces the stored one whole.
        updateView: (id: string, patch: ViewPatch, { changed_keys }: SettingsChange = {}) =>
          this.answer(() => {
            const changed = Object.entries(patch.format ?? {}).filter(([key]) => changed_keys?.includes(key));
            this.views = this.views.map((view) => {
              if (view.id !== id) return view;
              const format = changed_keys && { format: { ...view.format, ...Object.fromEntries(changed) } };
              return { ...view, ...patch, ...format };
            });
            return this.views.find((view) => view.id === id) ?? {};
          }),
      },
      refreshSettings: async () => {},
      createRowBatch: (
        _id: string,
        { rows, defaults, templateId }: Parameters<typeof databaseServices.createRowBatch>[1],
      ) =>
        this.answer(() => {
          // No template exists here, so asking for one always takes the path of a missing
          // template.
          if (templateId) throw new ApiError('This template does not exist.', 404);
          const added = rows.map((values) => ({ id: crypto.randomUUID(), properties: { ...defaults, ...values } }));
          this.rows = [...this.rows, ...added];
        }),
      rows: {
        ...databaseServices.rows,
        // The cursor is the offset of the next page as text. With 250 matches and a limit of 100,
        // the pages start at 0, 100 and 200; the last has no cursor, as 250 is not above 300. Rows
        // come in their stored order.
        queryRows: (query: DatabaseQuery): Promise<DatabaseQueryResult> => {
          this.queries.push(query);
          const { filters, limit = 100, cursor, search = '' } = query;
          return this.answer(() => {
            const passing = filterRows(this.rows, filters ?? [], this.schema, ON_DEVICE);
            // Looks for the exact text, case included, anywhere in the serialized properties, so
            // the name of a property matches too.
            const found = search ? passing.filter((row) => JSON.stringify(row.properties).includes(search)) : passing;
            const from = Number(cursor ?? 0);
            const hasMore = found.length > from + limit;
            return {
              rows: found.slice(from, from + limit),
              pageInfo: { hasMore, endCursor: hasMore ? String(from + limit) : null, totalCount: found.length, limit },
            };
          });
        },
        updateRowProperties: (rowId: string, { properties = {} }: RowUpdate) =>
          this.answer(() => this.write(rowId, properties)),
        saveValuesOfRows: (changes: ReadonlyMap<string, RowProperties>) =>
          this.answer(() => {
            // Rows are written one by one, so those before a locked row stay changed though the
            // call fails.
            for (const [rowId, properties] of changes) this.write(rowId, properties);
          }),
        duplicateRow: ({ sourceRow, rowId = '' }: DuplicateRowOptions) =>
          this.answer(() => {
            const copy = { ...BLANK_ROW, id: rowId, properties: sourceRow.properties };
            // Sending the same id again replaces the earlier copy, so a repeated request leaves
            // one row.
            this.rows = [...this.rows.filter(({ id }) => id !== rowId), copy];
            return copy;
          }),
        trashRows: (rowIds: string | readonly string[]) =>
          makeOnce(() =>
            this.answer(() => {
              // Takes one id or a list, and notes each id once. The rows stay in `rows`, so
              // queries still return them.
              this.trashedIds = [...new Set([...this.trashedIds, ...[rowIds].flat()])];
            }),
          ),
        updateDatabaseBlock: (id: string, { properties = {}, typedOver = {} }: DatabaseBlockUpdate) =>
          this.answer(() => {
            Object.assign(this.block, joinTypedTexts(properties, typedOver, this.block));
            return { id, properties: { ...this.block } };
          }),
        // Echoes the draft and leaves `schema` as it is.
        updateDatabaseProperty: (_id: string, property_id: string, draft: PropertyDraft) =>
          this.answer(() => ({ ...draft, property_id, config: draft.config ?? {} })),
        addPropertyOption: (_id: string, property_id: string, option: SelectOption) =>
          this.answer(() => {
            // Adds to the options stored here, not to a list from the caller. For an unknown
            // property the schema stays unchanged and the type in the answer is empty.
            const stored = this.schema.find((held) => held.property_id === property_id);
            const config = { options: addSelectOption(stored?.property_config.options, option) };
            this.schema = this.schema.map((held) => (held === stored ? { ...held, property_config: config } : held));
            return { property_id, name: property_id, type: stored?.property_type ?? '', config };
          }),
        updateRowPositions: (positions: readonly RowPosition[]) =>
          this.answer(() => {
            const places = new Map(positions.map(({ id, position }) => [id, position]));
            // Sorted again because queries return the stored order. A row that is not mentioned
            // keeps its position, and a missing position counts as 0.
            this.rows = this.rows
              .map((row) => ({ ...row, position: places.get(row.id) ?? row.position }))
              .sort((one, other) => (one.position ?? 0) - (other.position ?? 0));
          }),
      },
    };
    const notify = (notice: object) => {
      if ('message' in notice) this.notices.push(String(notice.message));
    };
    const operations = {
      ...createDatabaseOperations('ann', notify),
      // The caller picks the id, so the session can show the row under it before the answer
      // arrives. Given values win over the defaults.
      addNewRow: (_id: string, _title: string | undefined, values: RowProperties = {}, context: RowContext = {}) =>
        this.answer(() => {
          const row = { id: context.rowId ?? '', database_id: 'db', properties: { ...context.defaults, ...values } };
          this.rows = [...this.rows, row];
          return row;
        }),
      loadProperties: () => this.answer(() => this.schema),
      updatePropertyPositions: (properties: SchemaProperty[]) =>
        this.answer(() => {
          this.schema = properties;
        }),
      updateCell: (rowId: string, propertyId: string, value: unknown) =>
        this.answer((): RowProperties => {
          // Noted before the write, which may throw.
          this.saves.push({ rowId, propertyId, value });
          return this.write(rowId, { [propertyId]: value });
        }),
    };
    const block = { id: 'db', type: 'database', properties: {} };
    // The session and the operations get the same `notify`, so messages from both end up in
    // `notices`.
    return createSession({ data: block, userId: 'ann', operations }, notify, services);
  }
}
