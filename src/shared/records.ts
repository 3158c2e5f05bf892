import type { SchemaProperty } from './databaseTypes';
import type { JsonRecord } from './json';

/** One run of editor text with its marks. */
export interface RichTextSpan {
  text: string;
  bold?: boolean;
  italic?: boolean;
  underline?: boolean;
  strikethrough?: boolean;
  code?: boolean;
  textColor?: TextColor;
  href?: string;
  page_id?: string;
}

/** The color mark of a span: a token of the palette, or a free color. Compared by value. */
export type TextColor = string | JsonRecord;

/** One block of a page's content. Blocks are immutable values; unknown types and keys survive a round trip. */
export interface EditorBlock {
  id: string;
  type: string;
  /** Text spans, child blocks, or (list items) spans first and nested list blocks after them. */
  children?: Array<RichTextSpan | EditorBlock>;
  properties?: JsonRecord;
  url?: string;
  width?: number;
  language?: string;
  name?: string;
  description?: string;
  summary?: string;
  content?: unknown;
  isOpen?: boolean;
  emoji?: string;
  headers?: string[];
  rows?: string[][];
  fileName?: string;
  filePath?: string;
  metadata?: JsonRecord;
  database_id?: string;
  [key: string]: unknown;
}

/** One row of the table `blocks`, the single store of pages, databases, database rows and content blocks. */
export interface BlockRecord {
  id: string;
  type: string;
  parent_id: string | null;
  database_id: string | null;
  teamspace_id: string | null;
  position: number | null;
  properties: JsonRecord;
  content?: unknown;
  children?: unknown;
  icon?: unknown;
  created_by: string | null;
  last_edited_by: string | null;
  created_at: string;
  updated_at: string;
  archived: boolean | null;
  in_trash: boolean | null;
  has_children?: boolean;
  saves?: unknown;
  /** How long ago it was changed when it was read, by the server's clock. Told only where that counts. */
  changed_ms_ago?: number;
}

/** A page's icon: an emoji, a picture's address, or the record an older client stored. */
export type PageIcon = string | JsonRecord;

/** A page's cover; unknown keys survive. */
export interface PageCover extends JsonRecord {
  type: 'color' | 'image';
  value: string;
  position_x?: number;
  position_y?: number;
  zoom?: number;
  saved_at?: number;
}

/** A page, database or database row as the client holds it. */
export interface PageRecord {
  id: string;
  type: string;
  parent_id: string | null;
  database_id: string | null;
  parent_database_id?: string | null;
  teamspace_id: string | null;
  position: number;
  title: string;
  /** JSON text of the page's `EditorBlock` list. Absent in lists: never take a listed page's text for empty. */
  content?: string;
  metadata: JsonRecord;
  icon: PageIcon | null;
  cover: PageCover | null;
  properties: JsonRecord;
  created_at: string;
  updated_at: string;
  /** Absent in lists, as are the next three. */
  created_by?: string | null;
  last_edited_by?: string | null;
  archived?: boolean | null;
  in_trash?: boolean | null;
  /** On a loaded page that is in the trash: its own id, or that of the ancestor it went there with. */
  trashed_with?: string | null;
  children?: BlockRecord[];
  /** Whose words the text holds: see `readSaves`. Older servers don't tell. */
  saves?: unknown;
  /** How long ago it was changed when it was read, by the server's clock; told along with its text. */
  changed_ms_ago?: number;
  /** In the answer to a save: the fields in which a later change stays, as this one had waited. */
  overtaken?: readonly string[];
}

export interface Teamspace {
  id: string;
  name: string;
  icon?: string | null;
  created_by: string | null;
  is_default?: boolean;
}

export interface Breadcrumb {
  id: string;
  title: string;
  type: string;
  /** Calls back with the ancestor's page. */
  onClick?: (open?: (page: PageRecord) => void) => void;
}

export type { JsonRecord, SchemaProperty };

/** Keys of a row's `properties` that hold the page's own data. They are no values, whatever a property is called. */
export const RESERVED_ROW_KEYS: ReadonlySet<string> = new Set([
  'content',
  'icon',
  'cover',
  'metadata',
  'is_favorite',
  'is_locked',
  'position',
  'schema',
  'columns',
  'synced_from',
  '_uiState',
]);

/** What a page notes of itself. */
export const PAGE_NOTES: readonly string[] = [
  'last_opened_at',
  'version_history',
  'editor_page_width',
  'appearance',
  'is_template',
  'is_default',
  'isLocked',
];

/** A moment by two clocks of a device: one stands still while it sleeps, and the other one can be set anew. */
export type Moment = readonly [steady: number, set: number];

/** What the server had where a value was changed. */
export interface EditOrigin {
  from: unknown;
  /** What was sent since, and may have arrived with only the answer lost. */
  sent: readonly unknown[];
  /** The stored value that reads as the text in `from`, where the column had another type and it is no such text. */
  stored?: unknown;
  /** Set for a value that takes the place of others. Texts, and lists of options, people or files, are laid together. */
  isWhole?: boolean;
  /** The latest edit. */
  editedAt?: Moment;
  /** What is edited, and how its values read: people are told which ones a later change has overtaken. */
  name?: string;
  toText?: (value: unknown) => string;
}

/** That of a short text, as it is sent. Whoever saves the text keeps this up to date. */
export interface TextOrigin extends EditOrigin {
  from: string;
  sent: readonly string[];
}

/** So many texts are kept in `sent`. */
export const MOST_SENT = 20;
