import { Hono } from 'hono';
import { asRecord, isPlainRecord } from '../../../src/shared/json';
import {
  type ComposedPrompt,
  type PromptOverrides,
  type PromptPreset,
  presetsOf,
  textOrEmpty,
} from '../../../src/shared/promptOverrides';
import type { ServerContext } from '../../context';
import { LOOK_UPS, type Sql } from '../../database/database';
import { isOperator, OPERATORS_ONLY } from '../../operators';
import { type ApiEnv, ApiFailure, readBody } from '../frame';
import { composePrompt } from './composePrompt';

/** A fixed id, so that two concurrent first saves upsert the same row. */
const RECORD_ID = 'prompt-overrides';

interface StoredOverrides {
  overrides: PromptOverrides;
  blockId: string | null;
  updated_at: Date | null;
}

interface Snapshot {
  version: number;
  presets: PromptPreset[];
  updated_at: Date | null;
}

const STORED = 'overrides, id as "blockId", updated_at';

async function readPromptOverrides(sql: Sql): Promise<StoredOverrides> {
  const [stored] = await sql.query<StoredOverrides>(
    `select ${STORED} from talvo_mindra.prompt_overrides where id = $1`,
    [RECORD_ID],
  );
  return stored ?? { overrides: {}, blockId: null, updated_at: null };
}

async function readSnapshot(sql: Sql): Promise<Snapshot> {
  const [snapshot] = await sql.query<Snapshot>(
    'select version, presets, updated_at from talvo_mindra.prompt_versions order by version desc limit 1',
  );
  return snapshot ?? { version: 0, presets: [], updated_at: null };
}

/** The prompts that operators edit, preview and publish. */
export function prompts({ database }: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  api.use('/admin/*', async (c, next) => {
    if (!(await isOperator(database, c.get('caller')))) throw new ApiFailure(403, OPERATORS_ONLY, 'forbidden');
    await next();
  });

  api.get('/admin/prompts/overrides', async (c) => c.json(await database.asUser(c.get('caller'), readPromptOverrides)));

  /** Replaces the whole set, or with `changed` and `removed` these entries of it alone. */
  api.put('/admin/prompts/overrides', async (c) => {
    const { overrides, changed, removed } = await readBody(c);
    const entries = changed ?? overrides;
    if (!isPlainRecord(entries)) throw new ApiFailure(400, 'The overrides must be a JSON object.', 'invalid_overrides');
    const [stored] = await database.asUser(c.get('caller'), (sql) =>
      sql.query<StoredOverrides>(
        `insert into talvo_mindra.prompt_overrides as stored (id, overrides) values ($1, $2::jsonb)
         on conflict (id) do update set updated_by = auth.uid(), updated_at = now(),
           overrides = case when $3 then stored.overrides - $4::text[] else '{}' end || excluded.overrides
         returning ${STORED}`,
        [RECORD_ID, JSON.stringify(entries), changed !== undefined, Array.isArray(removed) ? removed.map(String) : []],
      ),
    );
    return c.json(stored);
  });

  api.post('/admin/prompts/compose', async (c) => {
    const body = await readBody(c);
    const name = textOrEmpty(body.routeName);
    const { overrides, version } = await database.asUser(c.get('caller'), async (sql) => ({
      overrides: (await readPromptOverrides(sql)).overrides,
      version: (await readSnapshot(sql)).version,
    }));
    const systemPrompt = composePrompt(name, asRecord(body.params), { ...overrides, ...asRecord(body.overrides) });
    if (systemPrompt === null) throw new ApiFailure(400, 'There is no prompt for this route.', 'unknown_route');
    return c.json({ composed: { name, version, systemPrompt } satisfies ComposedPrompt });
  });

  api.post('/admin/prompts/publish', async (c) => {
    const [published] = await database.asUser(c.get('caller'), async (sql) => {
      const presets = presetsOf((await readPromptOverrides(sql)).overrides);
      return sql.query<Omit<Snapshot, 'presets'>>(
        'insert into talvo_mindra.prompt_versions (presets) values ($1::jsonb) returning version, updated_at',
        [JSON.stringify(presets)],
      );
    });
    return c.json(published);
  });

  return api;
}

/** The last published presets. The mail add-in asks for them without a token. */
export function publishedPresets({ database }: ServerContext): Hono {
  return new Hono().get('/prompts/presets', async (c) => c.json(await database.asService(readSnapshot, LOOK_UPS)));
}
