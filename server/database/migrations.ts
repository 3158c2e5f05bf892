import type { PGlite } from '@electric-sql/pglite';
import { schemaSteps } from '../schema';

/** Brings a database up to date: each step of `schema/` runs once, in order, wholly or not at all. */
export async function migrate(engine: PGlite): Promise<void> {
  await engine.exec(`
    create schema if not exists setup;
    create table if not exists setup.steps (name text primary key, done_at timestamptz not null default now());
  `);
  const done = new Set(
    (await engine.query<{ name: string }>('select name from setup.steps')).rows.map((row) => row.name),
  );
  for (const step of schemaSteps) {
    if (done.has(step.name)) continue;
    try {
      await engine.transaction(async (transaction) => {
        await transaction.exec(step.sql);
        await transaction.query('insert into setup.steps (name) values ($1)', [step.name]);
      });
    } catch (error) {
      throw new Error(`The database step ${step.name} failed: ${error instanceof Error ? error.message : error}`, {
        cause: error,
      });
    }
  }
}
