import {
  addSave,
  lastSaveOf,
  mayReplace,
  readSaveName,
  readSaves,
  type SaveName,
} from '../../../src/shared/blocks/saveNames';
import { generateUuid } from '../../../src/shared/ids';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { mergePageChildrenIntoContent } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { textDigest } from '../../../src/shared/textDigest';
import type { ServerContext } from '../../context';
import type { Caller, Database, Sql } from '../../database/database';
import { slicedTask } from '../../jobs/slicedTask';
import { runBounded } from '../../workers/runBounded';
import { withoutStored } from '../earlierChanges';
import { ApiFailure } from '../frame';
import { remindOfSavedDates } from '../reminders/dateReminders';
import { applyBlockChanges, type BlockChanges, lockSeveralPages, readBlockChanges } from './blockChanges';
import {
  BLOCK_COLUMNS,
  CHANGED_MS_AGO,
  findChildren,
  findLineage,
  findPage,
  PAGE_COLUMNS,
  pageNotFound,
  toPage,
} from './blockRecords';
import { type PreparedTexts, prepareTexts, readTextBeside } from './inlineDatabases';
import { mergeLastText } from './mergeLastText';
import { moveSubpages, subpageMoving } from './moveSubpages';
import { applyPageChange, bodyText, keepOthersWords, readPlace, toRuns } from './pageChanges';
import { findSyncedBlocks, isSyncedBlock, spreadSyncedBlocks } from './syncedBlocks';

export const CONFLICT = 'block_update_conflict';
export const isConflict = (error: unknown) => error instanceof ApiFailure && error.code === CONFLICT;
/** Others may store more of the page while texts are merged. */
const MOST_MERGES = 5;

/** Who writes, and when. */
interface Edit {
  caller: Caller;
  now: Date;
}

/** What a request changes of a page. */
interface PageSave extends ReturnType<typeof readPlace> {
  patch: JsonRecord;
  content: string | undefined;
  /** Names the save of a text, and the one that the text was made from. */
  name: SaveName | null;
  from: SaveName | null;
  blockChanges: BlockChanges | null;
  /** Of the pages that a database leaves and joins. */
  texts?: PreparedTexts;
  /** What is given back of the page. */
  columns: string;
}

/**
 * Saves what a request changes of a page. Where others were faster, the last text of a window that is gone is laid
 * together with theirs, and saved again.
 */
export async function savePage(
  context: ServerContext,
  caller: Caller,
  id: string,
  { sent_in, ...request }: JsonRecord,
  columns: string,
): Promise<BlockRecord> {
  const { database } = context;
  const unsaved = sent_in ? await database.asUser(caller, (sql) => withoutStored(sql, request, sent_in)) : request;
  let patch = unsaved;
  for (let merges = 0; ; merges += 1) {
    const save = readSave(patch, columns);
    if (save.parent !== undefined) save.texts = await prepareTexts(database, caller, id, save.parent);
    try {
      return await database.asUser(
        caller,
        async (sql) => {
          const page = await updatePage(sql, id, save, { caller, now: context.now() });
          await remindOfSavedDates(context, sql, page, {
            changed: asRecord(page.type === 'database_row' ? patch.properties : patch.metadata),
            timezone: patch.reminder_timezone,
            isPicked: true,
          });
          return page;
        },
        { isSave: true, onRepeat: (sql) => findPage(sql, id, columns) },
      );
    } catch (error) {
      const merged =
        isConflict(error) && merges < MOST_MERGES ? await mergeWithStored(database, caller, id, unsaved) : null;
      if (!merged) throw error;
      patch = merged;
    }
  }
}

/** Done before the transaction: a text can hold 16 MB. */
export const readSave = (patch: JsonRecord, columns = BLOCK_COLUMNS): PageSave => ({
  patch,
  columns,
  ...readPlace(patch),
  content: bodyText(patch.content),
  name: readSaveName(patch.save),
  from: readSaveName(patch.text_from),
  blockChanges: patch.block_changes ? readBlockChanges(patch.block_changes) : null,
});

/** Writes a page with its blocks, and what follows from that on other pages, in the caller's transaction. */
export async function updatePage(sql: Sql, id: string, save: PageSave, edit: Edit): Promise<BlockRecord> {
  const { patch, name, from, blockChanges, parent, teamspace, texts } = save;
  // Without them, the rows follow the text.
  const mayChangeSynced = blockChanges
    ? blockChanges.upsert.some(isSyncedBlock)
    : !name && save.content?.includes('synced_block');
  if (parent !== undefined || mayChangeSynced) await lockSeveralPages(sql, edit.caller.userId);
  if (parent !== undefined) await lockPagesAround(sql, id, parent);
  const stored = await lockPage(sql, id);
  const saves = readSaves(stored.saves);
  // Browsers repeat a request by themselves when the connection closes without an answer.
  if (name && lastSaveOf(saves, name[0]) === name[1]) return findPage(sql, id, save.columns);
  const expected = nonEmptyText(patch.expected_updated_at);
  const isExpected = name
    ? mayReplace(saves, name, from)
    : !expected || Date.parse(expected) === Date.parse(stored.updated_at);
  if (!isExpected && !(await holdsText(sql, id, patch.expected_texts))) {
    throw new ApiFailure(409, 'This page has changed since you loaded it. Reload it and try again.', CONFLICT);
  }

  if (blockChanges) await writeCopies(sql, await applyBlockChanges(sql, id, blockChanges), edit);
  const synced = mayChangeSynced && !blockChanges ? await findSyncedBlocks(sql, id) : [];
  const place = await findPlace(sql, stored, save);
  const page = await storePage(sql, { ...stored, ...place }, save, edit);
  if (synced.length > 0) {
    const followed = await findSyncedBlocks(sql, id);
    await writeCopies(sql, await spreadSyncedBlocks(sql, id, followed, synced), edit);
  }

  if (place.teamspace_id !== stored.teamspace_id) await moveSubpages(sql, id);
  // It may be there since an earlier try that broke off before everything below it had followed.
  else if (parent !== undefined || teamspace !== undefined) await subpageMoving.resume(sql, { pageId: id });
  if (stored.type === 'database' && parent !== undefined) {
    if (stored.parent_id && place.parent_id !== stored.parent_id)
      await takeOutOfText(sql, stored.parent_id, id, edit, texts);
    await addToText(sql, page, edit, texts);
  }
  return page;
}

/** A new revision of a page's text: open editors follow it, and a save that has not seen it is refused. */
export async function writeText(sql: Sql, id: string, content: unknown, edit: Edit): Promise<void> {
  await storePage(sql, await lockPage(sql, id), readSave({ content }), edit);
}

async function lockPage(sql: Sql, id: string): Promise<BlockRecord> {
  const [page] = await sql.query<BlockRecord>(
    `select ${BLOCK_COLUMNS}, saves, ${CHANGED_MS_AGO} from talvo_mindra.blocks where id = $1 for no key update`,
    [id],
    { prepared: true },
  );
  if (!page) throw pageNotFound();
  return page;
}

/** Writes the fields and the text of a locked page, and notes in its history what has changed. */
async function storePage(
  sql: Sql,
  stored: BlockRecord,
  { patch, content, name, columns }: PageSave,
  { caller, now }: Edit,
): Promise<BlockRecord> {
  const type = nonEmptyText(patch.type) ?? stored.type;
  const named = type === 'database_row' ? await withTitleAsValue(sql, stored.database_id, patch) : patch;
  // A script can store any JSON value there.
  const before = asRecord(stored.properties);
  const { properties, changedFields } = applyPageChange({
    type,
    // An icon stored in the `icon` column moves into the properties.
    stored: stored.icon ? { ...before, icon: stored.icon } : before,
    patch: named.typed_over ? keepOthersWords(before, named, stored.changed_ms_ago) : named,
    editor: caller.email ?? caller.userId,
    now,
  });
  const [page] = await sql.query<BlockRecord>(
    `update talvo_mindra.blocks set
       type = $2, parent_id = $3, teamspace_id = $4, database_id = $5, position = $6, properties = $7::jsonb, icon = null,
       content = case when $8 then $9 else content end,
       last_edited_by = case when $10 then auth.uid() else last_edited_by end, saves = coalesce($11::jsonb, saves)
     where id = $1 returning ${columns}`,
    [
      stored.id,
      type,
      stored.parent_id,
      stored.teamspace_id,
      'database_id' in patch ? nonEmptyText(patch.database_id) : stored.database_id,
      typeof patch.position === 'number' ? patch.position : stored.position,
      storedJson(properties),
      content !== undefined,
      content ?? null,
      changedFields.length > 0,
      content === undefined ? null : JSON.stringify(nameSaves(stored, name, patch.is_merged === true)),
    ],
    { prepared: true, isAskedFor: true },
  );
  if (!page) throw pageNotFound();
  return page;
}

/**
 * A text without a name, or laid together with that of others, is not the one that any window has. Open windows read it,
 * also where only the rows around it have changed.
 */
function nameSaves({ saves }: BlockRecord, name: SaveName | null, isMerged: boolean): SaveName[] {
  const named = name ? addSave(readSaves(saves), name) : readSaves(saves);
  return name && !isMerged ? named : addSave(named, ['', Date.now() * 1000]);
}

/** The pages with copies of synced blocks follow these. */
async function writeCopies(sql: Sql, copies: BlockRecord[], { caller, now }: Edit): Promise<void> {
  const { userId, email } = caller;
  await copyWriting.start(
    sql,
    copies.map(({ id }) => id),
    { caller: { userId, email }, now: now.toISOString() },
  );
}

/** Writes changed copies of synced blocks into the texts of their pages, few at once: there can be hundreds, all long. */
export const copyWriting = slicedTask<{ caller: Pick<Caller, 'userId' | 'email'>; now: string }>(
  'write-synced-copies',
  [
    async (sql, ids, { caller, now }) => {
      const blocks = await sql.query<BlockRecord>(
        `select ${BLOCK_COLUMNS} from talvo_mindra.blocks where id = any($1::text[])`,
        [ids],
      );
      for (const block of blocks) {
        const [page] = await sql.query<BlockRecord>(
          `select ${PAGE_COLUMNS}, saves from talvo_mindra.blocks where id = $1 for no key update`,
          [block.parent_id],
        );
        if (!page) continue;
        const { content } = mergePageChildrenIntoContent(toPage(page), [block]);
        await storePage(sql, page, readSave({ content }), { caller, now: new Date(now) });
      }
    },
  ],
  4,
);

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

/** A page is saved together with its databases: whoever moves one of them locks the pages first, too. */
async function lockPagesAround(sql: Sql, databaseId: string, target: string | null): Promise<void> {
  await sql.query(
    `select from talvo_mindra.blocks where id in (
       select unnest(array[parent_id, $2]) from talvo_mindra.blocks where id = $1 and type = 'database')
     order by id for no key update`,
    [databaseId, target],
  );
}

/** A page that moves below another one joins its teamspace, unless the request names one. */
async function findPlace(
  sql: Sql,
  stored: BlockRecord,
  { parent, teamspace }: PageSave,
): Promise<Pick<BlockRecord, 'parent_id' | 'teamspace_id'>> {
  const parent_id = parent === undefined ? stored.parent_id : parent;
  const teamspace_id = teamspace === undefined ? stored.teamspace_id : teamspace;
  if (!parent_id || parent_id === stored.parent_id) return { parent_id, teamspace_id };

  const above = await findLineage(sql, parent_id);
  if (!above[0]) throw new ApiFailure(404, 'The page that should hold this one does not exist.', 'parent_not_found');
  if (above.some((page) => page.id === stored.id)) {
    throw new ApiFailure(400, 'A page cannot be moved into itself or one of its subpages.', 'invalid_move');
  }
  // Nobody would see it there, and it would go when the trash is emptied.
  if (!stored.in_trash && above.some((page) => page.in_trash)) {
    throw new ApiFailure(409, 'A page cannot be moved into one that is in the trash.', 'in_trash');
  }
  return { parent_id, teamspace_id: teamspace === undefined ? above[0].teamspace_id : teamspace };
}

/**
 * An inline database that has moved away must not stay in the old page's text: whoever deletes it there deletes it
 * everywhere. Open windows can show it although the text does not name it, and follow a new revision.
 */
async function takeOutOfText(sql: Sql, pageId: string, databaseId: string, edit: Edit, texts?: PreparedTexts) {
  const text = await readTextBeside(sql, pageId, databaseId, texts);
  if (!text) return;
  const blank = [{ id: generateUuid(), type: 'paragraph', children: [{ text: '' }] }];
  await writeText(sql, pageId, text.others === '[]' ? blank : text.others, edit);
}

/** Whoever has the new page open sees the database at once, too. */
async function addToText(sql: Sql, database: BlockRecord, edit: Edit, texts?: PreparedTexts): Promise<void> {
  const text = await readTextBeside(sql, database.parent_id, database.id, texts);
  // Text of a form that holds no blocks would be lost.
  if (!database.parent_id || !text?.isBlockList || text.heldDatabase) return;
  const { content: own } = mergePageChildrenIntoContent(toPage({ ...database, content: '[]' }), [database]);
  const content = text.others === '[]' ? own : `${text.others.slice(0, -1)},${own?.slice(1)}`;
  await writeText(sql, database.parent_id, content, edit);
}

/** Earlier versions of the editor, on some phones, name no saves, but the texts that the page may hold. */
async function holdsText(sql: Sql, id: string, digests: unknown): Promise<boolean> {
  if (!Array.isArray(digests)) return false;
  const [page] = await sql.query<BlockRecord>(`select ${PAGE_COLUMNS} from talvo_mindra.blocks where id = $1`, [id]);
  return page !== undefined && digests.includes(textDigest(toPage(page).content));
}

/** The last text of a window that is gone, on top of what is stored now. No transaction stays open meanwhile. */
async function mergeWithStored(database: Database, caller: Caller, id: string, patch: JsonRecord) {
  if (!patch.text_base) return null;
  const { stored, rows } = await database.asUser(caller, async (sql) => ({
    stored: await findPage(sql, id, `${PAGE_COLUMNS}, saves, ${CHANGED_MS_AGO}`),
    rows: await findChildren(sql, id),
  }));
  const { changed_ms_ago } = stored;
  const [page, saves] = [{ ...toPage(stored), changed_ms_ago }, readSaves(stored.saves)];
  const merged = await runBounded(caller.userId, 'mergeLastText', mergeLastText, patch, page, rows, saves);
  if (!merged) return null;
  const { content, blockChanges } = merged;
  return {
    ...patch,
    ...{ content, block_changes: blockChanges, is_merged: true },
    ...{ expected_updated_at: page.updated_at, expected_texts: null, text_from: saves[0] },
  };
}
