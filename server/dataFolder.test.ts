import { randomUUID } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { updateSearchIndex } from './api/search/searchIndex';
import { schemaSteps } from './database/migrations';
import type { ServerOptions } from './server';
import { actAt, startTestServer, TEST_POSTGRES, type TestServer, type TestUser } from './testing';

describe.skipIf(TEST_POSTGRES)('the data folder of the embedded database', { timeout: 90_000 }, () => {
  let dataDir: string;
  let server: TestServer | undefined;

  beforeEach(async () => {
    dataDir = await mkdtemp(join(tmpdir(), 'workspace-folder-'));
  });
  afterEach(async () => {
    await server?.close();
    await rm(dataDir, { recursive: true, force: true });
  });

  async function restart(meanwhile?: () => Promise<unknown>, options: Partial<ServerOptions> = {}) {
    await server?.close();
    await meanwhile?.();
    server = await startTestServer({ dataDir, ...options });
    return server;
  }
  const media = (user: TestUser) => user.client.storage.from('talvo-mindra-media');

  test('uploaded files outlive a start without their database, and are served again when it is back', async () => {
    const ada = await (await restart()).signUp('ada@example.com');
    await media(ada).upload(`${ada.id}/photo.png`, 'pixels');
    const [database, backup] = [join(dataDir, 'database'), join(dataDir, 'backup')];
    await restart(() => rename(database, backup));
    expect(await readdir(join(dataDir, 'stray-files'))).toHaveLength(1);
    const { address } = await restart(() => rm(database, { recursive: true }).then(() => rename(backup, database)));
    expect(await (await media(actAt(address, ada)).download(`${ada.id}/photo.png`)).data?.text()).toBe('pixels');
  });

  test('the upload of an import that never began goes, and that of a waiting one stays', async () => {
    const ada = await (await restart()).signUp('ada@example.com');
    const [lost, waiting] = [randomUUID(), randomUUID()];
    await ada.client.from('imports').insert({ id: waiting, file_name: 'export.zip', status: 'queued' });
    const imports = join(dataDir, 'imports');
    await restart(async () => {
      for (const id of [lost, waiting]) {
        await mkdir(join(imports, id), { recursive: true });
        await utimes(join(imports, id), 0, 0);
      }
    });
    expect(await readdir(imports)).toEqual([waiting]);
  });

  test('a backup that has dropped the empty folders opens', async () => {
    const ada = await (await restart()).signUp('ada@example.com');
    await ada.send('POST', '/v1/pages', { title: 'Kept' });
    const { address } = await restart(async () => {
      for (const entry of await readdir(dataDir, { recursive: true, withFileTypes: true })) {
        const path = join(entry.parentPath, entry.name);
        if (entry.isDirectory() && (await readdir(path)).length === 0) await rm(path, { recursive: true });
      }
    });
    expect(await actAt(address, ada).send('GET', '/v1/pages')).toMatchObject([{ title: 'Kept' }]);
  });

  test('a database from before a step was mended in place gets the mend', async () => {
    const old = await restart();
    const ada = await old.signUp('ada@example.com');
    const blocks = schemaSteps.find(({ name }) => name === '050-blocks')?.sql ?? '';
    const [trigger = ''] = /function talvo_mindra.prepare_block.*?\n\$\$;/s.exec(blocks) ?? [];
    await old.context.database.asService(async (sql) => {
      await sql.query(`create or replace ${trigger.replace('new.updated_at := old.updated_at;', 'null;')}`);
      await sql.query("delete from setup.steps where name = '061-catch-up'");
    });
    const saveAfterFirstBlock = async (user: TestUser) => {
      const { id, updated_at } = await user.send<{ id: string; updated_at: string }>('POST', '/v1/pages', {});
      await user.client.from('blocks').update({ has_children: true }).eq('id', id);
      return (await user.api(`/v1/pages/${id}`, { method: 'PUT', body: { expected_updated_at: updated_at } })).status;
    };
    expect(await saveAfterFirstBlock(ada)).toBe(409);
    expect(await saveAfterFirstBlock(actAt((await restart()).address, ada))).toBe(200);
  });

  test('the lock holds whatever its file says, as for a server in another container', async () => {
    await restart();
    await writeFile(join(dataDir, 'server.lock'), JSON.stringify({ pid: 2 ** 22 }));
    await expect(startTestServer({ dataDir })).rejects.toThrow('already runs');
  });

  test.each(['notes.txt', 'notes.txt/data', '/proc/data'])(
    'no server starts in %s, which is no folder',
    async (path) => {
      await writeFile(join(dataDir, 'notes.txt'), '');
      await expect(startTestServer({ dataDir: resolve(dataDir, path) })).rejects.toThrow('DATA_DIR must be a folder');
    },
  );

  test('no server starts with an empty or a missing secret', async () => {
    await writeFile(join(dataDir, 'token-secret'), '\n');
    await expect(restart()).rejects.toThrow('token-secret');
    await expect(restart(undefined, { settings: { DATABASE_URL: 'postgres://127.0.0.1:1/x' } })).rejects.toThrow(
      'SERVER_SECRET',
    );
  });

  test('whoever has stored much leaves the last room on the disk to the others', async () => {
    const MEGABYTE = 2 ** 20;
    let freeBytes = 2 ** 40;
    const server = await restart(undefined, { freeBytes: () => freeBytes });
    const [ada, bob] = [await server.signUp('ada@example.com'), await server.signUp('bob@example.com')];
    const canSave = async (user: TestUser) =>
      (await user.api('/v1/pages', { method: 'POST', body: {} })).status === 201;
    await media(ada).upload(`${ada.id}/film.mp4`, Buffer.alloc(5 * MEGABYTE));
    freeBytes = 257 * MEGABYTE;
    expect((await media(ada).upload(`${ada.id}/other.png`, 'pixels')).error?.message).toContain('more than your share');
    const refused = await ada.api('/v1/pages', { method: 'POST', body: {} });
    expect([refused.status, (await refused.json()).error]).toEqual([
      507,
      expect.stringContaining('more than your share'),
    ]);
    expect(await canSave(bob)).toBe(true);
    await media(ada).remove([`${ada.id}/film.mp4`]);
    freeBytes = 262 * MEGABYTE;
    await media(ada).upload(`${ada.id}/other.png`, 'pixels');
    expect(await canSave(ada)).toBe(true);
  });

  test('a recording may take what the disk and the share of its account hold when it begins, and is then stored', async () => {
    const MEGABYTE = 2 ** 20;
    const files = () => Promise.all(['files', 'uploads'].map((name) => readdir(join(dataDir, name)).catch(() => [])));
    let freeBytes = 2 ** 40;
    const server = await restart(undefined, { freeBytes: () => freeBytes });
    const ada = await server.signUp('ada@example.com');
    const send = (size: number) => {
      const body = new FormData();
      body.append('media', new Blob([new Uint8Array(size)], { type: 'video/webm' }), 'talk.webm');
      body.append('filePath', `${ada.id}/talk.webm`);
      const headers = { Authorization: `Bearer ${ada.accessToken}` };
      return fetch(`${server.address}/api/recordings/media`, { method: 'POST', body, headers });
    };
    const room = async () => (await ada.send<{ bytes: number }>('GET', '/recordings/room')).bytes;
    expect(await room()).toBeGreaterThan(2 ** 38);
    freeBytes = 276 * MEGABYTE;
    const bytes = await room();
    expect(bytes / MEGABYTE).toBeCloseTo(8, 0);
    expect([(await send(3 * bytes)).status, (await send(bytes)).status]).toEqual([507, 200]);
    expect((await files()).map(({ length }) => length)).toEqual([1, 0]);
    freeBytes = 200 * MEGABYTE;
    expect(await room()).toBe(0);
  });

  test('on a full disk writes are refused, reading and deleting go on; with room again, so does writing', async () => {
    let freeBytes = 2 ** 40;
    const server = await restart(undefined, { freeBytes: () => freeBytes });
    const ada = await server.signUp('ada@example.com');
    const { database } = server.context;
    const create = (title: string) => ada.send<{ id: string }>('POST', '/v1/pages', { title });
    const [one, other] = await Promise.all(['One', 'Other'].map(create));
    await updateSearchIndex(database, null);
    const kept = await create('Kept');
    const rows = () => ada.client.from('blocks');
    await media(ada).upload(`${ada.id}/photo.png`, 'pixels');
    const { key } = await ada.send<{ key: string }>('POST', '/v1/api-keys', { name: 'Script' });
    const openHome = () => ada.send('POST', '/v1/talvodocs/home/ensure', { migrate: true });
    await openHome();
    freeBytes = 200 * 2 ** 20;
    await openHome();
    const refused = await ada.api('/v1/pages', { method: 'POST', body: {} });
    expect([refused.status, (await refused.json()).error]).toEqual([507, expect.stringContaining('disk is full')]);
    expect((await media(ada).upload(`${ada.id}/other.png`, 'pixels')).error?.message).toContain('disk is full');
    const trashed = { in_trash: true, updated_at: new Date().toISOString(), last_edited_by: ada.id };
    expect(
      (
        await rows()
          .update({ ...trashed, content: 'More' })
          .eq('id', kept.id)
      ).status,
    ).toBe(507);

    // The room that is left belongs to deletions.
    const indexed = async () => {
      await updateSearchIndex(database, null);
      return database.asService((sql) => sql.query<{ id: string }>('select id from search.pages'));
    };
    expect(await indexed()).not.toContainEqual({ id: kept.id });
    expect(await indexed()).toContainEqual({ id: one?.id });
    await ada.send('DELETE', `/v1/pages/${one?.id}`);
    await ada.send('DELETE', `/v1/pages/${one?.id}?permanent=true`);
    expect(await indexed()).not.toContainEqual({ id: one?.id });
    const moveToTrash = () => rows().update(trashed).eq('id', other?.id).select('id').throwOnError();
    expect([(await moveToTrash()).data, (await moveToTrash()).data]).toEqual([[{ id: other?.id }], []]);
    expect(await ada.send('GET', '/v1/pages')).toContainEqual(expect.objectContaining({ title: 'Kept' }));
    await rows().delete().eq('id', other?.id).throwOnError();
    expect((await media(ada).remove([`${ada.id}/photo.png`])).data).toHaveLength(1);
    expect(await readdir(join(dataDir, 'files'))).toEqual([]);

    freeBytes = 11 * 2 ** 20;
    const { address } = await restart(undefined, { freeBytes: () => freeBytes });
    const again = actAt(address, ada);
    expect((await again.api(`/v1/pages/${kept.id}`, { method: 'DELETE' })).status).toBe(507);
    expect((await actAt(address, { ...ada, accessToken: key }).api('/v1/pages')).status).toBe(200);
    freeBytes = 2 ** 40;
    await again.send('POST', '/v1/pages', {});
    expect(await again.send('GET', '/v1/pages')).toHaveLength(3);
  });
});
