/*
 * Stores a file uploaded to a Mindra and makes its text searchable. The text is first read in a
 * worker, then the bytes go to object storage, then a row claims the file's id. Only the upload
 * that wins the id goes on to write passages and mark the file as indexed; any other takes its
 * stored object away again.
 */
import { generateUuid } from '../../../src/shared/ids';
import { storableText } from '../../../src/shared/storableJson';
import { removeObjects, saveObject } from '../../backend/storage/objects';
import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import type { UploadedFile } from '../../http/uploads';
import { runInWorker } from '../../workers/runInWorker';
import type readMindraFile from './readMindraFile.worker';
import type { FileFormat } from './readMindraFile.worker';

const BUCKET = 'talvo-mindra-media';
const READ_TIMEOUT_MS = 60_000;
/** Passages are indexed in slices, so that a page's save never waits for a long file. */
const PASSAGES_PER_INSERT = 25;
const EXCERPT_LENGTH = 280;

/**
 * The name's ending or the media type may settle the format, except for docx, which goes by its
 * ending. Null means that no reader is tried.
 */
function formatOf({ name, type }: UploadedFile): FileFormat | null {
  if (/\.pdf$/i.test(name) || type === 'application/pdf') return 'pdf';
  if (/\.docx$/i.test(name)) return 'docx';
  return /\.(txt|md|markdown|csv|tsv)$/i.test(name) || /^text\/(plain|markdown|csv)$/.test(type) ? 'text' : null;
}

/** A file that cannot be read has no passages, and is stored only. */
async function readPassages(context: ServerContext, { userId }: Caller, file: UploadedFile): Promise<string[]> {
  const format = formatOf(file);
  if (!format) return [];
  const options = { userId, timeoutMs: READ_TIMEOUT_MS, ownProcess: true };
  return runInWorker<typeof readMindraFile>('readMindraFile', [file.path, format], options).catch((error: unknown) => {
    context.log.warn('A Mindra file could not be read', { format, reason: String(error) });
    return [];
  });
}

export async function removeMindraFiles(context: ServerContext, caller: Caller, paths: string[]): Promise<void> {
  await removeObjects(context, caller, BUCKET, paths);
}

/** `id` stays the same when the upload is sent again because its reply got lost. */
export async function addMindraFile(
  context: ServerContext,
  caller: Caller,
  mindraId: string,
  file: UploadedFile,
  id: string,
) {
  const query = (text: string, params: unknown[]) => context.database.asUser(caller, (sql) => sql.query(text, params));
  // The path is new on every attempt, unlike `id`, so a repeated upload cannot touch the object of
  // the first.
  const path = `${caller.userId}/mindras/${generateUuid()}`;
  const passages = await readPassages(context, caller, file);
  await saveObject(context, caller, BUCKET, path, {
    content: file,
    type: file.type,
    cacheControl: 'no-cache',
    replace: false,
  });
  // Stays false both when the insert throws and when the id is already taken, so in either case
  // the `finally` below removes the object just saved, which no row points to.
  let isStored = false;
  try {
    const stored = await query(
      `insert into talvo_mindra.mindra_files (id, mindra_id, name, path, mime_type, size) values ($1, $2, $3, $4, $5, $6)
       on conflict (id) do nothing returning id`,
      [id, mindraId, storableText(file.name) || 'Untitled file', path, file.type, file.size],
    );
    isStored = stored.length > 0;
  } finally {
    if (!isStored) await removeMindraFiles(context, caller, [path]);
  }
  // A repeat stops here, since indexing it would add the same passages twice.
  if (!isStored || passages.length === 0) return;
  // Ordinality counts from 1, so the first slice fills places 1 to 25 and the second, with a start
  // of 25, goes on at 26.
  for (let start = 0; start < passages.length; start += PASSAGES_PER_INSERT) {
    await query(
      `insert into talvo_mindra.mindra_chunks (file_id, place, content)
       select $1, $2::int + place, content from unnest($3::text[]) with ordinality passage (content, place)`,
      [id, start, passages.slice(start, start + PASSAGES_PER_INSERT)],
    );
  }
  // This comes after the last slice, so a file is not marked as indexed while passages are still
  // being added.
  await query(
    `update talvo_mindra.mindra_files
     set extraction_status = 'indexed', retrieval_mode = 'lexical', chunk_count = $2, excerpt = left($3, $4)
     where id = $1`,
    [id, passages.length, passages[0], EXCERPT_LENGTH],
  );
}
