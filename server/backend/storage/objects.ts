/*
 * Keeps a stored file in two places: its contents in the data directory, and a row in
 * `storage.objects` that maps bucket and path to the version naming those contents. Saving writes
 * the contents before the row, while replacing and deleting remove contents after the row has
 * changed, so that a row does not point at contents already gone. Functions that take a caller
 * query as that user; public and signed reads query as the service, so their own conditions decide
 * who may read.
 */
import { copyFile, link, mkdir, open } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { generateUuid } from '../../../src/shared/ids';
import type { ServerContext } from '../../context';
import {
  type Caller,
  databaseFault,
  InterruptedError,
  LOOK_UPS,
  TransactionTimeoutError,
} from '../../database/database';
import { Refusal } from '../../http/refusal';
import type { UploadedFile } from '../../http/uploads';
import { removeLargeFile, writeLargeFile } from '../../largeFiles';

export class StorageFailure extends Refusal {
  override name = 'StorageFailure';
}

export const notFound = () => new StorageFailure(404, 'not_found', 'The resource was not found');

export interface StoredObject {
  id: string;
  bucket_id: string;
  name: string;
  version: string;
  metadata: { size: number; mimetype: string; cacheControl: string; eTag: string };
  created_at: string;
  updated_at: string;
  last_accessed_at: string;
}

export interface NewObject {
  /** An uploaded file stays where it is for the rest of its request; it is linked, not copied. */
  content: Readable | UploadedFile;
  type: string;
  cacheControl: string;
  /**
   * When false, a path that is already taken ends in the 409 of `failureOf`.
   */
  replace: boolean;
}

/** What may stand in a path; the path names a row, never a file on the disk. */
export function checkPath(path: string): void {
  // Empty parts are refused too, so `a//b`, `/a` and `a/` all fail: each splits into a list that
  // holds an empty string.
  const parts = path.split('/');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to refuse
  const unsafe = /[\u0000-\u001f\u007f\\]/.test(path);
  if (unsafe || path.length > 1024 || parts.some((part) => part === '' || part === '.' || part === '..')) {
    throw new StorageFailure(400, 'InvalidKey', `Invalid key: ${path}`);
  }
}

/**
 * Each save has a fresh version, so new contents never overwrite the old ones, which stay readable
 * until the row has changed.
 */
export const fileOf = ({ dataDir }: ServerContext, { version }: { version: string }) => join(dataDir, 'files', version);

/**
 * Translates PostgreSQL's codes: 42501 is a missing privilege, 23505 a broken unique constraint,
 * 23503 a broken foreign key, here a bucket that does not exist. Other errors pass through
 * unchanged.
 */
function failureOf(error: unknown): unknown {
  const fault = databaseFault(error);
  if (fault?.code === '42501') return new StorageFailure(403, 'Unauthorized', fault.message);
  if (fault?.code === '23505') return new StorageFailure(409, 'Duplicate', 'The resource already exists');
  if (fault?.code === '23503') return new StorageFailure(404, 'Bucket not found', 'Bucket not found');
  return error;
}

/** Stores a file in a caller's folder: the contents first, then the row that makes them findable. */
export async function saveObject(
  context: ServerContext,
  caller: Caller,
  bucket: string,
  path: string,
  { content, type, cacheControl, replace }: NewObject,
): Promise<StoredObject> {
  checkPath(path);
  if (!context.disk.hasRoom('user', 0, caller.userId)) throw context.disk.refusal();
  const version = generateUuid();
  const file = fileOf(context, { version });
  await mkdir(join(context.dataDir, 'files'), { recursive: true, mode: 0o700 });
  try {
    if (content instanceof Readable) await pipeline(content, writeLargeFile(file));
    // Not every file system has hard links.
    else await link(content.path, file).catch(() => copyFile(content.path, file));
    // The contents are flushed to the disk before the row is written; otherwise a crash could
    // leave a row whose file is incomplete. The size is read from the written file, and the nested
    // `finally` closes it even if reading the size or flushing fails.
    const written = await open(file, 'r+');
    const { size } = await written.stat().finally(() => written.sync().finally(() => written.close()));
    const metadata = { size, mimetype: type, cacheControl, eTag: `"${version}"` };
    const { stored, replaced } = await context.database.asUser(caller, async (sql) => {
      // `returning *` shows only the new version, so the old row is read first, to know which
      // contents to remove. The lock keeps another transaction from changing that row in between.
      const [previous] = replace
        ? await sql.query<StoredObject>('select * from storage.objects where bucket_id = $1 and name = $2 for update', [
            bucket,
            path,
          ])
        : [];
      const [stored] = await sql.query<StoredObject>(
        `insert into storage.objects (bucket_id, name, version, metadata) values ($1, $2, $3, $4)
         ${replace ? 'on conflict (bucket_id, name) do update set version = excluded.version, metadata = excluded.metadata, updated_at = now()' : ''}
         returning *`,
        [bucket, path, version, metadata],
      );
      if (!stored) throw new Error('The file was not stored.');
      return { stored, replaced: previous };
    });
    // Only after the transaction: if it had rolled back, the row would still need the old
    // contents.
    if (replaced) await removeLargeFile(fileOf(context, replaced));
    return stored;
  } catch (error) {
    // After these two errors the row may have been committed all the same, so the new contents
    // stay. After others they are removed.
    const mayBeStored = error instanceof InterruptedError || error instanceof TransactionTimeoutError;
    if (!mayBeStored) await removeLargeFile(file);
    throw failureOf(error);
  }
}

/** A file that the caller may read. */
export async function findObject(
  { database }: ServerContext,
  caller: Caller,
  bucket: string,
  path: string,
): Promise<StoredObject> {
  // The query has no condition on the user; `asUser` brings the caller's rights. A missing row and
  // one hidden from the caller give the same 404.
  const [found] = await database.asUser(caller, (sql) =>
    sql.query<StoredObject>('select * from storage.objects where bucket_id = $1 and name = $2', [bucket, path]),
  );
  if (!found) throw notFound();
  return found;
}

/** A file that anybody may read: one of a public bucket. */
export async function findPublicObject(
  { database }: ServerContext,
  bucket: string,
  path: string,
): Promise<StoredObject> {
  // Runs without a user, so `bucket.public` in the query is what keeps private files out.
  const [found] = await database.asService(
    (sql) =>
      sql.query<StoredObject>(
        `select object.* from storage.objects object join storage.buckets bucket on bucket.id = object.bucket_id
       where bucket.public and bucket_id = $1 and object.name = $2`,
        [bucket, path],
      ),
    LOOK_UPS,
  );
  if (!found) throw notFound();
  return found;
}

/**
 * Deletes the rows in one statement, then the contents of the rows that came back. Paths without a
 * deleted row are simply absent from the result, and an empty list deletes nothing.
 */
export async function removeObjects(
  context: ServerContext,
  caller: Caller,
  bucket: string,
  paths: string[],
): Promise<StoredObject[]> {
  const removed = await context.database.asUser({ ...caller, onlyDeletes: true }, (sql) =>
    sql.query<StoredObject>(
      'delete from storage.objects where bucket_id = $1 and name = any ($2::text[]) returning *',
      [bucket, paths],
    ),
  );
  await Promise.all(removed.map((object) => removeLargeFile(fileOf(context, object))));
  return removed;
}

/** Nobody needs a longer one: the client signs a file again whenever it shows it. */
const LONGEST_SIGNED_SECONDS = 7 * 24 * 3600;

/**
 * A token that opens a file for whoever has it: `/object/sign/<bucket>/<path>?token=<token>`. It ends after the asked
 * time, a week at most, and with the session or the API key that it was made with.
 */
export async function signObject(
  context: ServerContext,
  caller: Caller,
  bucket: string,
  path: string,
  seconds: number,
): Promise<string> {
  // Also catches NaN, which the routes pass on when `expiresIn` is missing or not a number.
  if (!Number.isInteger(seconds) || seconds <= 0) {
    throw new StorageFailure(400, 'invalid_expiry', 'expiresIn must be a whole number of seconds');
  }
  // The caller's right to read is checked here, because whoever opens the address later is not
  // checked as a user.
  await findObject(context, caller, bucket, path);
  const claims = {
    purpose: 'file',
    url: `${bucket}/${path}`,
    session_id: caller.sessionId,
    api_key_id: caller.apiKeyId,
  };
  // Longer times are shortened, not refused: 30 days, 2592000 seconds, become 604800.
  return context.tokens.sign(claims, Math.min(seconds, LONGEST_SIGNED_SECONDS));
}

/**
 * Checks the token against the asked bucket and path, then loads the row as the service, together
 * with whether the session or API key behind the token still exists and is not revoked.
 */
export async function findSignedObject(
  { database, tokens }: ServerContext,
  bucket: string,
  path: string,
  token: string,
): Promise<StoredObject> {
  const ended = new StorageFailure(400, 'InvalidJWT', 'This signed address is not valid or has ended.');
  const claims = await tokens.verify(token);
  if (claims?.purpose !== 'file' || claims.url !== `${bucket}/${path}`) throw ended;
  // A claim that is absent becomes null, and `id = null` matches no row, so only the session or
  // key that signed can keep the address open.
  const [object] = await database.asService(
    (sql) =>
      sql.query<StoredObject & { is_open: boolean }>(
        `select *, exists (select from auth.sessions where id = $3)
         or exists (select from talvo_mindra.api_keys where id = $4 and revoked_at is null) as is_open
       from storage.objects where bucket_id = $1 and name = $2`,
        [bucket, path, claims.session_id ?? null, claims.api_key_id ?? null],
      ),
    LOOK_UPS,
  );
  if (!object) throw notFound();
  if (!object.is_open) throw ended;
  return object;
}

/**
 * A column name cannot be a query parameter and is written into the SQL text, so only these names
 * may get there.
 */
const SORTS = new Set(['name', 'created_at', 'updated_at', 'last_accessed_at']);

export interface Listing {
  folder: string;
  search: string;
  limit: number;
  offset: number;
  sort: { column: string; descending: boolean };
}

/** What lies directly in a folder: files with their facts, folders with their names only. */
export async function listObjects(
  { database }: ServerContext,
  caller: Caller,
  bucket: string,
  { folder, search, limit, offset, sort }: Listing,
) {
  if (!SORTS.has(sort.column)) throw new StorageFailure(400, 'InvalidSort', `Unknown sort column: ${sort.column}`);
  // `/photos/2024//` becomes `photos/2024`. The lookbehind lets the trailing match begin only at
  // the first slash of a run, which avoids repeated scans of long runs.
  const prefix = folder.replace(/^\/+|(?<!\/)\/+$/g, '');
  // The closing slash keeps folder `a` from matching `ab/x.png`. At the top the start is empty,
  // and all names in the bucket match.
  const start = prefix === '' ? '' : `${prefix}/`;
  const direction = sort.descending ? 'desc' : 'asc';
  // For folder `a`, the names `a/b.png`, `a/c/d.png` and `a/c/e.png` leave `b.png`, `c/d.png` and
  // `c/e.png`: one file, and one folder `c` after `distinct`. Limit and offset count these merged
  // entries. Folders have no dates, so sorting by date puts them last in both directions.
  return database.asUser(caller, (sql) =>
    sql.query(
      `with below as (
         select object.*, substr(name, length($2) + 1) as rest from storage.objects object
         where bucket_id = $1 and starts_with(name, $2)
       ), entries as (
         select rest as name, id, created_at, updated_at, last_accessed_at, metadata
         from below where strpos(rest, '/') = 0
         union all
         select distinct split_part(rest, '/', 1), null::uuid, null::timestamptz, null::timestamptz, null::timestamptz, null::jsonb
         from below where strpos(rest, '/') > 0
       )
       select * from entries where strpos(lower(name), lower($3)) > 0
       order by ${sort.column} ${direction} nulls last, name limit $4 offset $5`,
      [bucket, start, search, limit, offset],
    ),
  );
}
