import { normalizeBlockContent } from '../../../src/shared/blockContent';
import type { BlockRecord } from '../../../src/shared/records';
import { storedJson } from '../../../src/shared/storableJson';
import { runsToText } from '../../../src/shared/textRuns';
import type { Sql } from '../../database/database';
import { withInnerBlocks } from '../databases/databaseCopies';

interface Mention {
  display_text: string;
  mention_type: string;
  target_id: string | null;
  target_date: string | null;
}

/** Records for the copy of a page the pages, people and days that its text still mentions. */
export async function copyMentions(sql: Sql, sourceId: string, { id, content }: BlockRecord): Promise<void> {
  const mentions = await sql.query<Mention>(
    `select display_text, mention_type, target_id, target_date from talvo_mindra.mentions
     where source_page_id = $1 and display_text <> '' order by created_at, id`,
    [sourceId],
  );
  if (mentions.length === 0) return;
  const blocks = normalizeBlockContent(content, { recoverImages: false }).map((block) => {
    const inner = withInnerBlocks(block);
    return {
      id: block.id,
      json: JSON.stringify(block),
      text: inner.map((each) => runsToText(each.children)).join('\n'),
    };
  });
  const copies = mentions.flatMap((mention) => {
    // A page is named by its id, a person or a day only by the text.
    const written = mention.mention_type === 'person' ? `@${mention.display_text}` : mention.display_text;
    const block = blocks.find(({ json, text }) =>
      mention.mention_type === 'page' ? json.includes(`"page_id":"${mention.target_id}"`) : text.includes(written),
    );
    return block ? [{ ...mention, source_block_id: block.id }] : [];
  });
  await sql.query(
    `insert into talvo_mindra.mentions (source_page_id, source_block_id, display_text, mention_type, target_id, target_date)
     select $1, source_block_id, display_text, mention_type, target_id, target_date
     from jsonb_to_recordset($2::jsonb) as given
       (source_block_id text, display_text text, mention_type text, target_id text, target_date text)`,
    [id, storedJson(copies)],
  );
}
