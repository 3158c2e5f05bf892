import type { RecurrenceEndType, RecurrencePreset, RecurrenceUnit, ReminderOffset } from './dateChoices';

/** The records that the database engine reads and makes. */

/** Any stored or received object; read its values with a check. */
export type JsonRecord = Record<string, unknown>;

/** One of the known texts, or a text that a newer version may have stored. */
export type OpenText<Known extends string> = Known | (string & Record<never, never>);

/**
 * Whose calendar decides: the device's, UTC's, that of a fixed distance from UTC in minutes as
 * `Date.getTimezoneOffset` gives it (positive west of UTC), or a zone by its name, such as "Europe/Berlin".
 */
export type Zone = 'local' | 'UTC' | number | { name: string };

/** The moment, now when left out, and the reader's calendar, on which a result depends. */
export interface TimeContext {
  now?: Date;
  zone: Zone;
  /** The reader's zone is not known yet, and the given one stands in for it. A day is then stored as that day. */
  isZoneAssumed?: boolean;
}

export type KnownPropertyType =
  | 'title'
  | 'text'
  | 'rich_text'
  | 'number'
  | 'checkbox'
  | 'button'
  | 'unique_id'
  | 'place'
  | 'select'
  | 'multi_select'
  | 'status'
  | 'date'
  | 'created_time'
  | 'last_edited_time'
  | 'people'
  | 'created_by'
  | 'last_edited_by'
  | 'files'
  | 'url'
  | 'email'
  | 'phone_number'
  | 'formula'
  | 'relation'
  | 'rollup';

/** An unknown type name is kept as it is and its values are read as text. */
export type PropertyType = OpenText<KnownPropertyType>;

export interface SchemaProperty {
  database_id?: string;
  /** The key of the property's value in each row's `properties`. */
  property_id: string;
  property_name: string;
  property_type: PropertyType;
  /** The settings of the type as they are stored; read them with the normaliser of the type. */
  property_config: JsonRecord;
  property_position: number;
  /** Short names that screens write as well, with the same meanings. */
  id?: string;
  name?: string;
  type?: PropertyType;
  config?: JsonRecord;
  position?: number;
  /** One of the four properties whose values are the row's own times and authors. */
  is_system?: boolean;
  /** Made up from a row's own keys because the database has no schema. */
  row_local_fallback?: boolean;
}

/** A schema property as it is stored or drafted, under either set of names. */
export type SchemaPropertyInput = Partial<SchemaProperty> | JsonRecord;

/**
 * The value of one property, in any form that was ever stored for its type: a text, number, boolean or null, one of the
 * records below, or a list of those. `getPropertyValue` gives the typed value.
 */
export type PropertyValue = unknown;

export type RowProperties = Record<string, PropertyValue>;

/** A row of a database; a page record and a stored block fit as well. */
export interface DatabaseRow {
  id: string;
  type?: string;
  database_id?: string | null;
  parent_id?: string | null;
  properties: RowProperties;
  /** The values of formulas, relations and rollups by property id. They come with the row query and are never stored. */
  computed?: Record<string, ComputedValue>;
  /** Older rows keep some values here; `properties` wins. */
  metadata?: JsonRecord | null;
  /** The body of the row's page: a list of blocks, or its JSON text as stored. */
  content?: unknown;
  /** The first words of the body, which the row query sends in its place. */
  excerpt?: string;
  title?: string;
  icon?: unknown;
  cover?: unknown;
  position?: number | null;
  created_by?: string | null;
  last_edited_by?: string | null;
  created_at?: string | null;
  updated_at?: string | null;
  /** Older names of the two times. */
  created_time?: string | null;
  last_edited_time?: string | null;
  $createdAt?: string | null;
  $updatedAt?: string | null;
  archived?: boolean | null;
  in_trash?: boolean | null;
}

/** A formula's result as JSON. */
/** A date says when it is read in UTC wherever the reader is. */
export type PlainValue = number | string | boolean | null | { start: string; timezone?: 'UTC' } | PlainValue[];

/** One entry of a relation's value. */
export interface RelatedRowRef {
  id: string;
  name: string;
  preview?: string;
}

/** A formula's or rollup's result, a relation's `RelatedRowRef` list, or the reason why there is none. */
export type ComputedValue =
  | {
      value: PropertyValue;
      relatedCount?: number;
      /** How many of the related values a total leaves out, as they are no numbers. */
      uncounted?: number;
      hasUserIds?: boolean;
      error?: undefined;
    }
  | { error: string; value?: undefined; relatedCount?: undefined; uncounted?: undefined; hasUserIds?: undefined };

/** One run of stored text. */
export interface RichTextRun {
  type: 'text';
  text: { content: string };
  plain_text: string;
}

export interface PersonRef {
  id: string;
  name?: string;
  email?: string;
  user_id?: string;
}

export interface UniqueIdValue {
  type: 'unique_id';
  prefix: string;
  number: number;
  display: string;
}

export interface UniqueIdConfig {
  prefix: string;
  start_number: number;
  next_number: number;
}

export interface PlaceValue {
  type: 'place';
  name: string;
  address: string;
  latitude: number | null;
  longitude: number | null;
  map_url: string;
}

export interface PlaceConfig {
  default_country: string;
  include_coordinates: boolean;
}

/** An option of a select, multi-select or status property; further stored keys are carried along. */
export interface SelectOption {
  id: string;
  name: string;
  color: string;
  /** A text of the rows from which the option was made. */
  value?: string;
  /** Names that it had before, which rows may still hold. */
  earlier_names?: string[];
}

export type MediaType = 'image' | 'video' | 'audio' | 'pdf' | 'embed' | 'file' | 'unknown';

/** One entry of a files-and-media value; further stored keys are carried along. */
export interface MediaItem {
  id: string;
  name: string;
  url: string | null;
  media_type: MediaType;
  embed_url: string | null;
  preview_url: string | null;
  download_url: string | null;
  source: OpenText<'file' | 'external'>;
}

/** What a clicked button stores; further stored keys are carried along. */
export interface ButtonValue {
  type: 'button';
  clicked: boolean;
  clicked_at: string;
  click_count: number;
}

export type NumberFormat =
  'number' | 'number_with_commas' | 'percent' | 'dollar' | 'euro' | 'pound' | 'yen' | 'progress_bar' | 'progress_ring';

export interface NumberConfig {
  format: NumberFormat;
  /** Decimals shown, 0 to 6. Until somebody chooses them, a number shows its own. */
  precision?: number;
  /** The value that fills a progress bar or ring. */
  progress_max: number;
}

export type DateFormat = 'relative' | 'full' | 'month_day_year' | 'day_month_year' | 'year_month_day';
export type TimeZoneMode = 'local' | 'UTC';

/** What a value may say instead of a setting of its own: take the property's default. */
export type Inherit = 'inherit';

export interface DateConfig {
  date_format: DateFormat;
  include_time: boolean;
  timezone: TimeZoneMode;
  reminder: ReminderOffset;
  recurrence: RecurrencePreset;
  recurrence_end_type: RecurrenceEndType;
  recurrence_end_date: string | null;
  recurrence_end_count: number;
  recurrence_days_of_month: number[];
  /** 0 is Sunday. */
  recurrence_days_of_week: number[];
  recurrence_interval: number;
  recurrence_unit: RecurrenceUnit;
}

export interface DateValue {
  /** An ISO instant, or a bare calendar day "YYYY-MM-DD". */
  start: string;
  end?: string;
  reminder?: ReminderOffset | Inherit;
  recurrence?: RecurrencePreset | Inherit;
  recurrence_end_type?: RecurrenceEndType;
  recurrence_end_date?: string;
  recurrence_end_count?: number;
  recurrence_days_of_month?: number[];
  recurrence_days_of_week?: number[];
  recurrence_interval?: number;
  recurrence_unit?: RecurrenceUnit;
  reminder_schedules?: ReminderSchedule[];
}

export interface RecurrenceRule {
  version: 1;
  preset: Exclude<RecurrencePreset, 'none'>;
  interval: number;
  unit: RecurrenceUnit;
  days_of_week: number[];
  days_of_month: number[];
  end_type: RecurrenceEndType;
  end_date: string | null;
  end_count: number;
  occurrence_count: number;
  anchor_at: string | null;
}

export interface RecurrenceDetails {
  days_of_month: number[];
  days_of_week: number[];
  interval: number;
  unit: RecurrenceUnit;
}

export interface RecurrenceEnd {
  end_type: RecurrenceEndType;
  end_date: string | null;
  end_count: number;
}

export interface ReminderSchedule {
  id: string;
  offset: ReminderOffset | Inherit;
  days_of_week: number[];
  /** "HH:MM" replaces the event's time of day. */
  time: string | null;
}

export type FilterCondition =
  | 'equals'
  | 'not_equals'
  | 'contains'
  | 'not_contains'
  | 'contains_any'
  | 'contains_all'
  | 'contains_none'
  | 'starts_with'
  | 'ends_with'
  | 'greater_than'
  | 'less_than'
  | 'greater_than_or_equal'
  | 'less_than_or_equal'
  | 'before'
  | 'after'
  | 'on_or_before'
  | 'on_or_after'
  | 'is_empty'
  | 'is_not_empty'
  | RelativeDateCondition;

export type RelativeDateCondition =
  'today' | 'yesterday' | 'tomorrow' | 'past_week' | 'next_week' | 'past_month' | 'next_month';

export interface FilterRule {
  id?: string;
  /** A property id. */
  property: string;
  condition: OpenText<FilterCondition>;
  value?: unknown;
}

export interface FilterTree {
  id?: string;
  operator: 'and' | 'or';
  filters: FilterNode[];
}

export type FilterNode = FilterRule | FilterTree;

export type SortDirection = 'asc' | 'desc';

/** One sort of a view; the first of the list is the primary one. */
export interface SortEntry {
  id: string;
  property_id: string;
  /** The same id again. */
  property: string;
  direction: SortDirection;
  order_index: number;
}

/** One grouping level of a view, the outermost first. */
export interface GroupEntry {
  property_id: string;
  /** "desc" or "descending" in any letter case; everything else ascends. */
  direction?: string;
  id?: string;
  property_name?: string;
  property_type?: PropertyType;
}

/** What a row must hold to belong to a group: one entry a level. */
export interface GroupCriterion {
  propertyId: string;
  propertyType: PropertyType;
  value: PropertyValue;
}

export interface GroupInfo {
  property: SchemaProperty;
  /** The label. */
  value: string;
  key: string;
  /** The typed value of the row that opened the group. */
  sortValue: PropertyValue;
  isEmpty: boolean;
  /** 0 is the outermost grouping. */
  level: number;
  /** The labels from the outermost level down to this one. */
  path: string[];
  criteria: GroupCriterion[];
}

export interface GroupHeaderEntry {
  isGroupHeader: true;
  groupInfo: GroupInfo;
  level: number;
  /** The rows of the group and of all groups in it. */
  rowCount: number;
}

export interface GroupedRow extends DatabaseRow {
  isGroupHeader?: undefined;
  _groupMeta?: { path: string[]; level: number; isEmptyGroup: boolean };
}

/** An element of a grouped list; an ungrouped list of rows fits as well. */
export type GroupedRowEntry = GroupHeaderEntry | GroupedRow;

/** Kept under `_uiState` in a held row's `properties`, never stored. */
export interface RowUiState {
  isNew?: boolean;
  pendingCellUpdates?: Record<string, { previousValue: PropertyValue; attemptedValue: PropertyValue }>;
  failedCellUpdates?: Record<string, { message: string; attemptedValue: PropertyValue }>;
}

export interface RowPaginationState {
  enabled: boolean;
  pageIndex: number;
  pageSize: number;
  pageCount: number;
  start: number;
  /** Exclusive. */
  end: number;
  totalRows: number;
  canPrevious: boolean;
  canNext: boolean;
}

/** Tells the other places of the window that show a database what changed in one of them. */
export type RowSyncEvent =
  | { type: 'row-inserted'; databaseId: string; row: DatabaseRow }
  | {
      type: 'row-properties-updated';
      databaseId: string;
      rowId: string;
      /** The changed values by property id; null where a value was removed. */
      properties: RowProperties;
      /** The row's revision on the server; missing while the change is not stored yet. */
      updatedAt?: string;
      /** The row's stored place in the manual order, when it is known. */
      position?: number;
    }
  | { type: 'row-trashed'; databaseId: string; rowId: string }
  | { type: 'schema-property-added'; databaseId: string; property: SchemaProperty }
  | { type: 'schema-property-renamed'; databaseId: string; propertyId: string; propertyName: string }
  | { type: 'schema-property-updated'; databaseId: string; propertyId: string; config: JsonRecord }
  | { type: 'schema-property-deleted'; databaseId: string; propertyId: string }
  /** The database's own record was saved, here or in another window. */
  | { type: 'database-updated'; databaseId: string; properties: JsonRecord }
  /** Another window changed columns or views. */
  | { type: 'settings-changed'; databaseId: string };

/** What a database last showed; each key is written by itself. */
export interface DatabaseSnapshot {
  properties?: SchemaProperty[];
  rows?: DatabaseRow[];
  /** The paging state of the last load. */
  rowPage?: {
    hasMore?: boolean;
    endCursor?: string | null;
    totalCount?: number;
    limit?: number;
    totalLoaded?: number;
  };
}

/** The display settings of a view: a flat record whose keys depend on the view type. Read each through its reader. */
export type ViewFormat = JsonRecord;

export type OptionColorName =
  'default' | 'gray' | 'brown' | 'orange' | 'yellow' | 'green' | 'blue' | 'purple' | 'pink' | 'red';

export interface ConditionalColorRule {
  id: string;
  name: string;
  enabled: boolean;
  target: 'row' | 'cell';
  /** Empty for a row rule. */
  target_property_id: string;
  color: OptionColorName;
  filter: FilterTree | FilterRule[] | null;
}

export type DatabaseAccessLevel = 'private' | 'workspace' | 'public' | 'restricted';

export interface DatabaseAccessConfig {
  access_level: DatabaseAccessLevel;
  can_duplicate: boolean;
  can_export: boolean;
  /** The people listed in a row's person property may see the row. */
  person_property_access_enabled: boolean;
  person_property_id: string | null;
}

/** The settings of a relation property; further stored keys are carried along. */
export interface RelationConfig {
  relation_preset: OpenText<'standard' | 'sub_items' | 'dependency'>;
  relation_type: OpenText<'one_way' | 'two_way'>;
  two_way: boolean;
  display_mode: OpenText<'page_title'>;
  visible_related_properties: string[];
  relation_limit: number;
  /** The related database. */
  database_id?: string | null;
  /** The name of the reverse property on the related side. */
  synced_property_name?: string | null;
  sub_item_role?: OpenText<'parent' | 'children'> | null;
  dependency_role?: OpenText<'blocked_by' | 'blocking'> | null;
  property_id?: string | null;
  type?: string | null;
}

export type RollupFunctionId =
  | 'count_all'
  | 'count_values'
  | 'count_unique_values'
  | 'count_empty'
  | 'count_not_empty'
  | 'percent_empty'
  | 'percent_not_empty'
  | 'count_checked'
  | 'count_unchecked'
  | 'percent_checked'
  | 'percent_unchecked'
  | 'sum'
  | 'average'
  | 'median'
  | 'min'
  | 'max'
  | 'range'
  | 'earliest_date'
  | 'latest_date'
  | 'date_range'
  | 'show_original'
  | 'show_unique';

export interface RollupConfig {
  /** The relation property of this row's database. */
  relation_property_id: string | null;
  /** A property of the related database. */
  rollup_property_id: string | null;
  function: OpenText<RollupFunctionId>;
  timeout?: number;
}

export interface RollupResult {
  value: number | string | { start: string } | unknown[] | null;
  function: RollupFunctionId;
  totalRelatedPages: number;
  processedPages: number;
  /** Milliseconds. */
  computationTime: number;
  lastComputed: string;
  hasMore: boolean;
  /** The related values are ids of users, which a person reads as names. */
  hasUserIds: boolean;
  uncounted?: number;
  details?: JsonRecord;
  rawValues?: PropertyValue[];
}

export type FormulaValue = number | string | boolean | Date | null | FormulaValue[];

/** `at` is the place in the formula's text that a message can name. */
export type FormulaNode =
  | { type: 'Literal'; value: number | string; at?: number }
  | { type: 'PropertyReference'; name: string; at?: number }
  | { type: 'BinaryExpression'; operator: string; left: FormulaNode; right: FormulaNode; at?: number }
  | { type: 'UnaryExpression'; operator: '-' | '!'; operand: FormulaNode; at?: number }
  | { type: 'FunctionCall'; name: string; arguments: FormulaNode[]; at?: number };

export type AutomationTrigger =
  | { id: string; type: 'page_added'; config: Record<string, never> }
  | { id: string; type: 'property_edited'; config: { property_id: string | null } }
  | { id: string; type: 'recurring'; config: { frequency: string; interval: number; timezone: string } };

/** Texts inside the configured values may hold tokens. */
export type AutomationAction =
  | { id: string; type: 'edit_property'; config: { property_id: string | null; value: PropertyValue } }
  | { id: string; type: 'add_page'; config: { properties: RowProperties } }
  | {
      id: string;
      type: 'edit_pages';
      config: {
        property_id: string | null;
        value: PropertyValue;
        target: OpenText<'filtered_pages'>;
        row_ids?: string[];
      };
    }
  | { id: string; type: 'send_notification'; config: { message: string } }
  | { id: string; type: 'open_page'; config: Record<string, never> };

export type ButtonColor = Exclude<OptionColorName, 'default'>;

export interface ButtonConfig {
  label: string;
  color: ButtonColor;
  action:
    | { type: 'mark_clicked' }
    | { type: 'set_property'; target_property_id: string; value: PropertyValue }
    | { type: 'open_page' };
}
