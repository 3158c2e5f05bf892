/*
 * Measures the workspace search over generated pages, for a word found in one page, words found in
 * all and a word found in none. Text comes from a small random generator with a fixed seed, so its
 * words are the same in each run. The pages are written straight to the database, and a newly
 * started process then answers the searches while another user saves.
 */
import { randomUUID } from 'node:crypto';
import type { TestUser } from '../server/testing';
import type { Figure } from './measure';
import { measureBesideSaves } from './otherSaves';
import { type Write, withRestartedServer } from './restartedServer';

const PAGES = 10_000;
const PAGE_BYTES = 18_000;

/**
 * Shared by all the text below, so a further call of `random` changes every word after it.
 */
let seed = 7;
/**
 * A multiplicative generator. The product stays below 2^53 and is exact, and the seed never
 * reaches 0, so results lie strictly between 0 and 1. The first is 7 * 48,271 = 337,897 over the
 * modulus, about 0.00016.
 */
function random(): number {
  seed = (seed * 48_271) % 2_147_483_647;
  return seed / 2_147_483_647;
}

/** Letters and words are about as unevenly frequent as in a language. */
const LETTERS = 'eeeeeetttttaaaaooooiiiinnnnsssshhhrrrddllccuumwfgypbvk';
/**
 * Words have 3 to 9 letters.
 */
const WORDS = Array.from({ length: 30_000 }, () =>
  Array.from({ length: 3 + Math.floor(random() * 7) }, () => LETTERS[Math.floor(random() * LETTERS.length)]).join(''),
);
/**
 * The power favours the front of the list, as common words do in a language: 0.5 gives 30,000 **
 * 0.5 = 173.2, hence index 172, so half of all picks fall among the first 173 words.
 */
const sentence = (length: number) =>
  Array.from({ length }, () => WORDS[Math.floor(WORDS.length ** random()) - 1]).join(' ');

/**
 * Adds paragraphs of 40 words until their JSON reaches the size, then the ending. The text is
 * plain ASCII, so characters count as bytes.
 */
function pageContent(ending: string): string {
  const blocks: string[] = [];
  const add = (text: string) =>
    blocks.push(JSON.stringify({ id: randomUUID(), type: 'paragraph', children: [{ text }], properties: {} }));
  while (blocks.reduce((bytes, block) => bytes + block.length, 0) < PAGE_BYTES) add(sentence(40));
  add(ending);
  return `[${blocks.join(',')}]`;
}

async function fill(_user: TestUser, write: Write): Promise<void> {
  for (let start = 0; start < PAGES; start += 250) {
    // Only the very first page mentions the rainbow, which makes it the one match for that search.
    const pages = Array.from({ length: 250 }, (_, index) => ({
      properties: { title: sentence(3) },
      content: pageContent(start === 0 && index === 0 ? 'The end of the rainbow' : 'The end'),
    }));
    await write((sql) =>
      sql.query(
        `insert into talvo_mindra.blocks (type, properties, content)
         select 'page', properties, content from json_to_recordset($1::json) as page (properties jsonb, content text)`,
        [JSON.stringify(pages)],
      ),
    );
  }
}

/** The workspace search over 10,000 pages of 18 kB, beginning with the first request after a start. */
export const benchSearch = (): Promise<Figure[]> =>
  withRestartedServer(fill, async (_, user, other) => {
    const figures: Figure[] = [];
    for (const [kind, search, expected] of [
      ['a word in the oldest page', 'rainbow', 1],
      ['words in every page', 'the end', 100],
      ['a word in none', 'stationery', 0],
    ] as const) {
      // The count is checked each time. All 10,000 pages match "the end", but 100 rows are
      // expected back.
      const find = async () => {
        const { rows } = await user.send<{ rows: [] }>('POST', '/v1/database-query', { scope: 'workspace', search });
        if (rows.length !== expected) throw new Error(`The search for "${search}" gave ${rows.length} pages.`);
      };
      figures.push(...(await measureBesideSaves(`search of 10,000 pages for ${kind}`, 200, other, find)));
    }
    return figures;
  });
