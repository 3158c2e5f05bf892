/*
 * Serves the Mindras of a user: listing, creating, changing and deleting them, drafting one with a
 * model, and adding files. Bodies are checked by schemas that differ in which fields may be
 * missing, and `valuesOf` turns the result into the parameters shared by insert and update. The
 * queries run as the caller, and `findMindra` gives the single-Mindra routes their reply or a 404.
 * Requests may arrive twice, so creation, changes, deletion and uploads each have a way to handle
 * a repeat.
 */
import { Hono } from 'hono';
import { z } from 'zod';
import { generateUuid } from '../../../src/shared/ids';
import { storableText } from '../../../src/shared/storableJson';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { withUpload } from '../../http/uploads';
import { type ApiEnv, ApiFailure, wholeNumber } from '../frame';
import { parseBody } from '../parseBody';
import { addMindraFile, removeMindraFiles } from './mindraFiles';
import { generateStructured } from './models';

const MAX_UPLOAD_BYTES = 50 * MEGABYTE;

/**
 * The subquery refers to `mindras.id`, so a query using these columns must select from the table
 * without an alias. `jsonb_agg` gives null for no rows, hence the fallback to an empty list.
 */
const COLUMNS = `id, name, description, instructions, scopes, is_default as "isDefault", created_by, created_at, updated_at,
  (select coalesce(jsonb_agg(jsonb_build_object(
      'id', file.id, 'name', file.name, 'path', path, 'bucket', bucket, 'mimeType', mime_type, 'size', size,
      'uploadedAt', uploaded_at, 'uploadedBy', uploaded_by, 'excerpt', excerpt, 'extractionStatus', extraction_status,
      'chunkCount', chunk_count, 'retrievalMode', retrieval_mode) order by uploaded_at, file.id), '[]')
    from talvo_mindra.mindra_files file where file.mindra_id = mindras.id) as files`;

/**
 * Trimming comes first, so a text of spaces counts as blank where `min` is 1, and surrounding
 * spaces do not use up the maximum.
 */
const text = (min: number, max: number) =>
  z
    .string()
    .trim()
    .min(min, 'it must not be blank.')
    .max(max, `it may have at most ${max} characters.`)
    .transform(storableText);

const mindraFields = z.object({
  name: text(1, 200),
  description: text(0, 2000),
  instructions: text(1, 50_000),
  scopes: z.object({ app: z.boolean(), outlook: z.boolean() }).partial(),
});
/** What is not named stays as it is. */
const mindraChanges = mindraFields.partial();
/**
 * The request's id becomes the id of the row. A client that sends its own can repeat the request
 * without creating a second Mindra; otherwise each request gets a new one.
 */
const newMindra = mindraFields.partial({ description: true, scopes: true }).extend({
  request_id: z.uuid().default(generateUuid),
});

/**
 * The order must match `$1` to `$4` in both the insert and the update. Missing scopes become `{}`,
 * which changes nothing when merged with `||`.
 */
const valuesOf = ({ name, description, instructions, scopes = {} }: z.output<typeof mindraChanges>) => [
  name,
  description,
  instructions,
  JSON.stringify(scopes),
];

const profile = z.object({ name: z.string(), description: z.string(), instructions: z.string() });
const draftRequest = z.object({ prompt: text(1, 10_000), context: profile.partial().default({}) });

const DRAFT_INSTRUCTIONS = `Draft a reusable AI profile from the user's description. Give it a name of a few words, a \
description of one sentence, and instructions addressed to the assistant that cover tone, rules and context. Build on \
the current profile where it has content.`;

/**
 * Throws rather than returning nothing, so callers can use the result at once. Inside `asUser`, a
 * row that the caller may not see looks the same as one that does not exist.
 */
async function findMindra(sql: Sql, id: string) {
  const [mindra] = await sql.query<{ files: { path: string }[] }>(
    `select ${COLUMNS} from talvo_mindra.mindras where id = $1`,
    [id],
  );
  if (!mindra) throw new ApiFailure(404, 'This Mindra does not exist.', 'not_found');
  return mindra;
}

export function mindras(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>().basePath('/v1/mindras');
  const { database } = context;
  const read = (caller: Caller, id: string) => database.asUser(caller, (sql) => findMindra(sql, id));

  api.get('/', async (c) => {
    const offset = wholeNumber(c.req.query('offset'), 0, 0);
    // Without a limit this is null, and so is `null + 1` in the query, which Postgres takes as no
    // limit.
    const limit = c.req.query('limit') ? wholeNumber(c.req.query('limit'), 100, 1, 500) : null;
    // Only an explicit false hides a Mindra. With no scope given, or a scope that the row does not
    // mention, `->` yields null, which is distinct from false, so the row is kept.
    const rows = await database.asUser(c.get('caller'), (sql) =>
      sql.query(
        `select ${COLUMNS} from talvo_mindra.mindras where scopes -> $1::text is distinct from 'false'
         order by created_at desc, id limit $2::int + 1 offset $3`,
        [c.req.query('scope') ?? null, limit, offset],
      ),
    );
    // The query asks for one row more than the page holds. With a limit of 10, an eleventh row is
    // cut off here and shows up as `hasMore`; without a limit nothing is cut.
    const page = rows.slice(0, limit ?? undefined);
    return c.json({ mindras: page, hasMore: page.length < rows.length, nextOffset: offset + page.length });
  });

  api.post('/', async (c) => {
    const { request_id: id, ...fields } = await parseBody(c, newMindra);
    // Given scopes override the defaults key by key: `{"app": false}` is stored with `outlook`
    // still true.
    const mindra = await database.asUser(c.get('caller'), async (sql) => {
      // A request is sent again when its reply got lost.
      await sql.query(
        `insert into talvo_mindra.mindras (name, description, instructions, scopes, id)
         values ($1, coalesce($2, ''), $3, '{"app": true, "outlook": true}' || $4::jsonb, $5) on conflict (id) do nothing`,
        [...valuesOf(fields), id],
      );
      // Reading the row back serves both cases: a new Mindra, and the one that an earlier attempt
      // created.
      return findMindra(sql, id);
    });
    return c.json({ mindra }, 201);
  });

  api.put('/:id', async (c) => {
    const changes = await parseBody(c, mindraChanges);
    const update = async (sql: Sql) => {
      await sql.query(
        `update talvo_mindra.mindras set name = coalesce($1, name), description = coalesce($2, description),
           instructions = coalesce($3, instructions), scopes = scopes || $4::jsonb, updated_at = now() where id = $5`,
        [...valuesOf(changes), c.req.param('id')],
      );
      return findMindra(sql, c.req.param('id'));
    };
    // For a repeat, this callback reads the Mindra as it stands and does not apply the changes
    // again.
    const onRepeat = (sql: Sql) => findMindra(sql, c.req.param('id'));
    return c.json({ mindra: await database.asUser(c.get('caller'), update, { onRepeat }) });
  });

  api.delete('/:id', async (c) => {
    // The paths must be read before the delete, while the Mindra can still be found. A missing one
    // ends in a 404 before anything is deleted.
    const remove = async (sql: Sql) => {
      const { files } = await findMindra(sql, c.req.param('id'));
      await sql.query('delete from talvo_mindra.mindras where id = $1', [c.req.param('id')]);
      return files.map(({ path }) => path);
    };
    // The stored objects go only after the rows, so a failed delete leaves the files in place. A
    // repeat has no paths left to remove.
    const paths = await database.asUser(c.get('caller'), remove, { onRepeat: async () => [] });
    await removeMindraFiles(context, c.get('caller'), paths);
    return c.json({ success: true });
  });

  api.post('/generate-draft', async (c) => {
    const request = await parseBody(c, draftRequest);
    // The client's signal is passed on, so that the work can stop when the request is aborted.
    const draft = await generateStructured(context, c.get('caller'), {
      instructions: DRAFT_INSTRUCTIONS,
      prompt: `${request.prompt}\n\nCurrent profile: ${JSON.stringify(request.context)}`,
      schema: profile,
      purpose: 'Mindra draft',
      signal: c.req.raw.signal,
    });
    return c.json({ draft });
  });

  api.post('/:id/files', async (c) => {
    const caller = c.get('caller');
    const id = c.req.param('id');
    // Checked before the upload is taken in, so a missing Mindra is refused early.
    await read(caller, id);
    await withUpload(c, context, MAX_UPLOAD_BYTES, async (upload) => {
      const files = upload.files.filter(({ field }) => field === 'files');
      if (files.length === 0) throw new ApiFailure(400, 'Choose one or more files to upload.', 'no_files');
      try {
        // The file ids are the request's id and the position, such as "abc 0" and "abc 1". A
        // repeat must therefore send the same `request_id` and the same order of files; those
        // already stored are then skipped.
        const requestId = upload.fields.get('request_id') || generateUuid();
        for (const [index, file] of files.entries()) {
          await addMindraFile(context, caller, id, file, `${requestId} ${index}`);
        }
      } catch (error) {
        // A Mindra that was deleted meanwhile is reported as missing, not as forbidden.
        await read(caller, id);
        // Reached only when the Mindra still exists, as `read` throws its own 404 otherwise.
        throw error;
      }
    });
    return c.json({ mindra: await read(caller, id) });
  });

  return api;
}
