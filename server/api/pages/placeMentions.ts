import { normalizeBlockContent } from '../../../src/shared/blockContent';
import { withInnerBlocks } from '../../../src/shared/blocks/blockTree';
import { storedJson } from '../../../src/shared/storableJson';
import { runsToText } from '../../../src/shared/textRuns';

export interface Mention {
  id: string;
  display_text: string;
  mention_type: string;
  target_id: string | null;
}

/** The ids of those mentions that a text holds, each with that of its block, as JSON. */
export function placeMentions(mentions: readonly Mention[], content: unknown): string[] {
  const blocks = normalizeBlockContent(content, { recoverImages: false }).map((block) => {
    const inner = withInnerBlocks(block);
    return {
      id: block.id,
      json: JSON.stringify(block),
      text: inner.map((each) => runsToText(each.children)).join('\n'),
    };
  });
  return mentions.flatMap((mention) => {
    // A page is named by its id, a person or a day only by the text.
    const written = mention.mention_type === 'person' ? `@${mention.display_text}` : mention.display_text;
    const block = blocks.find(({ json, text }) =>
      mention.mention_type === 'page' ? json.includes(`"page_id":"${mention.target_id}"`) : text.includes(written),
    );
    return block ? storedJson([mention.id, block.id]) : [];
  });
}
