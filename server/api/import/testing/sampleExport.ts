/** Small exports of our own making, for tests, journeys and benchmarks. */
import { strToU8, zipSync } from 'fflate';

/**
 * Maps each path in an archive to its content; text is stored as UTF-8, bytes as they are.
 */
export type Files = Record<string, string | Uint8Array>;

/** The id that an export would give its nth page. */
export const exportId = (number: number) => `a${number.toString(16).padStart(31, '0')}`;

/**
 * Level 0 stores contents uncompressed, for tests that change bytes in the finished archive. Since
 * the result is bytes, an archive can itself be a file in another one.
 */
export function zipOf(files: Files, level: 0 | 6 = 6): Uint8Array<ArrayBuffer> {
  const entries = Object.entries(files).map(([path, content]) => [
    path,
    typeof content === 'string' ? strToU8(content) : content,
  ]);
  return new Uint8Array(zipSync(Object.fromEntries(entries), { level }));
}

export const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * The ids for numbers 1 to 8; other pages here take numbers outside this range, so that none
 * collide.
 */
const [home, notes, tasks, projects, write, paint, today, garden] = [1, 2, 3, 4, 5, 6, 7, 8].map(exportId);
const inGarden = `Garden (Projects/Garden%20${garden}.csv)`;
/**
 * Two rows share the title Write and differ only in their ids, so a title alone cannot tell which
 * page is meant.
 */
const ofTasks = `Write (Tasks/Write%20${write}.csv), Write (Tasks/Write%20${paint}.csv)`;

/** A newer Markdown export: in a part, below a teamspace's folder, with folders that carry titles alone. */
export function markdownExport(): Uint8Array<ArrayBuffer> {
  // The rows called Write match their pages by values: 1.50 belongs to one id, 20.00 to the other.
  // The link to Gone leads to no entry, Stray has a page but no row in the table, and one Tasks
  // table has just the names while its _all twin has every column. In links, 100%.png is written
  // 100%25.png.
  const files: Files = {
    [`Home ${home}.md`]: [
      '# Home: our plans',
      `Read the **[notes](Home/Notes%20${notes}.md)** and [this](Home/Gone%20${exportId(99)}.md).`,
      `[Tasks](Home/Tasks%20${tasks}.csv)`,
      `[Заметки](Home/Notes%20${notes}.md)`,
      '![100%.png](Home/100%25.png)',
      '[backup.zip](Home/backup.zip)',
      '[page.html](Home/page.html)',
    ].join('\n\n'),
    [`Home/Notes ${notes}.md`]: `# Заметки\n\n- [x]  Seen\n\n[Write](Tasks/Write%20${paint}.md)`,
    'Home/100%.png': PIXEL,
    'Home/backup.zip': zipOf({ [`Inner ${exportId(50)}.md`]: '# Inner' }),
    'Home/page.html': '<script>alert(1)</script>',
    'Home/forgotten.txt': 'Nobody links to this.',
    [`Home/Tasks ${tasks}.csv`]: '\ufeffName\nWrite',
    [`Home/Tasks ${tasks}_all.csv`]: [
      '\ufeffName,Cost,Due,Project,Note',
      `Write,1.50,"March 1, 2025 2:00 PM",${inGarden},"two\nlines"`,
      `Write,20.00,"July 4, 2025 9:30 AM",${inGarden},`,
      '"@May 5, 2025",3.00,,,',
    ].join('\n'),
    [`Home/Tasks/Write ${paint}.md`]: '# Write\n\nCost: 20.00\nDue: July 4, 2025 9:30 AM\n\nThe dear one.',
    [`Home/Tasks/Write ${write}.md`]:
      '# Write\n\nCost: 1.50\nNote: two\nlines\nDue: March 1, 2025 2:00 PM\n\nHint: the cheap one.',
    [`Home/Tasks/@Today ${today}.md`]: '# @Today\n\nCost: 3.00\n\nThe dated one.',
    [`Home/Tasks/Stray ${exportId(9)}.md`]: '# Stray\n\nCost: 4.00',
    [`Home/Projects ${projects}_all.csv`]: `\ufeffName,Tasks\nGarden,"${ofTasks}"`,
    [`Home/Projects/Garden ${garden}.md`]: '# Garden',
  };
  const part = Object.entries(files).map(([path, content]) => [`Export-1234/Private & Shared/${path}`, content]);
  // The pages lie two archives deep, next to an entry that is no part of the export.
  return zipOf({
    'Export-1234-Part-1.zip': zipOf({ ...Object.fromEntries(part), 'Export-1234/index.html': '<ul></ul>' }),
    '__MACOSX/._noise': 'noise',
  });
}

/**
 * Title, body and header go in as given, so markup in them stays markup.
 */
export const htmlPage = (title: string, body: string, header = '') =>
  `<html><head><style>p{}</style></head><body><article class="page sans"><header>${header}<h1 class="page-title">${title}</h1></header><div class="page-body">${body}</div></article></body></html>`;
