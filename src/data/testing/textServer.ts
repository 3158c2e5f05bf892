import { mergeLastText } from '../../../server/api/pages/mergeLastText';
import { addSave, lastSaveOf, mayReplace, readSaveName, type SaveName } from '../../shared/blocks/saveNames';
import { asRecord } from '../../shared/json';
import { mergePageChildrenIntoContent } from '../../shared/pageRecords';
import type { BlockRecord, JsonRecord, PageRecord } from '../../shared/records';
import type { Random } from './random';
import { samplePage } from './samplePage';

type Listener = (change: { new: JsonRecord; old: JsonRecord }) => void;

const pause = (milliseconds: number) => new Promise<void>((resolve) => setTimeout(resolve, milliseconds));

/** What the server does with the text of one page, behind a line on which all may be late, lost or sent twice. */
export class TextServer {
  /** The share of requests that go wrong. */
  trouble = 0;
  /** Windows that are gone: they send nothing any more. */
  readonly gone = new Set<string>();
  readonly listeners = new Set<Listener>();
  #content: string;
  #saves: SaveName[] = [];
  #revision = Date.parse('2026-01-01');
  readonly #rows = new Map<string, BlockRecord>();

  constructor(
    blocks: unknown,
    private readonly random: Random,
    private readonly conflict: Error,
    private readonly longestWay = 2500,
  ) {
    this.#content = JSON.stringify(blocks);
  }

  /** What a notice tells of the page. */
  get record(): JsonRecord {
    return { updated_at: new Date(this.#revision).toISOString(), saves: this.#saves };
  }

  read(): PageRecord {
    const page = samplePage('page', { ...this.record, content: this.#content, children: [...this.#rows.values()] });
    return mergePageChildrenIntoContent(page, page.children);
  }

  write(patch: JsonRecord): JsonRecord {
    const name = readSaveName(patch.save) ?? ['', 0];
    if (lastSaveOf(this.#saves, name[0]) !== name[1]) {
      const isCurrent = mayReplace(this.#saves, name, readSaveName(patch.text_from));
      const page = samplePage('page', { content: this.#content });
      const rows = [...this.#rows.values()];
      const merged = isCurrent || !patch.text_base ? null : mergeLastText(patch, page, rows, this.#saves);
      if (!isCurrent && !merged) throw this.conflict;
      const changes = merged ? merged.blockChanges : asRecord(patch.block_changes);
      const { upsert = [], remove = [] } = changes as { upsert?: BlockRecord[]; remove?: string[] };
      for (const row of upsert) this.#rows.set(row.id, { ...row, parent_id: 'page' });
      for (const id of remove) this.#rows.delete(id);
      const old = this.record;
      this.#content = String(merged ? merged.content : patch.content);
      this.#revision += 1000;
      this.#saves = addSave(this.#saves, name);
      if (merged) this.#saves = addSave(this.#saves, ['', this.#revision]);
      for (const tell of this.listeners) void this.#travel().then(() => tell({ new: this.record, old }));
    }
    return { ...this.record, block_changes_saved: true };
  }

  /** A request on its way: it may come late, twice, or not at all, and its answer may be lost. */
  async send<Answer>(handle: () => Answer, window = ''): Promise<Answer> {
    if (this.gone.has(window)) return new Promise(() => {});
    const kind = this.random.chance(this.trouble) ? this.random.below(4) : null;
    await this.#travel();
    if (kind === 0) throw new TypeError('Failed to fetch');
    if (kind === 1) throw Object.assign(new Error('Internal error'), { status: 500 });
    let answer = handle();
    await this.#travel();
    if (kind === 2) throw new TypeError('Failed to fetch');
    // Browsers repeat a request by themselves when the connection closes without an answer.
    if (kind === 3) answer = handle();
    return answer;
  }

  #travel(): Promise<void> {
    return pause(this.random.below(this.longestWay));
  }
}
