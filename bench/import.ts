/*
 * Builds a large export archive on disk, drops it into a real browser window and measures the
 * import that follows. Generators yield the entries lazily, so writeZip puts them on disk piece by
 * piece instead of holding a gigabyte in memory. While the import runs, a separate process keeps
 * saving a page and this one samples the server's memory. The constants, the numbers given to
 * exportId and the item count awaited at the end depend on each other and have to change together.
 */
import { execFileSync, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, createReadStream, openSync, writeSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from '@playwright/test';
import { strToU8, Zip, ZipDeflate, ZipPassThrough } from 'fflate';
import { type Person, signIn, signUp, startServer } from '../journeys/fixtures';
import { findChromium } from '../scripts/prepare.mjs';
import { exportId } from '../server/api/import/testing/sampleExport';
import type { Figure } from './measure';

/**
 * Each section has a page of its own beside its 99, so 100 * (99 + 1) gives 10,000 pages.
 */
const SECTIONS = 100;
const PAGES_PER_SECTION = 99;
const DATABASES = 4;
const ROWS = 5000;
const IMAGES_PER_SECTION = 5;
/**
 * 2 ** 30 / 500 is 2,147,483.648 bytes, which is why the size is rounded up where the image is
 * made.
 */
const IMAGE_BYTES = 2 ** 30 / (SECTIONS * IMAGES_PER_SECTION);

type Entry = [path: string, content: string | Iterable<Uint8Array> | AsyncIterable<Uint8Array>];

/**
 * Takes the entries strictly one after another; the next is not asked for until the last has been
 * pushed whole.
 */
async function writeZip(file: string, entries: Iterable<Entry>): Promise<void> {
  const descriptor = openSync(file, 'w');
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    writeSync(descriptor, chunk);
  });
  for (const [path, content] of entries) {
    // Text is deflated, while random images and finished archives are stored as they are, since
    // deflating them would cost time and gain nothing.
    const entry = typeof content === 'string' ? new ZipDeflate(path) : new ZipPassThrough(path);
    zip.add(entry);
    for await (const chunk of typeof content === 'string' ? [strToU8(content)] : content) entry.push(chunk);
    // The empty last chunk ends the entry, because the loop cannot know which chunk of a stream is
    // the final one.
    entry.push(new Uint8Array(), true);
  }
  zip.end();
  closeSync(descriptor);
}

const SENTENCE = 'The **quick** brown fox jumps over the *lazy* dog, and then writes it all down for later. ';
const TEXT = `## Notes\n\n${SENTENCE.repeat(4)}\n\n- ${SENTENCE}\n    - ${SENTENCE}\n- [ ]  ${SENTENCE}\n\n> ${SENTENCE}\n\n${SENTENCE.repeat(3)}`;

/**
 * Pages are numbered from 1, which leaves section * 100 free for the section itself: page 7 of
 * section 3 gets 307, the section gets 300. The highest number is 9,999, below those of the tables
 * and rows.
 */
function* pageEntries(from: number, to: number): Generator<Entry> {
  for (let section = from; section < to; section += 1) {
    const links: string[] = [];
    for (let page = 1; page <= PAGES_PER_SECTION; page += 1) {
      const path = `Section${section}/Page${page} ${exportId(section * 100 + page)}.md`;
      links.push(`[Page${page}](${encodeURI(path)})`);
      yield [path, `# Page${page}\n\n${TEXT}`];
    }
    for (let image = 0; image < IMAGES_PER_SECTION; image += 1) {
      links.push(`![](Section${section}/${image}.png)`);
      yield [`Section${section}/${image}.png`, [randomBytes(Math.ceil(IMAGE_BYTES))]];
    }
    // The section's page comes last because its links are gathered while its pages and images are
    // yielded.
    yield [`Section${section} ${exportId(section * 100)}.md`, `# Section${section}\n\n${links.join('\n\n')}`];
  }
}

function* databaseEntries(): Generator<Entry> {
  // Rows are numbered from 100,000 without overlap: row 7 of Table1 gets 100,000 + 5,000 + 7 =
  // 105,007.
  const rowId = (database: number, row: number) => exportId(100_000 + database * ROWS + row);
  for (let database = 0; database < DATABASES; database += 1) {
    const lines = ['\ufeffName,Cost,Due,State,Related'];
    for (let row = 0; row < ROWS; row += 1) {
      // Days stay between 1 and 28, so row 29 is due on May 2; rows 0, 3, 6 and so on are done.
      // The date holds a comma and therefore needs its quotes in the CSV line.
      const [cost, due, state] = [`${row}.25`, `May ${(row % 28) + 1}, 2025 2:30 PM`, row % 3 ? 'Open' : 'Done'];
      // Only Table0 fills this column, each of its rows naming the row of the same number in
      // Table1.
      const related = database === 0 ? `Row${row} (Table1/Row${row}%20${rowId(1, row)}.csv)` : '';
      lines.push(`Row${row},${cost},"${due}",${state},${related}`);
      const text = `# Row${row}\n\nCost: ${cost}\nDue: ${due}\nState: ${state}\n\n${SENTENCE}`;
      yield [`Table${database}/Row${row} ${rowId(database, row)}.md`, text];
    }
    yield [`Table${database} ${exportId(90_000 + database)}_all.csv`, lines.join('\n')];
  }
}

async function writeExport(folder: string): Promise<string> {
  const [first, second, whole] = [join(folder, '1.zip'), join(folder, '2.zip'), join(folder, 'Export.zip')];
  await writeZip(first, pageEntries(0, SECTIONS / 2));
  await writeZip(
    second,
    (function* () {
      yield* pageEntries(SECTIONS / 2, SECTIONS);
      yield* databaseEntries();
    })(),
  );
  await writeZip(whole, [
    ['Export-1-Part-1.zip', createReadStream(first)],
    ['Export-1-Part-2.zip', createReadStream(second)],
  ]);
  // The parts are read as streams while the outer archive is written, so they can go only now.
  await Promise.all([rm(first), rm(second)]);
  return whole;
}

/**
 * ps gives the resident size in kilobytes. The call blocks this process while it runs.
 */
const megabytesOf = (pid: number) => Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)])) / 1024;

/** Saves a page again and again until the work has ended; gives the longest wait and the server's peak memory. */
async function watchServer(person: Person, server: { address: string; pid: number }, work: Promise<unknown>) {
  const { id } = await person.api<{ id: string }>('/v1/pages', { title: 'Meanwhile' });
  // Saving from a process of its own keeps the blocking ps calls here out of the measured waits.
  const saver = fork(join(import.meta.dirname, 'saver.js'), [
    `${server.address}/api/v1/pages/${id}`,
    person.accessToken,
  ]);
  const waits: number[] = [];
  saver.on('message', (wait) => waits.push(Number(wait)));
  let megabytes = 0;
  // The peak is the highest of samples 100 ms apart, so a shorter spike can go unseen.
  const timer = setInterval(() => {
    megabytes = Math.max(megabytes, megabytesOf(server.pid));
  }, 100);
  const stop = () => {
    clearInterval(timer);
    saver.send('end');
  };
  // The exit is listened for before the work can end, and stop runs even when the work fails, so
  // the saver is told to end either way.
  await Promise.all([once(saver, 'exit'), work.finally(stop)]);
  // Ascending order is what the percentiles of the caller rely on.
  return { waits: waits.sort((a, b) => a - b), megabytes };
}

/** 10,000 pages, 20,000 rows and 1 GB of media in two parts, dropped into a real window. */
export async function benchImport(): Promise<Figure[]> {
  const folder = await mkdtemp(join(tmpdir(), 'bench-import-'));
  const archive = await writeExport(folder);
  const server = await startServer(join(folder, 'data'));
  const browser = await chromium.launch({ executablePath: findChromium() });
  try {
    const person = await signUp(server.address, 'importer');
    const page = await browser.newPage({ baseURL: server.address });
    await signIn(page, person);
    await page.goto('/imports');
    await page.getByRole('button', { name: 'Start Import' }).click();
    // Taken after sign-in and with the dialog open, so that the growth leaves out what those steps
    // cost.
    const before = megabytesOf(server.pid);
    const start = performance.now();
    await page.getByRole('dialog').locator('input[type=file]').setInputFiles(archive);
    // 10,000 pages, 20,000 rows, 500 images and 4 tables make 30,504.
    const done = page.getByText('Successfully imported 30504 items.').waitFor({ timeout: 600_000 });
    const { waits, megabytes } = await watchServer(person, server, done);
    // With 201 waits, a share of 0.99 picks index 198 and a share of 1 the last, longest one.
    // Without waits the result is NaN, which report counts as over budget.
    const percentile = (share: number) => waits[Math.floor((waits.length - 1) * share)] ?? Number.NaN;
    console.log(
      `${waits.length} saves during the import, in ms: median ${percentile(0.5).toFixed(0)}, 99th percentile ${percentile(0.99).toFixed(0)}`,
    );
    return [
      {
        name: 'import of 10,000 pages, 20,000 rows and 1 GB',
        value: (performance.now() - start) / 1000,
        unit: 's',
        budget: 120,
      },
      { name: "growth of the server's memory during the import", value: megabytes - before, unit: 'MB', budget: 300 },
      { name: 'longest save during the import', value: percentile(1), unit: 'ms', budget: 150 },
    ];
  } finally {
    await browser.close();
    // The server's data lies inside the folder, so it stops before the folder is removed.
    await server.stop();
    await rm(folder, { recursive: true, force: true });
  }
}
