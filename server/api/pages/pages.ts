import { Hono } from 'hono';
import { isBlankPage, prepareBlocks } from '../../../src/shared/blocks/pageBlocks';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { extractTitle, isUntitledTitle } from '../../../src/shared/titles';
import type { ServerContext } from '../../context';
import type { Caller, Sql } from '../../database/database';
import { bodyLimit, MEGABYTE } from '../../http/body';
import { MAX_PAGE_BYTES } from '../../http/jsonShape';
import { sendLongPage, sendPage } from '../../http/longReply';
import { accountMemory } from '../../shares/held';
import { copyDatabases, createBlocksIn } from '../databases/databaseCopies';
import { copyRelationLinks } from '../databases/relationProperties';
import { withoutUniqueIds, withUniqueIds } from '../databases/uniqueIds';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { copyReminders } from '../reminders/copyReminders';
import { remindOfTemplateDates } from '../reminders/dateReminders';
import {
  BLOCK_COLUMNS,
  CHANGED_MS_AGO,
  findChildren,
  findLineage,
  findPage,
  PAGE_COLUMNS,
  toPage,
} from './blockRecords';
import { findMentionsToCopy, mentionCopying } from './copyMentions';
import { createOnce } from './createOnce';
import { beginDeletion, deleteBlocks, findBegun, isLargeDeletion } from './deleteBlocks';
import { HOME_REFUSAL, rescueHome } from './home';
import { prepareTexts, readTextBeside } from './inlineDatabases';
import { listPages } from './listPages';
import { moveAlong } from './moveSubpages';
import { applyPageChange, bodyText, findOvertakenFields, readPlace } from './pageChanges';
import { CONFLICT, isConflict, readSave, savePage, updatePage, writeText } from './savePage';
import { findRowTemplate, type TemplateSource, withTemplateText } from './templateSource';

/** Longer texts wait until there is room for them in memory. */
const LONG_TEXT_BYTES = 2 * MEGABYTE;
const TEXT_UNLESS_LONG = `case when octet_length(content) <= ${LONG_TEXT_BYTES} then content end as content,
  octet_length(content) as bytes`;

const EDITED_COLUMNS = `${PAGE_COLUMNS}, saves`;

/** No text that is longer holds one empty line alone. */
const LONGEST_BLANK = 1000;
const isStillBlank = ({ content }: BlockRecord) =>
  typeof content !== 'string' || (content.length < LONGEST_BLANK && isBlankPage(prepareBlocks(content)));

export function pages(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  // A body of 16 MB grows when its quotation marks are escaped in a request.
  api.use('/v1/pages/*', bodyLimit(3 * MAX_PAGE_BYTES));

  api.get('/v1/pages', async (c) => {
    const list = await listPages(database, c.get('caller'), c.req.query());
    // Saves a second query to find out whether there are more.
    if (list.isEnd) c.header('X-TalvoMindra-List-End', 'true');
    return c.body(list.pages, 200, { 'Content-Type': 'application/json' });
  });

  api.get('/v1/pages/share-capabilities', (c) =>
    c.json({ create_request_replay: true, conditional_content_update: true }),
  );

  api.get('/v1/pages/:id', async (c) => {
    const id = c.req.param('id');
    const withChildren = c.req.query('include')?.split(',').includes('children') ?? false;
    const caller = c.get('caller');
    const read = async (columns: string) => {
      const { page, ...details } = await database.asUser(caller, async (sql) => ({
        trashed_with: (await findLineage(sql, id)).findLast(({ in_trash }) => in_trash)?.id,
        page: await findPage<BlockRecord & { bytes?: number }>(sql, id, columns),
        children: withChildren ? await findChildren(sql, id) : undefined,
      }));
      // An editor also needs to know whose words the text holds, and how old they are.
      const more = withChildren ? { ...details, saves: page.saves, changed_ms_ago: page.changed_ms_ago } : details;
      return { page: { ...toPage(page), ...more }, bytes: page.bytes ?? 0 };
    };
    const { page, bytes } = await read(`${BLOCK_COLUMNS}, saves, ${CHANGED_MS_AGO}, ${TEXT_UNLESS_LONG}`);
    if (bytes <= LONG_TEXT_BYTES) return sendPage(c, page);
    // Its text is there several times while it is sent.
    const memory = await accountMemory.holdSoon(caller.userId, 4 * bytes);
    try {
      return await sendLongPage(c, context, (await read(`${EDITED_COLUMNS}, ${CHANGED_MS_AGO}`)).page);
    } finally {
      memory.release();
    }
  });

  api.post('/v1/pages', async (c) => {
    const body = await readBody(c);
    const caller = c.get('caller');
    const mentions = await findMentionsToCopy(database, caller, copiedPageOf(body), body.content);
    const edit = { caller, now: context.now() };
    const page = await database.asUser(caller, async (sql) => {
      const created = await createOnce(sql, body.request_id, async () => {
        const made = await createPage(sql, body, caller, edit.now, mentions);
        if (body.from_default_template === true) await remindOfTemplateDates(context, sql, made);
        return made;
      });
      const typed = await findTypedSince(sql, created, body);
      return typed ? updatePage(sql, created.id, readSave(typed, PAGE_COLUMNS), edit) : created;
    });
    return sendPage(c, toPage(page), 201);
  });

  api.put('/v1/pages/:id', async (c) => {
    const patch = await readBody(c);
    // An editor that has just sent the text has no use for it in the reply.
    const preferences = (c.req.header('Prefer') ?? '').split(/,\s*/);
    const isMinimal = preferences.includes('return=minimal');
    const columns = isMinimal ? `${BLOCK_COLUMNS}, saves` : EDITED_COLUMNS;
    const saved = await savePage(context, c.get('caller'), c.req.param('id'), patch, columns).catch((error) => {
      // Browsers note a status of 409 as an error, also where the editor expects it and merges the texts.
      if (isConflict(error) && preferences.includes('conflict=reply')) return null;
      throw error;
    });
    if (!saved) return c.json({ code: CONFLICT });
    const page = isMinimal ? toListedPage(saved) : toPage(saved);
    const overtaken = patch.typed_over ? findOvertakenFields(patch, page) : [];
    return sendPage(c, {
      ...page,
      ...(overtaken.length > 0 && { overtaken }),
      ...(patch.block_changes ? { block_changes_saved: true } : null),
      ...(patch.save ? { saves: saved.saves } : null),
    });
  });

  api.delete('/v1/pages/:id', async (c) => {
    const id = c.req.param('id');
    const permanent = c.req.query('permanent') === 'true';
    const caller = c.get('caller');
    // An editor asks for this when a database's block was removed. Another window may have saved it back meanwhile.
    const unlessShown = !permanent && c.req.query('unless_shown') === 'true';
    const texts = unlessShown ? await prepareTexts(database, caller, id, null) : undefined;
    const remove = async (sql: Sql) => {
      // Nobody may restore the page between the question whether it is in the trash and its deletion.
      if (permanent) await sql.query('select id from talvo_mindra.blocks where id = $1 for update', [id]);
      const page = await findPage(sql, id, BLOCK_COLUMNS);
      if (asRecord(page.properties.metadata).is_talvodocs_home === true) {
        throw new ApiFailure(400, HOME_REFUSAL, 'home_database');
      }
      // Whoever empties the trash may look at an old list of it, and somebody writes in the page again.
      if (c.req.query('only_from_trash') === 'true' && !page.in_trash) {
        throw new ApiFailure(409, 'This page is no longer in the trash.', 'not_in_trash');
      }
      if (!permanent) {
        const text = unlessShown ? await readTextBeside(sql, page.parent_id, id, texts) : null;
        if (text?.heldDatabase) return 'kept';
        await rescueHome(sql, id);
        await sql.query(
          'update talvo_mindra.blocks set in_trash = true, last_edited_by = auth.uid() where id = $1',
          [id],
          { isAskedFor: true },
        );
        // A window that read the page just before still shows the database below its text, and follows a new revision.
        if (page.parent_id && !page.in_trash && text && text.others !== '[]') {
          await writeText(sql, page.parent_id, text.others, { caller, now: context.now() });
        }
        return 'deleted';
      }
      await keepTrashedSubpages(sql, id);
      // Everything else below the page, and all that belongs to it, goes with it.
      const isLarge = await isLargeDeletion(sql, [id]);
      if (isLarge) return beginDeletion(sql, caller, id, context.now());
      await sql.query('delete from talvo_mindra.blocks where id = $1', [id]);
      return 'deleted';
    };
    const onRepeat = async (sql: Sql) => {
      // A large deletion may still run, or have ended with the server: it is taken up as it was meant.
      if (permanent) return (await findBegun(sql, caller, id)) ?? 'deleted';
      const shown = await sql.query('select from talvo_mindra.blocks where id = $1 and not in_trash', [id]);
      return unlessShown && shown.length > 0 ? 'kept' : 'deleted';
    };
    const result = await database.asUser(caller, remove, { onRepeat });
    if (typeof result !== 'string') {
      await deleteBlocks(database, caller, [id], result);
      const left = await database.asUser(caller, (sql) =>
        sql.query('select from talvo_mindra.blocks where id = $1', [id]),
      );
      const message = 'This page or something below it was changed while it was being deleted, so that was kept.';
      if (left.length > 0) throw new ApiFailure(409, message, 'changed_meanwhile');
    }
    return c.json({ success: result !== 'kept', id });
  });

  return api;
}

/**
 * The pages below one that went to the trash by themselves stay there by themselves: people look for them there. One that is
 * just being deleted, too, as by whoever empties the trash, was not written in by that.
 */
async function keepTrashedSubpages(sql: Sql, id: string): Promise<void> {
  await moveAlong(
    sql,
    `with recursive above as (
       select id as page, parent_id, 0 as step from talvo_mindra.blocks
         where in_trash and type in ('page', 'database') and parent_id is not null and id <> $1
       union all
       select page, block.parent_id, step + 1
         from above join talvo_mindra.blocks block on block.id = above.parent_id
         where block.id <> $1 and not block.in_trash and step < 1000)
     update talvo_mindra.blocks set parent_id = null where id in (select page from above where parent_id = $1)`,
    [id],
  );
}

/** The room that is left between two neighbors. */
const POSITION_STEP = 1000;

/** Copies of a text differ in their ids alone. */
const textOf = (blocks: unknown): string => JSON.stringify(blocks, (key, value) => (key === 'id' ? undefined : value));

/**
 * A window that closes repeats its request with the name and the text that were typed since. They count where nobody has
 * written in the page meanwhile: it has no name and text yet, or those of its template.
 */
async function findTypedSince(sql: Sql, page: BlockRecord, body: JsonRecord): Promise<JsonRecord | null> {
  const title = extractTitle(page);
  if (isUntitledTitle(nonEmptyText(body.title)) || title === body.title) return null;
  const template = page.database_id ? await findRowTemplate(sql, page.database_id, body) : undefined;
  if (!isUntitledTitle(title) && !(template && title === extractTitle(template))) return null;
  const isAsMade = isStillBlank(page) || (template && textOf(prepareBlocks(page.content)) === textOf(template.blocks));
  return { title: body.title, ...(isAsMade && { content: withTemplateText(body.content, template) }) };
}

/** The id of the page that a new one is a copy of. */
const copiedPageOf = ({ properties, metadata }: JsonRecord): string | null =>
  nonEmptyText(asRecord(asRecord(properties).metadata).duplicated_from) ??
  nonEmptyText(asRecord(metadata).duplicated_from);

/** The values of a new row, which win over those of its template. */
async function overTemplate(
  sql: Sql,
  databaseId: string,
  { metadata, ...values }: JsonRecord,
  template: TemplateSource | undefined,
): Promise<JsonRecord> {
  const base = template ? await withoutUniqueIds(sql, databaseId, template.properties) : {};
  const about = { ...asRecord(base.metadata), ...asRecord(metadata) };
  return { ...base, ...values, ...(Object.keys(about).length > 0 && { metadata: about }) };
}

export async function createPage(
  sql: Sql,
  body: JsonRecord,
  caller: Caller,
  now: Date,
  mentions: string[] = [],
): Promise<BlockRecord> {
  const type = nonEmptyText(body.type) ?? 'page';
  const place = readPlace(body);
  const parent = place.parent ?? (type === 'database_row' ? nonEmptyText(body.database_id) : null);
  const [above] = parent
    ? await sql.query<Pick<BlockRecord, 'type' | 'teamspace_id'>>(
        'select type, teamspace_id from talvo_mindra.blocks where id = $1',
        [parent],
      )
    : [];
  if (parent && !above)
    throw new ApiFailure(404, 'The page that should hold this one does not exist.', 'parent_not_found');
  const teamspace = place.teamspace === undefined ? (above?.teamspace_id ?? null) : place.teamspace;
  const databaseId =
    nonEmptyText(body.database_id) ?? (type === 'database_row' && above?.type === 'database' ? parent : null);
  const isRow = type === 'database_row' && databaseId !== null;
  const template = isRow ? await findRowTemplate(sql, databaseId, body) : undefined;
  const { title: _placeholder, ...unnamed } = body;
  const { _copyOf, ...given } = applyPageChange({
    type,
    stored: {},
    patch: template && isUntitledTitle(nonEmptyText(body.title)) ? unnamed : body,
    editor: caller.email ?? caller.userId,
    now,
  }).properties;
  const properties = isRow
    ? await withUniqueIds(sql, databaseId, await overTemplate(sql, databaseId, given, template))
    : given;
  if (!('title' in properties)) properties.title = 'Untitled';

  const [page] = await sql.query<BlockRecord>(
    `insert into talvo_mindra.blocks (type, parent_id, database_id, teamspace_id, position, properties, content)
     values ($1, $2, $3, $4, $5, $6::jsonb, $7) returning ${PAGE_COLUMNS}`,
    [
      type,
      parent,
      databaseId,
      teamspace,
      typeof body.position === 'number' ? body.position : await firstPosition(sql, type, parent, teamspace),
      storedJson(properties),
      bodyText(withTemplateText(body.content, template)) ?? null,
    ],
  );
  if (!page) throw new Error('The new page was not stored.');
  if (type === 'database' && typeof _copyOf === 'string') await copyDatabases(sql, { [_copyOf]: page.id });
  if (template?.linksOf) await copyRelationLinks(sql, template.linksOf, [page.id]);
  const sourceId = copiedPageOf(body);
  if (sourceId) {
    await copyReminders(sql, new Map([[sourceId, page.id]]));
    await copyRelationLinks(sql, sourceId, [page.id]);
    await mentionCopying.start(sql, mentions, { mentionsOf: page.id });
  }
  await createBlocksIn(sql, page);
  return page;
}

/** Before its siblings, where it is seen at once, and where it stays. Rows keep the order of their table. */
export async function firstPosition(sql: Sql, type: string, parent: string | null, teamspace: string | null) {
  if (type !== 'page' && type !== 'database') return null;
  const [first] = await sql.query<{ position: number | null }>(
    `select min(coalesce(position, 0)) as position from talvo_mindra.blocks
     where ${parent ? 'parent_id = $1' : 'parent_id is null and $1::text is null'} and teamspace_id is not distinct from $2
       and type in ('page', 'database') and not in_trash and not archived`,
    [parent, teamspace],
  );
  return (first?.position ?? POSITION_STEP) - POSITION_STEP;
}
