/** What is kept in an import's folder, so that another turn or a restart need not read the archive from its start. */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { deserialize, serialize } from 'node:v8';
import { storedJson } from '../../../src/shared/storableJson';
import { flushFolder } from '../../flushFolder';
import type { NewBlock, NewFile, Slice } from './slices';

const NAMED_PROBLEMS = 20;

/** What the conversion has found out so far. */
export interface Findings {
  pieces: number;
  readPages: number;
  /** What could not be read, a sentence each; only the first ones are kept. */
  problems: string[];
  problemCount: number;
}

type StagedSlice = Slice & { findings?: Findings };

const sliceFile = (folder: string, index: number) => join(folder, `slice-${index}.json`);

export const readSlice = async (folder: string, index: number): Promise<StagedSlice> =>
  JSON.parse(await readFile(sliceFile(folder, index), 'utf8'));

const readSliceSync = (folder: string, index: number): StagedSlice =>
  JSON.parse(readFileSync(sliceFile(folder, index), 'utf8'));

/** A power cut leaves all of it or nothing, and all once this has returned. */
function writeWhole(file: string, content: string | Uint8Array): void {
  writeFileSync(`${file}.draft`, content, { mode: 0o600, flush: true });
  renameSync(`${file}.draft`, file);
  flushFolder(dirname(file));
}

export class Staging {
  readonly findings: Findings = { pieces: 0, readPages: 0, problems: [], problemCount: 0 };
  /** How many slices lie in the folder. */
  sliceCount = 0;
  readonly #stagedPieces: number;
  #loadedSlices = 0;
  #files: NewFile[] = [];
  #blocks: NewBlock[] = [];

  constructor(readonly folder: string) {
    while (existsSync(sliceFile(folder, this.sliceCount))) this.sliceCount += 1;
    const found = this.sliceCount > 0 && readSliceSync(folder, this.sliceCount - 1).findings;
    if (found) this.findings = { ...found, pieces: 0 };
    else this.sliceCount = 0;
    this.#stagedPieces = found ? found.pieces : 0;
  }

  /** Whether the next piece lies in the folder already. */
  get isRepeating(): boolean {
    return this.findings.pieces < this.#stagedPieces;
  }

  report(problem: string): void {
    if (this.isRepeating) return;
    this.findings.problemCount += 1;
    if (this.findings.problems.length < NAMED_PROBLEMS) this.findings.problems.push(problem);
  }

  countPage(): void {
    if (!this.isRepeating) this.findings.readPages += 1;
  }

  add(slice: Slice): void {
    writeWhole(sliceFile(this.folder, this.sliceCount), storedJson({ ...slice, findings: this.findings }));
    this.sliceCount += 1;
  }

  /** The file as it was staged; null for one that is yet to be unpacked, or that was found to be damaged. */
  stagedFile(path: string): NewFile | null {
    this.#load();
    return (this.#files[0]?.path === path && this.#files.shift()) || null;
  }

  /** The next page, database or row as it was staged; null when it is yet to be converted. */
  stagedBlock(): NewBlock | null {
    this.#load();
    return this.#blocks.shift() ?? null;
  }

  /** All files come before the first page, so one of the two lists is always used up first. */
  #load(): void {
    while (this.isRepeating && this.#files.length + this.#blocks.length === 0) {
      const { files, blocks } = readSliceSync(this.folder, this.#loadedSlices++);
      this.#files = files;
      this.#blocks = blocks;
    }
  }

  /** The result of costly work: made once, and read from the folder from then on. */
  once<Result>(name: string, make: () => Result): Result {
    const file = join(this.folder, name);
    if (existsSync(file)) return deserialize(readFileSync(file));
    const result = make();
    writeWhole(file, serialize(result));
    return result;
  }
}
