/** An import is stored in slices, each in a transaction of its own, so that no save waits long. */
import type { SchemaProperty } from '../../../src/shared/databaseTypes';
import type { JsonRecord } from '../../../src/shared/records';
import type { Staging } from './staging';

export interface NewBlock {
  id: string;
  type: 'page' | 'database' | 'database_row';
  parent_id: string | null;
  database_id?: string;
  position: number;
  properties: JsonRecord;
  content?: string;
  created_at?: string | undefined;
  updated_at?: string | undefined;
}

export interface NewFile {
  /** Its name in the import's folder, and its path in the media bucket. */
  staged: string;
  path: string;
  mimeType: string;
  size: number;
  aspectRatio?: number | undefined;
}

export interface NewRelation {
  id: string;
  from_database_id: string;
  from_property_id: string;
  to_database_id: string;
}

export interface NewLink {
  relation_id: string;
  from_page_id: string;
  to_page_id: string;
}

/** One side of a two-way relation. */
export interface RelationSide {
  database_id: string;
  property_id: string;
  reverse_id: string;
  reverse_name: string;
}

/** In the order in which they are stored. */
export interface Slice {
  files: NewFile[];
  blocks: NewBlock[];
  properties: SchemaProperty[];
  views: Array<{ id: string; database_id: string; config: JsonRecord }>;
  relations: NewRelation[];
  links: NewLink[];
  sides: RelationSide[];
}

export type Piece = { [Kind in keyof Slice]: { kind: Kind; record: Slice[Kind][number] } }[keyof Slice];

const MAX_RECORDS = 30;
const MAX_CHARACTERS = 150_000;
/** Pages that take long are kept at once: whatever is not in a slice yet is read again after an interruption. */
const MAX_MS = 5000;

const emptySlice = (): Slice => ({
  files: [],
  blocks: [],
  properties: [],
  views: [],
  relations: [],
  links: [],
  sides: [],
});

function addPiece<Kind extends keyof Slice>(
  slice: { [Key in Kind]: Slice[Key][number][] },
  kind: Kind,
  record: Slice[Kind][number],
) {
  slice[kind].push(record);
}

/** Skips the pieces that lie in the folder already, so an import that was cut off goes on after them. */
export async function* toSlices(pieces: AsyncIterable<Piece>, staging: Staging): AsyncGenerator<Slice> {
  let slice = emptySlice();
  let [records, characters, startedAt] = [0, 0, Date.now()];
  for await (const { kind, record } of pieces) {
    const isStaged = staging.isRepeating;
    staging.findings.pieces += 1;
    if (isStaged) continue;
    addPiece(slice, kind, record);
    records += 1;
    characters += JSON.stringify(record).length;
    if (records < MAX_RECORDS && characters < MAX_CHARACTERS && Date.now() - startedAt < MAX_MS) continue;
    yield slice;
    [slice, records, characters, startedAt] = [emptySlice(), 0, 0, Date.now()];
  }
  yield slice;
}
