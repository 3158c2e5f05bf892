/*
 * Serves the routes that list, store, use, apply, set as default and delete templates, which are
 * ordinary rows of the blocks table with a mark in their metadata. Making a template and making a
 * page from one end in the same `createFromTemplate`; they differ in the source handed to it and
 * in whether its metadata carries the mark. Applying instead merges a source into an existing
 * page. Each route works as its caller within one `asUser` call, and `createOnce` keeps repeated
 * requests from creating or applying twice.
 */
import { Hono } from 'hono';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { toListedPage } from '../../../src/shared/pageRecords';
import type { BlockRecord, JsonRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { extractTitleFromProperties, UNTITLED } from '../../../src/shared/titles';
import type { ServerContext } from '../../context';
import type { Sql } from '../../database/database';
import { createBlocksIn } from '../databases/databaseCopies';
import { copyRelationLinks } from '../databases/relationProperties';
import { withoutUniqueIds, withUniqueIds } from '../databases/uniqueIds';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { BLOCK_COLUMNS, findPage, PAGE_COLUMNS, toPage } from './blockRecords';
import { BUILT_IN_TEMPLATES } from './builtInTemplates';
import { createOnce } from './createOnce';
import { toRuns } from './pageChanges';
import { copyDatabaseSetup, readBlocks } from './pageCopies';
import { firstPosition } from './pages';
import { readTemplateSource, type TemplateSource } from './templateSource';

/**
 * `#>>` yields text, so the JSON value true is compared with 'true', and a row without the mark
 * yields null and drops out. Deleting spells out the mark alone, so it also reaches templates in
 * the trash.
 */
const IS_TEMPLATE = `properties #>> '{metadata,is_template}' = 'true' and not in_trash and not archived`;

export function templates(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();
  const { database } = context;

  api.get('/v1/templates', async (c) => {
    const databaseId = c.req.query('databaseId');
    // A null `$1` selects templates other than row templates; a database id selects just the row
    // templates of that database. The id settles the order of equal creation times.
    const stored = await database.asUser(c.get('caller'), (sql) =>
      sql.query<BlockRecord>(
        `select ${BLOCK_COLUMNS} from talvo_mindra.blocks where ${IS_TEMPLATE}
           and case when $1::text is null then type <> 'database_row' else type = 'database_row' and database_id = $1 end
         order by created_at desc, id`,
        [databaseId ?? null],
      ),
    );
    return c.json([...stored.map(toListedPage), ...(databaseId ? [] : BUILT_IN_TEMPLATES.map(toTemplateRecord))]);
  });

  api.post('/v1/templates', async (c) => {
    const body = await readBody(c);
    const template = await database.asUser(c.get('caller'), (sql) =>
      createOnce(sql, body.request_id, () => createTemplate(sql, body)),
    );
    return c.json(toPage(template), 201);
  });

  api.post('/v1/templates/:id/instantiate', async (c) => {
    const body = await readBody(c);
    const [id, parentId] = [nonEmptyText(body.id), nonEmptyText(body.parentId)];
    const page = await database.asUser(c.get('caller'), (sql) =>
      // A client that names the new page may ask again after a lost answer.
      createOnce(sql, id, async () =>
        createFromTemplate(sql, await readTemplateSource(sql, c.req.param('id')), parentId, id),
      ),
    );
    return c.json(toPage(page), 201);
  });

  api.post('/v1/templates/:id/apply/:pageId', async (c) => {
    const { id, pageId } = c.req.param();
    const { request_id } = await readBody(c);
    // Applying appends blocks, so a repeat without `createOnce` would add the template's text
    // twice.
    const apply = async (sql: Sql) => {
      const source = await readTemplateSource(sql, id);
      // Nobody may save the page between the reading of its text and the writing of the new one.
      await sql.query('select from talvo_mindra.blocks where id = $1 for no key update', [pageId]);
      // The page is read only now, under the lock. Read earlier, its text could be replaced by
      // another save, which the update would then overwrite.
      return applyTemplate(sql, source, await findPage(sql, pageId));
    };
    const page = await database.asUser(c.get('caller'), (sql) => createOnce(sql, request_id, () => apply(sql)));
    return c.json(toPage(page));
  });

  api.post('/v1/templates/:id/create-template', async (c) => {
    const { request_id } = await readBody(c);
    const create = async (sql: Sql) => {
      const source = await readTemplateSource(sql, c.req.param('id'));
      const metadata = { ...asRecord(source.properties.metadata), is_template: true };
      // Passing the source's database keeps a row's template in the same database as the row. The
      // source itself is left unchanged.
      return createFromTemplate(sql, { ...source, properties: { ...source.properties, metadata } }, source.databaseId);
    };
    const template = await database.asUser(c.get('caller'), (sql) => createOnce(sql, request_id, () => create(sql)));
    return c.json(toPage(template), 201);
  });

  api.post('/v1/templates/:id/set-default', async (c) => {
    const { databaseId } = await readBody(c);
    const id = c.req.param('id');
    await database.asUser(c.get('caller'), async (sql) => {
      const template = await findPage(sql, id);
      if (!template.database_id || template.database_id !== databaseId) {
        throw new ApiFailure(400, 'This template belongs to another database.', 'other_database');
      }
      // Writes only rows whose mark changes, a missing mark counting as false. If 'Idea' is the
      // default and 'Bug' is chosen, those two are updated and other templates stay untouched.
      // `jsonb_set` would not create a missing metadata object, but `IS_TEMPLATE` already requires
      // one.
      await sql.query(
        `update talvo_mindra.blocks set
           properties = jsonb_set(properties, '{metadata,is_default}', to_jsonb(id = $2))
         where database_id = $1 and type = 'database_row' and ${IS_TEMPLATE}
           and coalesce(properties #>> '{metadata,is_default}', 'false') <> (id = $2)::text`,
        [databaseId, id],
      );
      // The choice is kept twice, as a mark on the template and as an id on the database, so both
      // must change in the same `asUser` call.
      await rememberDefault(sql, template.database_id, id);
    });
    return c.json({ success: true, id });
  });

  api.delete('/v1/templates/:id', async (c) => {
    const id = c.req.param('id');
    const remove = async (sql: Sql) => {
      const [deleted] = await sql.query<BlockRecord>(
        `delete from talvo_mindra.blocks where id = $1 and properties #>> '{metadata,is_template}' = 'true'
         returning database_id, properties`,
        [id],
      );
      if (!deleted) throw new ApiFailure(404, 'This template does not exist.', 'not_found');
      // Deleting a template that is not the default must leave the database's reference alone,
      // since it names another one.
      if (deleted.database_id && asRecord(deleted.properties.metadata).is_default === true) {
        await rememberDefault(sql, deleted.database_id, null);
      }
    };
    await database.asUser(c.get('caller'), remove, { onRepeat: async () => {} });
    return c.json({ success: true });
  });

  return api;
}

function toTemplateRecord({ id, title, icon, category, description, tags }: (typeof BUILT_IN_TEMPLATES)[number]) {
  return { id, type: 'page', title, properties: { title, icon, metadata: { category, description, tags } } };
}

/**
 * Merges one key into the database's metadata and keeps the others; the `coalesce` covers a
 * database without metadata. A null id is stored as JSON null, so the key remains.
 */
async function rememberDefault(sql: Sql, databaseId: string, templateId: string | null): Promise<void> {
  await sql.query(
    `update talvo_mindra.blocks set properties = properties || jsonb_build_object('metadata',
       coalesce(properties -> 'metadata', '{}') || jsonb_build_object('default_template_id', $2::text)) where id = $1`,
    [databaseId, templateId],
  );
}

/** A template's descriptive texts are stored in its metadata, where the gallery reads them. */
async function createTemplate(sql: Sql, body: JsonRecord): Promise<BlockRecord> {
  const type = nonEmptyText(body.template_type) ?? 'page';
  const databaseId = type === 'database_row' ? nonEmptyText(body.database_id) : null;
  const given = asRecord(body.properties);
  const name = nonEmptyText(body.name) ?? extractTitleFromProperties(given);
  // Only keys that were sent are taken, so an absent one does not overwrite the same key in the
  // given metadata.
  const about = Object.fromEntries(
    ['description', 'category', 'tags', 'starter_data', 'preview_blocks']
      .filter((key) => body[key] !== undefined)
      .map((key) => [key, body[key]]),
  );
  // Later spreads win: the title and icon replace those in the given properties, and `is_template`
  // comes last so that the request cannot switch it off. A row's title is stored as text runs,
  // another page's as plain text.
  return createFromTemplate(
    sql,
    {
      type,
      databaseId,
      properties: {
        ...given,
        title: type === 'database_row' ? toRuns(name) : name,
        ...(body.icon ? { icon: body.icon } : {}),
        metadata: { ...asRecord(given.metadata), ...about, is_template: true },
      },
      blocks: Array.isArray(body.content) ? body.content : [],
    },
    databaseId,
  );
}

async function createFromTemplate(
  sql: Sql,
  source: TemplateSource,
  parentId: string | null,
  id: string | null = null,
): Promise<BlockRecord> {
  const isRow = source.type === 'database_row';
  // For a row, `parentId` means the database; without it the row goes to the template's own. The
  // database then serves as the row's parent too.
  const databaseId = isRow ? (parentId ?? source.databaseId) : null;
  const parent = databaseId ?? parentId;
  const [above] = parent
    ? await sql.query<Pick<BlockRecord, 'teamspace_id'>>('select teamspace_id from talvo_mindra.blocks where id = $1', [
        parent,
      ])
    : [];
  const teamspace = above?.teamspace_id ?? null;
  // Numbers from the source are removed before new ones are given, or two rows could share one: a
  // template holding 7 still yields 1 for the first row.
  const properties = databaseId
    ? await withUniqueIds(sql, databaseId, await withoutUniqueIds(sql, databaseId, source.properties))
    : source.properties;
  const [page] = await sql.query<BlockRecord>(
    `insert into talvo_mindra.blocks (type, database_id, parent_id, teamspace_id, position, properties, content, id)
     values ($1, $2, $3, $4, $5, $6::jsonb, $7, $8)
     returning ${PAGE_COLUMNS}`,
    [
      source.type,
      databaseId,
      parent,
      teamspace,
      await firstPosition(sql, source.type, parent, teamspace),
      storedJson(properties),
      storedJson(copyBlocks(source.blocks)),
      id ?? crypto.randomUUID(),
    ],
  );
  if (!page) throw new Error('The page was not stored.');
  // These steps need the new page's id, so they follow the insert. `createBlocksIn` works from the
  // stored content, whose blocks `copyBlocks` has already prepared.
  if (source.setupOf) await copyDatabaseSetup(sql, source.setupOf, page.id);
  if (source.linksOf) await copyRelationLinks(sql, source.linksOf, [page.id]);
  await createBlocksIn(sql, page);
  return page;
}

/**
 * An empty string is falsy, so `[{ text: '' }]` has no text, while text nested in the `children`
 * of a part counts.
 */
const hasText = (value: unknown): boolean =>
  Array.isArray(value) && value.some((part) => asRecord(part).text || hasText(asRecord(part).children));

/** Fills an empty page; on a page with content, the template is appended. */
async function applyTemplate(sql: Sql, source: TemplateSource, page: BlockRecord): Promise<BlockRecord> {
  const present = await readBlocks(sql, page);
  // Only paragraphs can count as empty; a database or another block without text is kept.
  const kept = present.filter((block) => block.type !== 'paragraph' || hasText(block.children));
  const dropped = present.filter((block) => !kept.includes(block)).map((block) => block.id);
  // The rows of dropped paragraphs go too, or they would remain children of the page. The
  // `parent_id` condition spares blocks placed elsewhere.
  await sql.query('delete from talvo_mindra.blocks where parent_id = $1 and id = any($2::text[])', [page.id, dropped]);

  const { title, metadata, ...values } = source.properties;
  const isUntitled = [UNTITLED, 'New Page'].includes(extractTitleFromProperties(page.properties));
  const added = copyBlocks(source.blocks);
  // The page's own values win over the template's, in the properties as in the metadata. The title
  // is the exception: a placeholder such as 'New Page' gives way to the template's title, if it
  // has one.
  const [applied] = await sql.query<BlockRecord>(
    `update talvo_mindra.blocks set properties = $2::jsonb, content = $3, last_edited_by = auth.uid()
     where id = $1 returning ${PAGE_COLUMNS}`,
    [
      page.id,
      storedJson({
        ...values,
        ...page.properties,
        ...(isUntitled && title ? { title } : {}),
        metadata: { ...asRecord(metadata), ...asRecord(page.properties.metadata) },
      }),
      storedJson([...kept, ...added]),
    ],
  );
  if (source.linksOf) await copyRelationLinks(sql, source.linksOf, [page.id]);
  // Gets just the added blocks, as the kept ones were on the page before.
  await createBlocksIn(sql, { id: page.id, content: JSON.stringify(added) });
  return applied ?? page;
}
