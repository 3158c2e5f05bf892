import { Hono } from 'hono';
import { parseBlockList } from '../../../src/shared/blockContent';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { mergePageChildrenIntoContent, toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import { textDigest } from '../../../src/shared/textDigest';
import type { ServerContext } from '../../context';
import type { Caller, Database, Sql } from '../../database/database';
import { bodyLimit } from '../../http/body';
import { MAX_PAGE_BYTES, pageTooLong } from '../../http/jsonShape';
import { sendPage } from '../../http/longReply';
import { runBounded } from '../../workers/runBounded';
import { copyDatabases, createBlocksIn } from '../databases/databaseCopies';
import { copyRelationLinks } from '../databases/relationProperties';
import { withFreeUniqueIds } from '../databases/uniqueIds';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { copyReminders } from '../reminders/copyReminders';
import { remindOfSavedDates } from '../reminders/dateReminders';
import { applyBlockChanges, lockSeveralPages, readBlockChanges } from './blockChanges';
import { BLOCK_COLUMNS, PAGE_COLUMNS, toPage } from './blockRecords';
import { findMentionsToCopy, mentionCopying } from './copyMentions';
import { createOnce } from './createOnce';
import { beginDeletion, deleteBlocks, isLargeDeletion } from './deleteBlocks';
import { HOME_REFUSAL, rescueHome } from './home';
import { type PreparedTexts, prepareTexts, readTextBeside } from './inlineDatabases';
import { listPages } from './listPages';
import { mergeLastText } from './mergeLastText';
import { moveSubpages, subpageMoving } from './moveSubpages';
import { applyPageChange, keepOthersWords, toRuns } from './pageChanges';
import { isSyncedBlock } from './syncedBlocks';
import { blocksBeside } from './textBeside';

const CONFLICT = 'block_update_conflict';
const isConflict = (error: unknown) => error instanceof ApiFailure && error.code === CONFLICT;
/** Others may store more of the page while texts are merged. */
const MOST_MERGES = 5;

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
    const { page, ...details } = await database.asUser(c.get('caller'), async (sql) => ({
      trashed_with: await findTrashedAncestor(sql, id),
      page: await findPage(sql, id),
      children: withChildren ? await findChildren(sql, id) : undefined,
    }));
    return sendPage(c, { ...toPage(page), ...details });
  });

  api.post('/v1/pages', async (c) => {
    const body = await readBody(c);
    const caller = c.get('caller');
    const mentions = await findMentionsToCopy(database, caller, copiedPageOf(body), body.content);
    const page = await database.asUser(caller, (sql) =>
      createOnce(sql, body.request_id, () => createPage(sql, body, caller, context.now(), mentions)),
    );
    return sendPage(c, toPage(page), 201);
  });

  api.put('/v1/pages/:id', async (c) => {
    const patch = await readBody(c);
    const caller = c.get('caller');
    // An editor that has just sent the text has no use for it in the reply.
    const preferences = (c.req.header('Prefer') ?? '').split(/,\s*/);
    const isMinimal = preferences.includes('return=minimal');
    const id = c.req.param('id');
    const { parent } = readPlace(patch);
    const texts = parent === undefined ? undefined : await prepareTexts(database, caller, id, parent);
    const save = (request: JsonRecord) =>
      database.asUser(
        caller,
        async (sql) => {
          const columns = isMinimal ? BLOCK_COLUMNS : PAGE_COLUMNS;
          const page = await updatePage(sql, id, request, caller, context.now(), columns, texts);
          const changed = asRecord(page.type === 'database_row' ? request.properties : request.metadata);
          await remindOfSavedDates(context, sql, page, {
            changed,
            timezone: request.reminder_timezone,
            isPicked: true,
          });
          return page;
        },
        { isSave: true },
      );
    const merge = () => mergeWithStored(database, caller, id, patch);
    const saved = await saveMerged(patch, save, merge).catch((error: unknown) => {
      // Browsers note a status of 409 as an error, also where the editor expects it and merges the texts.
      if (isConflict(error) && preferences.includes('conflict=reply')) return null;
      throw error;
    });
    if (!saved) return c.json({ code: CONFLICT });
    const page = isMinimal ? toListedPage(saved) : toPage(saved);
    return sendPage(c, { ...page, ...(patch.block_changes ? { block_changes_saved: true } : null) });
  });

  api.delete('/v1/pages/:id', async (c) => {
    const id = c.req.param('id');
    const permanent = c.req.query('permanent') === 'true';
    const caller = c.get('caller');
    // An editor asks for this when a database's block was removed. Another window may have saved it back meanwhile.
    const unlessShown = !permanent && c.req.query('unless_shown') === 'true';
    const texts = unlessShown ? await prepareTexts(database, caller, id, null) : undefined;
    const result = await database.asUser(caller, async (sql) => {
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
        await sql.query('update talvo_mindra.blocks set in_trash = true, last_edited_by = auth.uid() where id = $1', [
          id,
        ]);
        // A window that read the page just before still shows the database below its text, and follows a new revision.
        if (page.parent_id && !page.in_trash && text && text.others !== '[]') {
          await updatePage(sql, page.parent_id, { content: text.others }, caller, context.now());
        }
        return 'deleted';
      }
      await keepTrashedSubpages(sql, id);
      // Everything else below the page, and all that belongs to it, goes with it.
      const isLarge = await isLargeDeletion(sql, [id]);
      if (isLarge) await beginDeletion(sql, caller, id, context.now());
      else await sql.query('delete from talvo_mindra.blocks where id = $1', [id]);
      return isLarge ? 'begun' : 'deleted';
    });
    if (result === 'begun') await deleteBlocks(database, caller, [id]);
    return c.json({ success: result !== 'kept', id });
  });

  return api;
}

export async function findPage(sql: Sql, id: string, columns = PAGE_COLUMNS): Promise<BlockRecord> {
  const [page] = await sql.query<BlockRecord>(`select ${columns} from talvo_mindra.blocks where id = $1`, [id]);
  if (!page) throw new ApiFailure(404, 'This page does not exist, or you have no access to it.', 'not_found');
  return page;
}

/** The pages below one that went to the trash by themselves stay there by themselves: people look for them there. */
async function keepTrashedSubpages(sql: Sql, id: string): Promise<void> {
  await sql.query(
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

/** The outermost page in the trash among a page and its ancestors. */
async function findTrashedAncestor(sql: Sql, id: string): Promise<string | undefined> {
  const [found] = await sql.query<{ id: string }>(
    `with recursive above as (
       select id, parent_id, in_trash, 0 as step from talvo_mindra.blocks where id = $1
       union all
       select block.id, block.parent_id, block.in_trash, step + 1
         from talvo_mindra.blocks block join above on block.id = above.parent_id where step < 1000
     ) select id from above where in_trash order by step desc limit 1`,
    [id],
  );
  return found?.id;
}

/** The content blocks that are rows of their own, oldest first. Pages and rows below the page are no part of its text. */
export function findChildren(sql: Sql, id: string): Promise<BlockRecord[]> {
  return sql.query<BlockRecord>(
    `select ${BLOCK_COLUMNS}, case when type <> 'database' then content end as content from talvo_mindra.blocks
     where parent_id = $1 and type not in ('page', 'database_row') and not in_trash and not archived
     order by created_at, position, id`,
    [id],
  );
}

/** The JSON text of a page's blocks, as a request brings it; undefined when it brings none. */
function bodyText(content: unknown): string | undefined {
  const text =
    typeof content === 'string' ? storableText(content) : Array.isArray(content) ? storedJson(content) : undefined;
  if (text !== undefined && Buffer.byteLength(text) > MAX_PAGE_BYTES) throw pageTooLong();
  return text;
}

/** Where a request puts a page. Both spellings of the keys are in use; null means the top level or no teamspace. */
function readPlace(body: JsonRecord): { parent?: string | null; teamspace?: string | null } {
  const read = (...keys: string[]) => {
    const key = keys.find((name) => name in body);
    return key === undefined || body[key] === undefined ? undefined : nonEmptyText(body[key]);
  };
  return { parent: read('parent_id', 'parentId'), teamspace: read('teamspace_id', 'teamspaceId') };
}

/** The room that is left between two neighbors. */
const POSITION_STEP = 1000;

/** The id of the page that a new one is a copy of. */
const copiedPageOf = ({ properties, metadata }: JsonRecord): string | null =>
  nonEmptyText(asRecord(asRecord(properties).metadata).duplicated_from) ??
  nonEmptyText(asRecord(metadata).duplicated_from);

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
  const { _copyOf, ...given } = applyPageChange({
    type,
    stored: {},
    patch: body,
    editor: editorName(caller),
    now,
  }).properties;
  const properties = type === 'database_row' && databaseId ? await withFreeUniqueIds(sql, databaseId, given) : given;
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
      bodyText(body.content) ?? null,
    ],
  );
  if (!page) throw new Error('The new page was not stored.');
  if (type === 'database' && typeof _copyOf === 'string') await copyDatabases(sql, { [_copyOf]: page.id });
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

const editorName = (caller: Caller) => caller.email ?? caller.userId;

export async function updatePage(
  sql: Sql,
  id: string,
  patch: JsonRecord,
  caller: Caller,
  now: Date,
  columns = BLOCK_COLUMNS,
  texts?: PreparedTexts,
): Promise<BlockRecord> {
  const blockChanges = patch.block_changes ? readBlockChanges(patch.block_changes) : null;
  const content = bodyText(patch.content);
  const { parent, teamspace } = readPlace(patch);
  if (parent !== undefined || blockChanges?.upsert.some(isSyncedBlock)) await lockSeveralPages(sql, caller.userId);
  if (parent !== undefined) await lockPagesAround(sql, id, parent);
  const [stored] = await sql.query<BlockRecord>(
    `select ${BLOCK_COLUMNS} from talvo_mindra.blocks where id = $1 for no key update`,
    [id],
    { prepared: true },
  );
  if (!stored) throw new ApiFailure(404, 'This page does not exist, or you have no access to it.', 'not_found');
  const expected = nonEmptyText(patch.expected_updated_at);
  const isExpected = !expected || Date.parse(expected) === Date.parse(stored.updated_at);
  if (!isExpected && !(await holdsText(sql, id, patch.expected_texts))) {
    throw new ApiFailure(409, 'This page has changed since you loaded it. Reload it and try again.', CONFLICT);
  }

  const type = nonEmptyText(patch.type) ?? stored.type;
  const named = type === 'database_row' ? await withTitleAsValue(sql, stored.database_id, patch) : patch;
  // A script can store any JSON value there.
  const before = asRecord(stored.properties);
  const { properties, changedFields } = applyPageChange({
    type,
    // An icon stored in the `icon` column moves into the properties.
    stored: stored.icon ? { ...before, icon: stored.icon } : before,
    patch: named.typed_over ? keepOthersWords(before, named) : named,
    editor: editorName(caller),
    now,
  });
  const changedElsewhere = blockChanges ? await applyBlockChanges(sql, id, blockChanges) : [];
  for (const block of changedElsewhere) await savePageAround(sql, block, caller, now);
  const { parentId, teamspaceId } = await resolveMove(sql, stored, patch);

  const [page] = await sql.query<BlockRecord>(
    `update talvo_mindra.blocks set
       type = $2, parent_id = $3, teamspace_id = $4, database_id = $5, position = $6, properties = $7::jsonb, icon = null,
       content = case when $8 then $9 else content end,
       last_edited_by = case when $10 then auth.uid() else last_edited_by end
     where id = $1 returning ${columns}`,
    [
      id,
      type,
      parentId,
      teamspaceId,
      'database_id' in patch ? nonEmptyText(patch.database_id) : stored.database_id,
      typeof patch.position === 'number' ? patch.position : stored.position,
      storedJson(properties),
      content !== undefined,
      content ?? null,
      changedFields.length > 0,
    ],
    { prepared: true },
  );
  if (!page) throw new ApiFailure(404, 'This page does not exist, or you have no access to it.', 'not_found');
  if (teamspaceId !== stored.teamspace_id) await moveSubpages(sql, id);
  // It may be there since an earlier try that broke off before everything below it had followed.
  else if (parent !== undefined || teamspace !== undefined) await subpageMoving.resume(sql, { pageId: id });
  if (stored.type === 'database' && parent !== undefined) {
    if (stored.parent_id && parentId !== stored.parent_id)
      await takeOutOfText(sql, stored.parent_id, id, caller, now, texts);
    await addToText(sql, page, caller, now, texts);
  }
  return page;
}

/** A row keeps its title among its values, under the id that the title has in its database. */
async function withTitleAsValue(sql: Sql, databaseId: string | null, patch: JsonRecord): Promise<JsonRecord> {
  if (typeof patch.title !== 'string') return patch;
  const [property] = await sql.query<{ id: string }>(
    `select property_id as id from talvo_mindra.database_schemas
     where database_id = $1 and 'title' in (property_type, property_id) order by property_position, property_id limit 1`,
    [databaseId],
  );
  if (!property || property.id === 'title') return patch;
  const { title, ...rest } = patch;
  const { title: origin, ...typedOver } = asRecord(patch.typed_over);
  return {
    ...rest,
    properties: { [property.id]: toRuns(patch.title), ...asRecord(patch.properties) },
    ...(patch.typed_over !== undefined && { typed_over: { ...typedOver, [property.id]: origin } }),
  };
}

/** Saves a patch; where others have stored something since it was begun, what `merge` makes of both, if anything. */
async function saveMerged(
  patch: JsonRecord,
  save: (patch: JsonRecord) => Promise<BlockRecord>,
  merge: () => Promise<JsonRecord | null>,
): Promise<BlockRecord> {
  let next = patch;
  for (let merges = 0; ; merges += 1) {
    try {
      return await save(next);
    } catch (error) {
      const merged = isConflict(error) && merges < MOST_MERGES ? await merge() : null;
      if (!merged) throw error;
      next = merged;
    }
  }
}

/** The last text of a window that is gone, on top of what is stored now. No transaction stays open meanwhile. */
async function mergeWithStored(database: Database, caller: Caller, id: string, patch: JsonRecord) {
  if (!patch.text_base) return null;
  const { page, rows } = await database.asUser(caller, async (sql) => ({
    page: toPage(await findPage(sql, id)),
    rows: await findChildren(sql, id),
  }));
  const changes = patch.block_changes ? readBlockChanges(patch.block_changes) : null;
  const merged = await runBounded(caller.userId, 'mergeLastText', mergeLastText, patch, page, rows, changes);
  if (!merged) return null;
  const { content, blockChanges } = merged;
  return { ...patch, content, block_changes: blockChanges, expected_updated_at: page.updated_at, expected_texts: null };
}

/** A window that closes sends its last text beside earlier saves of its own, which may have been stored meanwhile. */
async function holdsText(sql: Sql, id: string, digests: unknown): Promise<boolean> {
  if (!Array.isArray(digests)) return false;
  const [page] = await sql.query<BlockRecord>(`select ${PAGE_COLUMNS} from talvo_mindra.blocks where id = $1`, [id]);
  return page !== undefined && digests.includes(textDigest(toPage(page).content));
}

/** A page is saved together with its databases: whoever moves one of them locks the pages first, too. */
async function lockPagesAround(sql: Sql, databaseId: string, target: string | null): Promise<void> {
  await sql.query(
    `select from talvo_mindra.blocks where id in (
       select unnest(array[parent_id, $2]) from talvo_mindra.blocks where id = $1 and type = 'database')
     order by id for no key update`,
    [databaseId, target],
  );
}

/**
 * An inline database that has moved away must not stay in the old page's text: whoever deletes it there deletes it
 * everywhere. Open windows can show it although the text does not name it, and follow a new revision.
 */
async function takeOutOfText(
  sql: Sql,
  pageId: string,
  databaseId: string,
  caller: Caller,
  now: Date,
  texts?: PreparedTexts,
): Promise<void> {
  const text = await readTextBeside(sql, pageId, databaseId, texts);
  if (!text) return;
  // Columns hold their blocks in rows of their own, too.
  const upsert = (await findChildren(sql, pageId)).flatMap(({ id, type, properties }) => {
    const children = blocksBeside(parseBlockList(properties.children), databaseId);
    return children ? [{ id, type, properties: { ...properties, children } }] : [];
  });
  const blank = [{ id: generateUuid(), type: 'paragraph', children: [{ text: '' }] }];
  const content = text.others === '[]' ? blank : text.others;
  await updatePage(sql, pageId, { content, block_changes: { upsert, remove: [] } }, caller, now);
}

/** Whoever has the new page open sees the database at once, too. */
async function addToText(
  sql: Sql,
  database: BlockRecord,
  caller: Caller,
  now: Date,
  texts?: PreparedTexts,
): Promise<void> {
  const text = await readTextBeside(sql, database.parent_id, database.id, texts);
  // Text of a form that holds no blocks would be lost.
  if (!database.parent_id || !text?.isBlockList || text.heldDatabase) return;
  const { content: own } = mergePageChildrenIntoContent(toPage({ ...database, content: '[]' }), [database]);
  const content = text.others === '[]' ? own : `${text.others.slice(0, -1)},${own?.slice(1)}`;
  await updatePage(sql, database.parent_id, { content }, caller, now);
}

/** A new revision of the block's page: its open editors follow, and a save that has not seen the change is refused. */
async function savePageAround(sql: Sql, block: BlockRecord, caller: Caller, now: Date): Promise<void> {
  const [page] = await sql.query<BlockRecord>(
    `select ${PAGE_COLUMNS} from talvo_mindra.blocks where id = $1 for no key update`,
    [block.parent_id],
  );
  if (!page) return;
  const { content } = mergePageChildrenIntoContent(toPage(page), [block]);
  await updatePage(sql, page.id, { content }, caller, now);
}

/** A page that moves below another one joins its teamspace, unless the request names one. */
async function resolveMove(sql: Sql, stored: BlockRecord, patch: JsonRecord) {
  const place = readPlace(patch);
  const parentId = place.parent === undefined ? stored.parent_id : place.parent;
  const teamspaceId = place.teamspace === undefined ? stored.teamspace_id : place.teamspace;
  if (!parentId || parentId === stored.parent_id) return { parentId, teamspaceId };

  const above = await sql.query<{ id: string; teamspace_id: string | null }>(
    `with recursive above as (
       select id, parent_id, teamspace_id, 0 as step from talvo_mindra.blocks where id = $1
       union all
       select block.id, block.parent_id, block.teamspace_id, step + 1
         from talvo_mindra.blocks block join above on block.id = above.parent_id where step < 1000
     ) select id, teamspace_id from above order by step`,
    [parentId],
  );
  if (!above[0]) throw new ApiFailure(404, 'The page that should hold this one does not exist.', 'parent_not_found');
  if (above.some((page) => page.id === stored.id)) {
    throw new ApiFailure(400, 'A page cannot be moved into itself or one of its subpages.', 'invalid_move');
  }
  return { parentId, teamspaceId: place.teamspace === undefined ? above[0].teamspace_id : teamspaceId };
}
