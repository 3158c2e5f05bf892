/*
 * Exercises the export of pages from end to end against a running test server, and the PDF writer
 * directly where pictures or page breaks matter. Most tests create pages over the API as one user,
 * fetch the export and compare its text. Archives are unzipped into a map from path to text, and
 * PDFs are examined through their raw bytes, their unpacked streams or the text extracted from
 * them. The server, the user and one uploaded picture are set up once and shared, so tests add
 * pages of their own and do not expect an empty workspace.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { crc32, deflateSync, inflateSync } from 'node:zlib';
import { strFromU8, unzipSync } from 'fflate';
import { extractText } from 'unpdf';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { parseCsvText } from '../../../src/database/engine/transfer/csvText';
import type { PageRecord } from '../../../src/shared/records';
import { findObject } from '../../backend/storage/objects';
import { DatabaseBusyError } from '../../database/database';
import { startTestServer, type TestServer, type TestUser } from '../../testing';
import { runInWorker, WorkerLimitError } from '../../workers/runInWorker';
import type { Part } from './document';
import { toPdf } from './pdf';
import writePdfs from './writePdf.worker';

// With the spy option the real functions still run. A test can make a single call fail with
// mockRejectedValueOnce, after which the real behavior is back.
vi.mock(import('../../workers/runInWorker'), { spy: true });
vi.mock(import('../../backend/storage/objects'), { spy: true });

let server: TestServer;
let anna: TestUser;
let pictureAddress: string;

// The order matters: signing up needs the server, and the upload needs the user's id and token.
beforeAll(async () => {
  server = await startTestServer();
  anna = await server.signUp('anna@example.com');
  pictureAddress = await uploadPicture();
}, 60_000);
afterAll(() => server.close());

const send = <Answer = PageRecord>(method: string, path: string, body?: unknown) =>
  anna.send<Answer>(method, path, body);
/**
 * Demands status 200, so a failed export stops the test here with its status. Tests that expect a
 * refusal call anna.api themselves.
 */
async function exportPage(id: string, query: string): Promise<Buffer> {
  const reply = await anna.api(`/v1/pages/${id}/export?${query}`);
  expect(reply.status).toBe(200);
  return Buffer.from(await reply.arrayBuffer());
}
/**
 * Every entry is decoded as UTF-8, which garbles pictures and PDFs. Their names and plain ASCII
 * markers can still be looked for, but their bytes cannot be compared.
 */
async function exportArchive(id: string, format: string): Promise<Record<string, string>> {
  const entries = unzipSync(await exportPage(id, `format=${format}&include_children=true`));
  return Object.fromEntries(Object.entries(entries).map(([name, content]) => [name, strFromU8(content)]));
}

/** A picture of one dot, stored as the editor stores pictures. */
async function uploadPicture(): Promise<string> {
  const dot = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  // The path begins with the id of the user who uploads. The test of downloads relies on this
  // picture belonging to anna.
  const path = `${anna.id}/images/dot.png`;
  const reply = await fetch(`${server.address}/storage/v1/object/talvo-mindra-media/${path}`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${anna.accessToken}`, 'Content-Type': 'image/png' },
    body: Buffer.from(dot, 'base64'),
  });
  expect(reply.status).toBe(200);
  // The storage path travels as an encoded query parameter. The test of downloads reads it back
  // from there to build another form of the address.
  return `${server.address}/api/platform/storage/media/view?path=${encodeURIComponent(path)}`;
}

/**
 * The extra fields are spread last, so they can replace the id, the type or the children as well
 * as add to them.
 */
const block = (type: string, text: string, more: object = {}) => ({
  id: crypto.randomUUID(),
  type,
  children: [{ text }],
  ...more,
});

/**
 * Content shared by several tests. The order counts, because BLOCKS[3], the item One, is picked by
 * its index below. The table repeats its headers as its first row, yet they must come out once.
 * The last two blocks, a file with a script address and an image whose address has no host, must
 * leave nothing behind in the export.
 */
const BLOCKS = [
  block('heading-1', 'Überblick Жизнь'),
  {
    ...block('paragraph', ''),
    children: [
      { text: 'Read ' },
      { text: 'this', bold: true, href: 'https://example.com/a(b)' },
      { text: ' *now* <b> www.example.com' },
    ],
  },
  { ...block('bulleted-list', 'Outer'), children: [{ text: 'Outer' }, block('bulleted-list', 'Inner')] },
  block('numbered-list', 'One'),
  block('numbered-list', 'Two'),
  block('to_do', 'Packed', { properties: { checked: true } }),
  block('to_do', 'Socks', { properties: { indent: 1 } }),
  block('code', 'if (a &lt; b) {}', { language: 'javascript' }),
  {
    id: 't',
    type: 'table',
    headers: ['A', 'B'],
    rows: [
      ['A', 'B'],
      ['1|2', '<i>*x*'],
    ],
  },
  block('file', '', { url: 'javascript:alert(1)', name: 'Trap' }),
  block('image', '', { url: 'https://' }),
];

it('writes a page as Markdown and as HTML that stands alone', async () => {
  const picture = { ...block('image', 'A dot'), url: pictureAddress };
  const page = await send('POST', '/v1/pages', { title: 'Trip', content: JSON.stringify([...BLOCKS, picture]) });
  // Has the id of the item One but other text, and is saved as a block of its own. The export must
  // prefer it to the copy inside the page's content, hence First in the expected list.
  const newer = { ...BLOCKS[3], parent_id: page.id, properties: { children: [{ text: 'First' }] } };
  await send('POST', '/v1/blocks', newer);

  const markdown = String(await exportPage(page.id, 'format=md'));
  // The picture's data is cut down to an ellipsis so that the whole document can be compared. The
  // pattern stops at the parenthesis that closes the image. The parentheses in the link to
  // example.com are expected as %28 and %29, since a bare one could end the link early.
  expect(markdown.replace(/iVBOR[^)]+/, '…')).toBe(`# Trip

# Überblick Жизнь

Read [**this**](https://example.com/a%28b%29) \\*now\\* \\<b\\> [www.example.com](https://www.example.com)

- Outer
    - Inner
1. First
2. Two
- [x] Packed
    - [ ] Socks

\`\`\`javascript
if (a < b) {}
\`\`\`

| A | B |
| --- | --- |
| 1\\|2 | \\<i\\>\\*x\\* |

![A dot](data:image/png;base64,…)
`);
  const html = String(await exportPage(page.id, 'format=html'));
  expect(html).toContain('<strong>this</strong></a> *now* &lt;b&gt; <a href="https://www.example.com"');
  // The inner list must lie within the item Outer, before its closing tag, and the change from
  // bullets to numbers must begin a new list. The direction is set on outermost lists alone.
  expect(html).toContain(
    '<ul dir="auto"><li>Outer<ul><li>Inner</li></ul></li></ul><ol dir="auto"><li>First</li><li>Two</li></ol>',
  );
  expect(html).toContain('<img src="data:image/png;base64,iVBOR');
  expect(html).not.toContain('javascript:');
});

it('names mentioned pages as they are called now, but no page of somebody else', async () => {
  const cleo = await server.signUp('cleo@example.com');
  const garden = await send('POST', '/v1/pages', { title: 'Garden' });
  const secret = await cleo.send<PageRecord>('POST', '/v1/pages', { title: 'Secret' });
  // The visible text is given apart from the page, so a mention can show words that differ from
  // the page's title.
  const mention = (text: string, { id }: PageRecord) => ({ text, page_id: id, href: `/files/editor/${id}` });
  // Both pages contain this very block, with the same id. That is why the rows below tell them
  // apart by source_page_id.
  const line = {
    ...block('paragraph', ''),
    children: [mention('@Plans, too', garden), { text: ' ' }, mention('@my beds', garden), mention('@Plans', secret)],
  };
  const content = JSON.stringify([{ ...block('toggle', ''), children: [line] }]);
  const page = await send('POST', '/v1/pages', { title: 'Year', content });
  const below = await send('POST', '/v1/pages', { title: 'May', content, parent_id: page.id });
  // Two pages times two targets give four rows, each recording Plans as the name shown when the
  // mention was made. It is this record that lets an outdated title be told from words somebody
  // chose.
  const mentions = [page, below].flatMap((source) =>
    [garden, secret].map((target) => ({
      source_block_id: line.id,
      source_page_id: source.id,
      mention_type: 'page',
      target_id: target.id,
      display_text: 'Plans',
    })),
  );
  expect((await anna.client.from('mentions').insert(mentions)).error).toBeNull();

  const archive = await exportArchive(page.id, 'md');
  // The page exported alone, the same page in an archive and its subpage must all agree.
  for (const text of [String(await exportPage(page.id, 'format=md')), archive['Year.md'], archive['Year/May.md']]) {
    // The pattern takes the text from the at sign to the bracket that ends the link text. The
    // first mention begins with the recorded name and gets the present title, keeping its ending.
    // The second has words of its own and stays. The third leads to a page of cleo, whose title
    // Secret must not show.
    expect(text?.match(/@[^\]]+/g)).toEqual(['@Garden, too', '@my beds', '@Plans']);
  }
});

/** What a PDF holds packed: the drawing of each page, among others. */
function* unpackedStreams(pdf: Buffer): Generator<string> {
  // In latin1 each byte is one character and back again, so the packed data survives the search
  // with a pattern unchanged. UTF-8 would destroy it.
  for (const [, stream = ''] of pdf.toString('latin1').matchAll(/stream\r?\n([\s\S]*?)\r?\nendstream/g)) {
    try {
      yield inflateSync(Buffer.from(stream, 'latin1')).toString('latin1');
    } catch {
      // Some are not packed.
    }
  }
}

/** The characters that a reader of a PDF can copy out of it. */
function readableCharacters(pdf: Buffer): string {
  let characters = '';
  for (const text of unpackedStreams(pdf)) {
    // Only the tables that map glyphs to characters are of interest, and beginbfrange marks them.
    if (!text.includes('beginbfrange')) continue;
    // Each group of four hex digits is taken as one UTF-16 unit, the bounds of ranges included.
    // The result is therefore a loose collection in no reading order: good for asking whether a
    // character occurs, not for comparing sentences.
    for (const [, code = ''] of text.matchAll(/<([0-9a-f]{4})>/gi))
      characters += String.fromCharCode(Number.parseInt(code, 16));
  }
  return characters;
}

it('keeps the words around the text: the description, captions of players and the names of databases', async () => {
  const props = await send('POST', '/v1/pages', { title: 'Props', type: 'database' });
  // The id of the database stands in the properties here and directly on the block for the one
  // called elsewhere. Both places have to be understood.
  const linked = block('database_embed', '', { properties: { database_id: props.id } });
  const content = JSON.stringify([
    block('video', 'The last rehearsal', { url: 'https://example.com/a.mp4', fileName: 'a.mp4' }),
    block('database_embed', '', { database_id: 'elsewhere' }),
    { ...block('toggle', 'Backstage'), children: [{ text: 'Backstage' }, linked] },
  ]);
  const page = await send('POST', '/v1/pages', { title: 'Play', content, properties: { description: 'In May' } });
  // This database is a child of the page and is not mentioned in its content. It must still
  // appear, as a heading followed by its table.
  await send('POST', '/v1/pages', { title: 'Cast', type: 'database', parent_id: page.id });
  const markdown = (await exportPage(page.id, 'format=md')).toString();
  expect(markdown).toContain('# Play\n\n*In May*\n');
  expect(markdown).toContain('\n### Cast\n\n| ');
  expect(markdown).toContain('[a.mp4](https://example.com/a.mp4): The last rehearsal');
  // An id that belongs to no page still gives a link, under a general name. The next check shows
  // that a known database is called by its title instead.
  expect(markdown).toMatch(/\[Linked database\]\(.*\/files\/editor\/elsewhere\)/);
  expect(markdown).toMatch(new RegExp(`\\[Props\\]\\(.*/files/editor/${props.id}\\)`));
});

it('writes a PDF with letters beyond the Latin ones, pictures and long tables', async () => {
  const picture = { ...block('image', 'A dot'), url: pictureAddress };
  // 120 rows cannot fit on one page, so the table has to be broken, and the count of pages below
  // depends on it.
  const table = {
    id: 'long',
    type: 'table',
    rows: Array.from({ length: 120 }, (_, row) => [`Row ${row}`, 'x'.repeat(80)]),
  };
  // The scripts are spread over the title, a callout, a table cell, code and a quote, since each
  // of these may be drawn in a different font.
  const content = JSON.stringify([
    ...BLOCKS,
    block('callout', 'Tokyo とうきょう', { properties: { media: [picture] } }),
    table,
    { id: 'cities', type: 'table', rows: [['서울']] },
    block('code', '// 注释'),
    block('quote', 'Ωμέγα ☑'),
  ]);
  const page = await send('POST', '/v1/pages', { title: 'Żółć 北京', content });
  const pdf = await exportPage(page.id, 'format=pdf');
  expect(pdf.subarray(0, 5).toString()).toBe('%PDF-');
  // The word boundary keeps the page tree, whose type is Pages, from being counted as a page.
  expect(pdf.toString('latin1').match(/\/Type \/Page\b/g)?.length).toBeGreaterThan(2);
  expect(pdf.toString('latin1')).toContain('/Subtype /Image');
  const characters = readableCharacters(pdf);
  for (const character of 'ŻółćЖизньΩμέγα☑北京とうきょ서울注释') expect(characters).toContain(character);
});

const WEBP = Buffer.from(
  'UklGRjwAAABXRUJQVlA4IDAAAADQAQCdASoGAAMAAgA0JaACdLoB+AADsAD+8MQL/yC5YXXI1/8gP+QH/ID/+PIAAAA=',
  'base64',
);
const ANIMATED_WEBP = Buffer.from(
  'UklGRsAAAABXRUJQVlA4WAoAAAACAAAABwAAAwAAQU5JTQYAAAD/////AABBTk1GSAAAAAAAAAAAAAcAAAMAAGQAAAJWUDggMAAAANABAJ0BKggABAACADQloAJ0ugH4AAOwAP7wxAv/ILlhdcjX/yA/5Af8gP/48gAAAEFOTUZEAAAAAAAAAAAABwAAAwAAZAAAAFZQOCAsAAAAlAEAnQEqCAAEAAAANCWgAnS6AAOYAP75k2//kB//kB//kB//ID/iF3sgMAA=',
  'base64',
);

/**
 * The circle stays the same whatever the size, so the cases differ in nothing but the declared
 * width and height.
 */
const svg = (width: number, height: number) =>
  Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><circle r="9"/></svg>`);

/**
 * Writes a PNG by hand, so that its header can promise a size that the data does not keep. The
 * pixels must be deflated already. By default a pixel has four channels of 8 bits, and each row
 * starts with a filter byte: a picture of one pixel unpacks to 1 + 4 = 5 bytes.
 */
function png(width: number, height: number, pixels: Buffer, [depth, colors] = [8, 6]): Buffer {
  // The 13 bytes are width and height with four bytes each, depth, color type, and three zeros for
  // compression, filter and interlacing.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, depth, colors, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  const chunk = (type: string, data: Buffer) => {
    const [size, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
    size.writeUInt32BE(data.length);
    // The checksum of a PNG chunk covers its type and its data but not its length, so the sum over
    // the type is continued over the data.
    checksum.writeUInt32BE(crc32(data, crc32(type)));
    return Buffer.concat([size, Buffer.from(type), data, checksum]);
  };
  const start = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
  return Buffer.concat([start, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}

/** Some 100 kB that take 3 GB when they are drawn: a picture of 24,000 by 24,000 pixels. */
function vastSvg(): Buffer {
  // At one bit per pixel a row takes 24,000 / 8 = 3000 bytes and one filter byte, hence 3001.
  // Being all zeros, the rows deflate to very little.
  const file = png(24_000, 24_000, deflateSync(Buffer.alloc(24_000 * 3001)), [1, 0]);
  const image = `<image width="9" height="9" href="data:image/png;base64,${file.toString('base64')}"/>`;
  // The outer drawing declares 9 by 9, so its own size says nothing about the cost of the picture
  // inside it.
  return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9">${image}</svg>`);
}

// Each row holds a description, a file name, the bytes and whether the picture can be drawn. Two
// PNGs lie about their size in opposite ways. One of 9 by 9 needs 9 × (1 + 36) = 333 bytes but
// unpacks to 5,000,000. One of 40,000 by 40,000 would need about 6.4 GB but carries 5 bytes.
// Neither may be drawn, and neither may make the export fail.
it.each([
  ['a transparent PNG', 'clear.png', png(1, 1, deflateSync(Buffer.alloc(5))), true],
  ['a torn transparent PNG', 'torn.png', png(1, 1, deflateSync(Buffer.alloc(5)).subarray(0, 6)), false],
  ['a transparent PNG that unpacks to more', 'bomb.png', png(9, 9, deflateSync(Buffer.alloc(5_000_000))), false],
  ['a transparent PNG of gigabytes', 'huge.png', png(40_000, 40_000, deflateSync(Buffer.alloc(5))), false],
  ['a GIF', 'dot.gif', Buffer.from('R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs=', 'base64'), true],
  ['a WebP', 'red.webp', WEBP, true],
  ['an animated WebP', 'blink.webp', ANIMATED_WEBP, true],
  ['a damaged WebP', 'torn.webp', WEBP.subarray(0, 34), false],
  ['an SVG', 'dot.svg', svg(40, 20), true],
  ['an SVG of endless height', 'long.svg', svg(1, 50_000), false],
  ['an SVG that takes very much memory', 'vast.svg', vastSvg(), false],
  ['a damaged GIF', 'torn.gif', Buffer.from('GIF89a\x01\x00\x01\x00 torn'), false],
])('draws %s in a PDF, or attaches it', async (_, name, content, isDrawn) => {
  const source = join(server.dataDir, name);
  await writeFile(source, content);
  // The map leads from the address used in a part to the file on disk. Here the file name serves
  // as the address.
  const pictures = new Map([[name, { name, source }]]);
  const parts = [{ kind: 'image' as const, address: name, caption: '' }];
  // The function is called directly, without the pool or the server. It takes a list of documents
  // and gives back one PDF for each, so the first result is the one asked for. An empty result
  // would fail both checks below.
  const pdf = Buffer.from((await writePdfs([{ head: { title: 'Dots' }, parts, pictures }]))[0] ?? []);
  // Exactly one of the two must hold: a picture is either drawn or attached, never both and never
  // lost.
  expect([pdf.includes('/Subtype /Image'), pdf.includes('/EmbeddedFile')]).toEqual([isDrawn, !isDrawn]);
});

it('draws a picture that its address holds in a PDF, and never writes out such an address', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"><rect width="9" height="9"/></svg>';
  // The map of pictures stays empty, so whatever is drawn must come from the address itself. The
  // last address is not even valid base64.
  for (const [address, isDrawn] of [
    [`data:image/svg+xml;utf8,${encodeURIComponent(svg)}`, true],
    ['data:image/png;base64,bm8gcGljdHVyZQ==', false],
    ['data:image/png;base64,%', false],
  ] as const) {
    const parts = [{ kind: 'image' as const, address, caption: 'A square' }];
    const pdf = new Uint8Array((await writePdfs([{ head: { title: 'T' }, parts, pictures: new Map() }]))[0] ?? []);
    expect(Buffer.from(pdf).includes('/Subtype /Image')).toBe(isDrawn);
    // This holds for drawn pictures too: a data address can be huge and means nothing to a reader,
    // so its caption has to do.
    expect((await extractText(pdf, { mergePages: true })).text).not.toContain('data:');
  }
});

it('puts right-to-left words and their numbers in order, and loses no line of a cell higher than a page', async () => {
  // Digits run from left to right even between right-to-left words, so a writer that merely
  // reverses the line would turn the number around. The comma checks where punctuation ends up.
  const sentence = 'אב, גד ١٢٣ הו';
  // 200 lines are more than a page holds. The cell is also the table's first and only row, so it
  // must be split although nothing follows it.
  const cell = Array.from({ length: 200 }, (_, line) => `line${line}`).join('\n');
  const parts: Part[] = [
    { kind: 'text', runs: [{ text: sentence }] },
    { kind: 'table', rows: [[cell]] },
  ];
  const { text } = await extractText(new Uint8Array(await toPdf({ title: 'T' }, parts, new Map())), {
    mergePages: true,
  });
  // A reader turns what it sees back into reading order.
  expect(text.replace(/\s+/g, ' ')).toBe(`T ${sentence} ${cell.replaceAll('\n', ' ')}`);
});

it('repeats the header of a table on every page, unless it would fill the page', async () => {
  // Gives the first of the words Name and Row found on each page, which tells whether the page
  // starts with the header or with an ordinary row.
  const firstWordsOfPages = async (header: string) => {
    const rows = [[header], ...Array.from({ length: 100 }, (_, row) => [`Row ${row}`])];
    const pdf = new Uint8Array(await toPdf({ title: 'T' }, [{ kind: 'table', rows }], new Map()));
    return (await extractText(pdf)).text.map((page) => page.match(/Name|Row/)?.[0]);
  };
  // The 100 rows take three pages, each led by the header.
  expect(await firstWordsOfPages('Name')).toEqual(['Name', 'Name', 'Name']);
  // The 30 line breaks make the header very tall. It then appears once, and the later pages go
  // straight on with rows.
  expect(await firstWordsOfPages(`Name${'\n'.repeat(30)}`)).toEqual(['Name', 'Row', 'Row']);
});

it('keeps a heading on the page of what follows it', async () => {
  const dot = `data:image/svg+xml,${encodeURIComponent(String(svg(90, 90)))}`;
  // A table, a paragraph and a picture each take their own way to the page, so each is tried as
  // the thing that follows a heading.
  const followers: Part[] = [
    { kind: 'table', rows: [['Column'], ['Row\n'.repeat(4)], ['Row']] },
    { kind: 'text', runs: [{ text: 'Text' }] },
    { kind: 'image', address: dot, caption: 'Picture' },
  ];
  for (const follower of followers) {
    const heading = (level: 1 | 2): Part => ({ kind: 'heading', level, runs: [{ text: 'Heading' }] });
    // Forty groups put page breaks at many different heights. The two headings in a row must move
    // together, since keeping just the second with its follower would leave the first behind.
    const parts = Array.from({ length: 40 }, () => [heading(1), heading(2), follower]).flat();
    const pdf = new Uint8Array((await writePdfs([{ head: { title: 'T' }, parts, pictures: new Map() }]))[0] ?? []);
    const pages = (await extractText(pdf)).text;
    // Without several pages there would be no breaks to look at, and the loop below would prove
    // nothing.
    expect(pages.length).toBeGreaterThan(3);
    // Looks at the last known word of a page. Column is not among these words, so a page that ends
    // with a heading and a bare table header fails as well.
    for (const page of pages) expect(page.match(/Heading|Row|Text|Picture/g)?.at(-1)).not.toBe('Heading');
  }
});

it("carries a page's icon and cover in every format, and nothing that only poses as a color", async () => {
  // The icon is a field of the page, while the cover lies in its metadata.
  const create = (icon: string, cover: object) =>
    send('POST', '/v1/pages', { title: 'Trip', icon, metadata: { cover } });
  // No horizontal position is given, and the HTML below expects 50% for it beside the 20% set
  // here.
  const pictured = await create('🌱', { type: 'image', value: pictureAddress, position_y: 20 });
  // An emoji joins the title in Markdown, and the cover follows as an image. A single file holds
  // the picture as data, whereas the archive checked next refers to a file beside it.
  expect(String(await exportPage(pictured.id, 'format=md'))).toMatch(/^# 🌱 Trip\n\n!\[Cover\]\(data:image\/png/);
  expect((await exportArchive(pictured.id, 'html'))['Trip.html']).toMatch(
    /<img src="files\/1-dot.png" alt="Cover".*object-position:50% 20%.*\n.*🌱/,
  );
  expect((await exportPage(pictured.id, 'format=pdf')).includes('/Subtype /Image')).toBe(true);

  // A cover given as a path of the app instead of an uploaded file is expected to be left out.
  const recording = await create('🌱', { type: 'image', value: '/images/covers/audio-recording.svg' });
  expect(String(await exportPage(recording.id, 'format=md'))).not.toContain('Cover');

  // An icon may also be the address of a picture. The short color must come out in its long form,
  // #AABBCC.
  const colored = await create(pictureAddress, { type: 'color', value: '#abc' });
  expect(String(await exportPage(colored.id, 'format=html'))).toMatch(/background:#AABBCC.*\n.*src="data:image\/png/);
  // The value would end the style attribute and open a tag of its own if it were copied. It must
  // vanish whether it claims to be a color or a picture.
  for (const type of ['color', 'image']) {
    const { id } = await create('🌱', { type, value: 'javascript:"><script>' });
    expect(String(await exportPage(id, 'format=html'))).not.toContain('script');
  }
});

it('writes the colors of words, blocks and pages as the light theme shows them, and nothing else into a style', async () => {
  const preset = (id: string) => ({ kind: 'preset', id });
  // Begins with a valid color name and goes on with a second declaration, so checking just the
  // beginning would let it through.
  const trap = { kind: 'custom', hex: 'red;background:url(//example.com)' };
  const appearance = (textColor: object, backgroundColor: object) => ({ appearance: { textColor, backgroundColor } });
  const words = [
    { text: 'red', textColor: preset('red') },
    { text: 'trap', textColor: trap },
  ];
  const content = [
    { ...block('paragraph', ''), children: words },
    block('callout', 'old', { properties: { color: 'blue_background' } }),
    block('bulleted-list', 'item', { properties: appearance(preset('teal'), trap) }),
  ];
  // The background of the page is the one thing that varies, so the same words can be compared on
  // a light and on a dark page.
  const createOn = (pageBackground: object) =>
    send('POST', '/v1/pages', { content, properties: { appearance: { pageBackground } } });
  // An invalid background counts as none, which is why the body tag is expected without any
  // attribute.
  const page = await createOn(trap);
  const html = String(await exportPage(page.id, 'format=html'));
  // The callout has its color in the older form of a single name, which sets both text and
  // background. The item combines a valid text color with the trap as background, and just the
  // valid half may remain.
  for (const part of [
    '<body>',
    '<p dir="auto"><span style="color:#A82A31">red</span>trap</p>',
    '<blockquote dir="auto" class="filled" style="color:#1B2232;background:#E8F2FA">old<',
    '<li><span style="color:#167267">item</span></li>',
  ]) {
    expect(html).toContain(part);
  }
  // A dark page takes the colors that can be read on it.
  const { id } = await createOn({ kind: 'custom', hex: '#101010' });
  // The same preset red gets a lighter value here than on the light page, and the body sets white
  // text on the dark ground.
  const dark = String(await exportPage(id, 'format=html'));
  expect(dark).toContain('<body class="filled" style="color:#FFFFFF;background:#101010">');
  expect(dark).toContain('<span style="color:#F28A8F">red</span>');

  const drawing = [...unpackedStreams(await exportPage(page.id, 'format=pdf'))].join();
  // A PDF states a color as three numbers from 0 to 1 before the operator scn. Scaled by 255 and
  // written in hex they can be compared with the HTML: 0.659 gives 168, which is a8.
  const drawn = Array.from(drawing.matchAll(/^(\S+) (\S+) (\S+) scn$/gm), ([, ...channels]) =>
    Buffer.from(channels.map((channel) => Math.round(Number(channel) * 255))).toString('hex'),
  );
  expect(drawn).toEqual(expect.arrayContaining(['a82a31', 'e8f2fa', '167267']));
});

it('writes a database as a table that can be read back', async () => {
  const database = await send('POST', '/v1/pages', { title: 'Books', type: 'database' });
  // The option's name contains a comma, so the CSV has to quote it. Rows store the id read, and
  // the export must show the name.
  const options = [{ id: 'read', name: 'Read, twice' }];
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title' },
    { property_id: 'state', property_name: 'State', property_type: 'status', property_config: { options } },
    { property_id: 'notes', property_name: 'Notes', property_type: 'text' },
    {
      property_id: 'like',
      property_name: 'Like',
      property_type: 'relation',
      property_config: { database_id: database.id },
    },
  ].map((property, property_position) => ({ ...property, property_position }));
  // The position of each property is its index in the array, which fixes the order of the columns.
  await send('PUT', `/database-schema/${database.id}/reorder`, { properties });
  const addRow = (title: string, notes: string) =>
    send('POST', '/v1/blocks', {
      type: 'database_row',
      database_id: database.id,
      properties: { title, notes, state: 'read' },
    });
  // Quotes, a line break and a semicolon in one value test whether the CSV survives being read
  // again.
  const first = await addRow('Жизнь', 'two "lines"\nand; more');
  const second = await addRow('Emma', '');
  // The relation points from the first row to the second within the same database. It works one
  // way: the row Emma is expected with an empty Like.
  const pairs = [{ from_page_id: first.id, to_page_id: second.id }];
  await send('POST', '/database-schema/relations/links', { property_id: 'like', action: 'add', pairs });

  const expected = [
    { Name: 'Жизнь', State: 'Read, twice', Notes: 'two "lines"\nand; more', Like: 'Emma' },
    { Name: 'Emma', State: 'Read, twice', Notes: '', Like: '' },
  ];
  // The app's own CSV reader is used, so this also proves that an export can be imported.
  expect(parseCsvText(String(await exportPage(database.id, 'format=csv'))).records).toEqual(expected);

  await send('PUT', `/v1/pages/${first.id}`, { content: JSON.stringify([block('paragraph', 'Chapter one')]) });
  const archive = await exportArchive(database.id, 'csv');
  // The table is a CSV file, but its rows become Markdown documents. Emma has no content and still
  // gets a file.
  expect(Object.keys(archive).sort()).toEqual(['Books.csv', 'Books/Emma.md', 'Books/Жизнь.md']);
  expect(parseCsvText(archive['Books.csv'] ?? '').records).toEqual(expected);
  expect(archive['Books/Жизнь.md']).toContain('Chapter one');
  expect(archive['Books/Жизнь.md']).toContain('| State | Read, twice |');

  // The files of the rows lie beside the table, and its names lead to them.
  expect((await exportArchive(database.id, 'md'))['Books.md']).toContain('| [Emma](Books/Emma.md) | Read, twice |');
  expect((await exportArchive(database.id, 'html'))['Books.html']).toContain('<a href="Books/Emma.html">Emma</a>');
});

it("prints a row's own properties, and keeps the automatic ones for CSV files", async () => {
  const database = await send('POST', '/v1/pages', { title: 'Notes', type: 'database' });
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title' },
    { property_id: 'created_by', property_name: 'Created by', property_type: 'created_by' },
    { property_id: 'written', property_name: 'Written', property_type: 'created_time' },
  ].map((property, property_position) => ({ ...property, property_position }));
  await send('PUT', `/database-schema/${database.id}/reorder`, { properties });
  const fields = { type: 'database_row', database_id: database.id, properties: { title: 'Monday' } };
  const row = await send('POST', '/v1/blocks', fields);

  // The time of creation is shown in documents, but the id of the person who created the row must
  // not leak into them.
  for (const { id } of [row, database]) {
    const text = String(await exportPage(id, 'format=md'));
    expect(text).toContain('| Written |');
    expect(text).not.toContain(anna.id);
  }
  const csv = String(await exportPage(database.id, 'format=csv'));
  // The CSV does keep the creator, by name instead of id. The time cannot be foreseen, so
  // toMatchObject leaves that column unchecked.
  expect(parseCsvText(csv).records).toMatchObject([{ Name: 'Monday', 'Created by': 'anna' }]);
});

it('names linked pages as they are called now, and leaves out links that lead nowhere yet', async () => {
  const dora = await server.signUp('dora@example.com');
  const child = await send('POST', '/v1/pages', { title: 'New Page' });
  const secret = await dora.send<PageRecord>('POST', '/v1/pages', { title: 'Secret' });
  // Links carry their page and title in the properties and have no text of their own.
  const link = (properties: object) => ({ ...block('page_link', ''), children: [], properties });
  // Five links, of which four must appear. The child page was renamed after it was linked, so its
  // present title counts. A page of somebody else and one that does not exist keep the stored
  // title. A null page_id leads nowhere and is dropped. An address without a title shows itself.
  const content = [
    { ...block('column_list', ''), children: [link({ page_id: child.id, title: 'New Page' })] },
    link({ page_id: secret.id, title: 'Shared once' }),
    link({ page_id: 'gone', title: 'Gone' }),
    link({ page_id: null, title: '' }),
    link({ url: 'https://example.com/', title: '' }),
  ];
  const { id } = await send('POST', '/v1/pages', { title: 'House', content });
  // Renamed after the link was stored, so the title New Page in the content is out of date by the
  // time of the export.
  await send('PUT', `/v1/pages/${child.id}`, { title: 'Inventory' });
  const names = ['Inventory', 'Shared once', 'Gone', 'https://example.com/'];
  const html = String(await exportPage(id, 'format=html'));
  // Takes each paragraph and strips the tags inside it, which leaves the names in the order they
  // were written, the one inside the column first.
  expect(Array.from(html.matchAll(/<p [^>]*>(.*)<\/p>/g), ([, line = '']) => line.replace(/<[^>]+>/g, ''))).toEqual(
    names,
  );
});

it('packs subpages and files into an archive whose links lead from one to the other', async () => {
  // The slash must not turn into a folder: the expected file name has a dash in its place.
  const page = await send('POST', '/v1/pages', { title: 'Trip/2026' });
  // Both subpages are called Day. Their positions decide which one keeps the plain name and which
  // becomes Day 2.
  const day = await send('POST', '/v1/pages', { title: 'Day', parent_id: page.id, position: 1 });
  const sameDay = await send('POST', '/v1/pages', { title: 'Day', parent_id: page.id, position: 2 });
  // Deleted before the export, so no file of this name may turn up in the archive.
  const gone = await send('POST', '/v1/pages', { title: 'Gone', parent_id: page.id });
  await send('DELETE', `/v1/pages/${gone.id}`);
  const picture = { ...block('image', ''), url: pictureAddress };
  await send('PUT', `/v1/pages/${sameDay.id}`, { content: JSON.stringify([picture]) });
  const link = { id: 'l', type: 'page_link', properties: { page_id: sameDay.id, title: 'Second day' } };
  const back = { ...block('paragraph', ''), children: [{ text: 'Back', page_id: page.id }] };
  await send('PUT', `/v1/pages/${page.id}`, { content: JSON.stringify([link]) });
  await send('PUT', `/v1/pages/${day.id}`, { content: JSON.stringify([back]) });

  const archive = await exportArchive(page.id, 'md');
  expect(Object.keys(archive).sort()).toEqual([
    'Trip-2026.md',
    'Trip-2026/Day 2.md',
    'Trip-2026/Day.md',
    'files/1-dot.png',
  ]);
  // The stored title was Second day, but the link shows the page's real title. The space in the
  // file name is written as %20, so Day 2.md becomes Day%202.md.
  expect(archive['Trip-2026.md']).toContain('[Day](Trip-2026/Day%202.md)');
  // A file in the subfolder has to climb one level to reach its parent, and likewise to reach the
  // folder of files.
  expect(archive['Trip-2026/Day.md']).toContain('[Back](../Trip-2026.md)');
  expect(archive['Trip-2026/Day 2.md']).toContain('![](../files/1-dot.png)');

  // One thread writes several PDFs: each must land under its own name.
  const pdfs = await exportArchive(page.id, 'pdf');
  // Just one of the pages has a picture, so finding an image in exactly that file shows that the
  // results were not mixed up.
  expect(Object.keys(pdfs).filter((name) => pdfs[name]?.includes('/Subtype /Image'))).toEqual(['Trip-2026/Day 2.pdf']);
});

it('leads to other pages at the address under which the person reaches the workspace', async () => {
  const children = [{ text: 'Plan', page_id: 'plan' }];
  const { id } = await send('POST', '/v1/pages', { content: JSON.stringify([{ type: 'paragraph', children }]) });
  // The same server under another host name. The request is sent with fetch so that this name is
  // the one the server sees.
  const address = server.address.replace('127.0.0.1', 'localhost');
  const headers = { Authorization: `Bearer ${anna.accessToken}` };
  const reply = await fetch(`${address}/api/v1/pages/${id}/export?format=md`, { headers });
  // The link must use the host of the request, not one fixed when the server started. The page
  // plan does not exist, which does not stop the link.
  expect(await reply.text()).toContain(`[Plan](${address}/files/editor/plan)`);
});

it('fails when a file cannot be looked up now, instead of leaving it out', async () => {
  const { id } = await send('POST', '/v1/pages', { content: [{ id: 'i', type: 'image', url: pictureAddress }] });
  // Fails the first lookup alone. The busy error must reach the person as status 503, and the
  // second export shows that the same page works as soon as the storage answers again.
  vi.mocked(findObject).mockRejectedValueOnce(new DatabaseBusyError('Please try again.'));
  expect((await anna.api(`/v1/pages/${id}/export?format=html`)).status).toBe(503);
  expect((await exportPage(id, 'format=html')).toString()).toContain('data:image/png;base64,');
});

it('says what a page can be exported as, and keeps closed databases in', async () => {
  const page = await send('POST', '/v1/pages', { title: 'Page' });
  // CSV is meant for databases, so an ordinary page answers with 400 and names the formats that do
  // work.
  const refused = await anna.api(`/v1/pages/${page.id}/export?format=csv`);
  expect([refused.status, await refused.json()]).toEqual([
    400,
    { error: 'This page cannot be exported as "csv".', suggestion: 'Choose Markdown, HTML or PDF.' },
  ]);
  const metadata = { database_access: { can_export: false } };
  const database = await send('POST', '/v1/pages', { type: 'database', metadata });
  // The export is refused even to anna, who created the database.
  expect((await anna.api(`/v1/pages/${database.id}/export?format=csv`)).status).toBe(403);
  const ben = await server.signUp('ben@example.com');
  // A stranger gets 404 instead of 403, so the answer does not tell that the page exists.
  expect((await ben.api(`/v1/pages/${page.id}/export`)).status).toBe(404);
});

it('sends the file behind a stored address to its owner, and nothing from elsewhere', async () => {
  // The address goes in as one encoded parameter, because it contains a query of its own.
  const download = (address: string, user = anna) => user.api(`/v1/media/download?url=${encodeURIComponent(address)}`);
  const path = new URL(pictureAddress).searchParams.get('path');
  // The same file in two forms, the view address and a signed storage address. The signed one must
  // work although its token is just the word old.
  for (const address of [
    pictureAddress,
    `${server.address}/storage/v1/object/sign/talvo-mindra-media/${path}?token=old`,
  ]) {
    const reply = await download(address);
    expect([reply.status, reply.headers.get('Content-Type')]).toEqual([200, 'image/png']);
    expect((await reply.arrayBuffer()).byteLength).toBeGreaterThan(50);
  }
  const eve = await server.signUp('eve@example.com');
  // The address alone opens nothing: for another user the file is not found.
  expect((await download(pictureAddress, eve)).status).toBe(404);
  // Another port, a path of this server outside the storage, a local file and an empty address are
  // all refused with 400, so the route cannot be used to fetch from elsewhere.
  for (const address of ['http://127.0.0.1:1/health', `${server.address}/health`, 'file:///etc/passwd', '']) {
    expect((await download(address)).status).toBe(400);
  }
});

// Each of these held the server for minutes, or failed it.
it.each([
  ['spaces in bold text', { type: 'paragraph', children: [{ text: `a${' '.repeat(1e6)}b`, bold: true }] }],
  ['empty lines', { type: 'paragraph', children: [{ text: `a${'\n'.repeat(1e6)}b` }] }],
  ['tags that never end', { type: 'code', children: [{ text: '<a'.repeat(1e6) }] }],
  ['a negative indent', { type: 'bulleted-list', properties: { indent: -5 }, children: [{ text: 'a' }] }],
  ['an endless indent', { type: 'bulleted-list', properties: { indent: 1e12 }, children: [{ text: 'a' }] }],
])('exports a page with %s', async (_, odd) => {
  const { id } = await send('POST', '/v1/pages', { title: 'Odd', content: [{ id: 'odd', ...odd }] });
  // Finding the title is the smaller part of the check. The export also has to finish within the
  // time limit of the test.
  for (const format of ['md', 'html']) expect(String(await exportPage(id, `format=${format}`))).toContain('Odd');
});

it('gives pages of the same title a file each', async () => {
  const { id } = await send('POST', '/v1/pages', { title: 'Top' });
  // Names that clash in different ways: by case, by the number a second Note would receive, and by
  // two spellings of the same accented letter. CON is reserved on Windows. Ninety emoji of 4 bytes
  // make 360 bytes, more than the 255 that common file systems allow for a name.
  const titles = ['Note', 'Note 2', 'note', 'Note', 'Caf\u00e9', 'Cafe\u0301', 'CON', '\u{1f600}'.repeat(90)];
  for (const title of titles) await send('POST', '/v1/pages', { title, parent_id: id });
  const names = Object.keys(await exportArchive(id, 'md'));
  // Compares the names as a file system does that ignores case and treats both spellings of an
  // accent alike. The extra one is the file of the page Top.
  expect(new Set(names.map((name) => name.toLowerCase().normalize())).size).toBe(1 + titles.length);
  expect(names).not.toContain('Top/CON.md');
  // Counted in bytes, since the limit applies to the encoded name and not to its characters.
  for (const name of names) expect(Buffer.byteLength(name.replace('Top/', ''))).toBeLessThan(256);
});

it('shows dates in a document as the app does, in the time zone of the reader', async () => {
  const database = await send('POST', '/v1/pages', { title: 'Trips', type: 'database' });
  // Shared by both date columns. The second replaces property_config after the spread and so
  // includes the time.
  const date = { property_type: 'date', property_config: { include_time: false } };
  const properties = [
    { property_id: 'title', property_name: 'Name', property_type: 'title' },
    { ...date, property_id: 'days', property_name: 'Days' },
    { ...date, property_id: 'start', property_name: 'Start', property_config: { include_time: true } },
  ].map((property, property_position) => ({ ...property, property_position }));
  await send('PUT', `/database-schema/${database.id}/reorder`, { properties });
  const row = await send('POST', '/v1/blocks', {
    type: 'database_row',
    database_id: database.id,
    properties: {
      title: 'Rome',
      days: { start: '2027-01-03', end: '2027-01-10' },
      start: { start: '2027-01-03T09:00:00.000Z' },
    },
  });
  // Nine o'clock UTC is ten in Berlin, which is one hour ahead in January. The range has no time,
  // so its days must not shift.
  const [days, start] = ['January 3, 2027 → January 10, 2027', 'January 3, 2027 10:00:00 AM'];
  const asText = async ({ id }: PageRecord, format: string) =>
    String(await exportPage(id, `format=${format}&timeZone=Europe/Berlin`));
  expect(await asText(database, 'md')).toContain(`| Rome | ${days} | ${start} |`);
  expect(await asText(row, 'html')).toContain(start);
  // A CSV keeps dates in a form programs can read, with the offset of the zone written out.
  expect(await asText(database, 'csv')).toContain('Rome,2027-01-03 → 2027-01-10,2027-01-03T10:00:00+01:00');
});

it('keeps what a toggle holds below it, and begins no list with an indent', async () => {
  // Builds a block whose children are its text followed by further blocks, the way nested blocks
  // are stored.
  const holding = (type: string, text: string, ...inner: object[]) => ({
    ...block(type, text),
    children: [{ text }, ...inner],
  });
  // This toggle holds text in two places: HTML in its content field and a block among its
  // children. The content must come first, with the tags turned into line breaks and bullets.
  const open = {
    ...holding('toggle', 'Plan', block('code', 'a\n\nb')),
    content: 'Go<div>early</div><ul><li>by</li><li>train</li></ul>',
  };
  // The third block is a paragraph with list items inside. There is no item above them, so they
  // must start without an indent, which Markdown would read as code.
  const content = [
    open,
    holding('toggle', 'Bags', block('bulleted-list', 'Tent'), holding('toggle', 'Small', block('to_do', 'Soap'))),
    holding('paragraph', 'Later', block('bulleted-list', 'Wash'), block('bulleted-list', 'Dry')),
  ];
  const { id } = await send('POST', '/v1/pages', { title: 'Trip', content });
  const markdown = String(await exportPage(id, 'format=md'));
  // Empty lines are dropped before comparing, so the blank line within the code does not show
  // here. The two spaces at the end of some lines are Markdown's sign for a line break.
  expect(markdown.split('\n').filter(Boolean)).toEqual([
    '# Trip',
    '- Plan',
    '    Go  ',
    '    early  ',
    '    • by  ',
    '    • train',
    '    ```',
    '    a',
    '    b',
    '    ```',
    '- Bags',
    '    - Tent',
    '    - Small',
    '        - [ ] Soap',
    'Later',
    '- Wash',
    '- Dry',
  ]);
  const html = String(await exportPage(id, 'format=html'));
  expect(html).toContain(
    '<details open dir="auto"><summary>Plan</summary><p dir="auto">Go\nearly\n• by\n• train</p><pre>',
  );
  // The inner toggle follows the closed list and lies directly in the outer one. The list of Soap
  // must end before its toggle does.
  expect(html).toContain(
    '<summary>Bags</summary><ul><li>Tent</li></ul><details open><summary>Small</summary><ul><li class="open">☐ Soap</li></ul></details></details>',
  );
});

it('says why a PDF could not be written', async () => {
  const { id } = await send('POST', '/v1/pages', { title: 'Long' });
  // ENOSPC is the code Node gives when no space is left on the disk.
  const fullDisk = Object.assign(new Error('write'), { code: 'ENOSPC' });
  for (const [failure, status, sentence] of [
    [new WorkerLimitError('This needs too much memory and was stopped.'), 422, /too much memory.*Markdown or HTML/],
    [fullDisk, 507, /disk is full/],
  ] as const) {
    // Each failure is used up by one export, so the next round starts with the real function until
    // its own failure is set.
    vi.mocked(runInWorker).mockRejectedValueOnce(failure);
    const reply = await anna.api(`/v1/pages/${id}/export?format=pdf`);
    expect([reply.status, await reply.json()]).toMatchObject([status, { error: expect.stringMatching(sentence) }]);
  }
});

it('refuses an archive of more text than the memory can hold, and still exports its first page', async () => {
  // Given the fixed id long, so that the SQL below can name it as parent and copy its owner.
  await anna.client.from('blocks').insert({ id: 'long', type: 'page', content: '[{"text":"Contents"}]' });
  // Adds 18 subpages of 15 million characters each, 270 million in all. The database makes the
  // text itself with repeat, so none of it has to be sent. Copying created_by makes the pages
  // belong to anna, and so part of her archive.
  await server.context.database.asService((sql) =>
    sql.query(`insert into talvo_mindra.blocks (type, parent_id, created_by, content)
      select 'page', 'long', created_by, repeat('x', 15000000) from talvo_mindra.blocks, generate_series(1, 18)
      where id = 'long'`),
  );
  // The refusal has to come as a clear 413 with its code, not as a crash for lack of memory.
  const archive = await anna.api('/v1/pages/long/export?include_children=true');
  expect([archive.status, await archive.json()]).toMatchObject([413, { code: 'too_large' }]);
  // Without the subpages just the short content of the first page is needed, so their size must
  // not matter.
  expect(await (await anna.api('/v1/pages/long/export')).text()).toContain('Contents');
}, 60_000);
