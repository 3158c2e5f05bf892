import { isBlankPage, prepareBlocks } from '../../../src/shared/blocks/pageBlocks';
import { copyBlocks } from '../../../src/shared/copyBlocks';
import { nonEmptyText } from '../../../src/shared/json';
import type { EditorBlock, JsonRecord } from '../../../src/shared/records';
import type { Sql } from '../../database/database';
import { ApiFailure } from '../frame';
import { findPage } from './blockRecords';
import { BUILT_IN_TEMPLATES, builtInBlocks } from './builtInTemplates';
import { copiedProperties, readBlocks } from './pageCopies';

/** The values that a copy inherits from a page, row or database. */
export interface TemplateSource {
  type: string;
  databaseId: string | null;
  properties: JsonRecord;
  blocks: EditorBlock[];
  /** The database whose properties and views a copy of it gets. */
  setupOf?: string;
  /** The row whose relations a copy of it gets. */
  linksOf?: string;
}

export async function readTemplateSource(sql: Sql, id: string): Promise<TemplateSource> {
  const builtIn = BUILT_IN_TEMPLATES.find((template) => template.id === id);
  if (builtIn) {
    const { title, icon } = builtIn;
    return { type: 'page', databaseId: null, properties: { title, icon }, blocks: builtInBlocks(builtIn) };
  }
  const page = await findPage(sql, id);
  // The gallery no longer shows it, but it may still be the default of its database.
  if (page.in_trash) throw new ApiFailure(404, 'This template is in the trash.', 'not_found');
  return {
    type: page.type,
    databaseId: page.type === 'database_row' ? page.database_id : null,
    properties: copiedProperties(page.properties),
    blocks: await readBlocks(sql, page),
    ...(page.type === 'database' ? { setupOf: id } : {}),
    ...(page.type === 'database_row' ? { linksOf: id } : {}),
  };
}

/** With what the new rows of a database begin; null without a default template, also when that one is gone. */
export async function findDefaultTemplateId(sql: Sql, databaseId: string): Promise<string | null> {
  const [template] = await sql.query<{ id: string }>(
    `select id from talvo_mindra.blocks where not in_trash and not archived
       and id = (select properties #>> '{metadata,default_template_id}' from talvo_mindra.blocks where id = $1)`,
    [databaseId],
  );
  return template?.id ?? null;
}

/** The template that a request names for a new row, or the default one of the database where it asks for that. */
export async function findRowTemplate(
  sql: Sql,
  databaseId: string,
  { template_id, from_default_template }: JsonRecord,
): Promise<TemplateSource | undefined> {
  const isDefault = from_default_template === true;
  const id = nonEmptyText(template_id) ?? (isDefault ? await findDefaultTemplateId(sql, databaseId) : null);
  return id ? readTemplateSource(sql, id) : undefined;
}

/** The text of a new row: its own stands above that of its template. */
export function withTemplateText(own: unknown, template: TemplateSource | undefined): unknown {
  if (!template) return own;
  const blocks = own ? prepareBlocks(own) : [];
  return [...(isBlankPage(blocks) ? [] : blocks), ...copyBlocks(template.blocks)];
}
