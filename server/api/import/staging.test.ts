/*
 * Runs the slice worker in a real worker thread's place of work, a temporary folder, and checks
 * that an interrupted import ends like an uninterrupted one. The damaged archive is first
 * converted whole; then folders are prepared that hold the upload and only the first slices, and
 * the worker runs on each. Findings and staged records must equal those of the whole run, so
 * nothing may be lost, doubled or reported twice.
 */
import { copyFile, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { runInWorker } from '../../workers/runInWorker';
import { UPLOAD_NAME } from './importSettings';
import type sliceExport from './sliceExport.worker';
import { type Findings, readSlice } from './staging';
import { exportId, type Files, PIXEL, zipOf } from './testing/sampleExport';

const settings = {
  importId: '6f9619ff-8b86-4011-b42d-00c04fc964ff',
  userId: 'ada',
  fileName: 'export.zip',
  origin: 'http://localhost',
  timeZone: 'UTC',
  firstPosition: 0,
};

/** Pages, a database with pages below its rows, and files; one page and one file are damaged. */
function archive(): Buffer {
  const files: Files = { [`Tasks ${exportId(1)}.csv`]: `Name,Cost\n${'Task,1\n'.repeat(40)}` };
  for (let number = 0; number < 40; number += 1) {
    files[`Tasks/Task ${exportId(100 + number)}.md`] = '# Task\n\nCost: 1\n\nText.';
    files[`Tasks/Task/Below ${exportId(200 + number)}.md`] = '# Below';
    files[`Page ${number} ${exportId(300 + number)}.md`] = `# Page ${number}\n\n![](${number}.png)\n\n${number}`;
    files[`${number}.png`] = PIXEL;
  }
  // Same paths as the loop used for number 20, so these replace two entries instead of adding any.
  files['20.png'] = 'spoiled file';
  files[`Page 20 ${exportId(320)}.md`] = 'spoiled page';
  // Level 0 leaves the contents uncompressed, so the word can be found in the archive. Seven
  // characters give way to seven, and latin1 maps each byte to one character and back, so all
  // offsets stay valid while the checksums of these two entries no longer fit.
  return Buffer.from(Buffer.from(zipOf(files, 0)).toString('latin1').replaceAll('spoiled', '???????'), 'latin1');
}

it('goes on after the slices that lie in the folder, and comes to the same end', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'staging-'));
  const slice = async (name: string): Promise<Findings & { records: string[] }> => {
    const findings = await runInWorker<typeof sliceExport>('sliceExport', [join(folder, name), settings], {
      userId: 'ada',
      timeoutMs: 60_000,
    });
    const count = (await readdir(join(folder, name))).filter((file) => file.endsWith('.json')).length;
    const records = [];
    for (let index = 0; index < count; index += 1) {
      const { findings: _, ...kinds } = await readSlice(join(folder, name), index);
      // Each run gives the blocks of a text new ids.
      for (const [kind, entries] of Object.entries(kinds)) {
        for (const entry of entries) records.push(kind + JSON.stringify({ ...entry, properties: null, content: null }));
      }
    }
    return { ...findings, records: records.sort() };
  };
  try {
    await mkdir(join(folder, 'whole'));
    await writeFile(join(folder, 'whole', UPLOAD_NAME), archive());
    const whole = await slice('whole');
    expect(whole.problems).toEqual(['The file "20.png" is damaged.', 'The page "Page 20" could not be read.']);
    const slices = (await readdir(join(folder, 'whole'))).filter((file) => file.endsWith('.json')).length;
    // With fewer slices, keeping 1 or 3 would not stop the import midway.
    expect(slices).toBeGreaterThan(5);
    for (const kept of [1, 3, slices]) {
      const name = `after ${kept}`;
      await mkdir(join(folder, name));
      for (const file of await readdir(join(folder, 'whole'))) {
        // Files without a slice number, such as the upload, count as 0 and are copied each time;
        // for 3, slices 0 to 2 come along.
        if (Number(/^slice-(\d+)/.exec(file)?.[1] ?? 0) < kept)
          await copyFile(join(folder, 'whole', file), join(folder, name, file));
      }
      expect(await slice(name)).toEqual(whole);
    }
  } finally {
    await rm(folder, { recursive: true });
  }
}, 60_000);
