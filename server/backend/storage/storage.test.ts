/*
 * Drives the file storage of a running test server, mostly through the storage client of one
 * signed-up user and otherwise by plain HTTP, and checks the replies, the files folder and the
 * open file handles. The tests share that server, its user and a movable clock, and they run in
 * order. Each one therefore has to tidy up what a later one would notice: the first expects an
 * empty files folder at its end, and the one on broken uploads expects an empty list in its
 * bucket.
 */
import { readdir, readlink } from 'node:fs/promises';
import { request } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { InterruptedError } from '../../database/database';
import { askAndLeave, startTestServer, TEST_PASSWORD, type TestServer, type TestUser } from '../../testing';

let server: TestServer;
let ada: TestUser;
/**
 * Milliseconds that the server's time runs ahead of the real time. A test that moves it sets it
 * back to 0, or the sessions and addresses of later tests would be judged at the wrong time.
 */
let clock = 0;

beforeAll(async () => {
  // The function reads `clock` at each call, so a test can move the time of a server that is
  // already running.
  server = await startTestServer({ now: () => new Date(Date.now() + clock) });
  ada = await server.signUp('ada@example.com');
}, 60_000);
afterAll(() => server.close());

const picture = (text: string) => new Blob([text], { type: 'image/png' });
const filesOnDisk = () => readdir(join(server.dataDir, 'files'));

test('a file is uploaded once, replaced only when asked to, listed, and removed with its contents', async () => {
  const icons = ada.client.storage.from('talvo-mindra-icons');
  // The space, the umlaut and the apostrophe must survive the address, the database and the
  // listing unchanged.
  const path = `${ada.id}/1 ü'.png`;
  expect((await icons.upload(path, picture('one'))).error).toBeNull();
  expect((await icons.upload(path, picture('two'))).error).toMatchObject({
    statusCode: '409',
    message: 'The resource already exists',
  });
  expect((await icons.upload(path, picture('three'), { upsert: true })).error).toBeNull();
  expect(await (await icons.download(path)).data?.text()).toBe('three');
  // Of three uploads to one path, one was refused and one replaced the first, so a second file
  // here would be the contents that nobody can reach any more.
  expect(await filesOnDisk()).toHaveLength(1);

  await icons.upload(`${ada.id}/2.png`, 'as it is', { contentType: 'image/png' });
  await icons.upload(`${ada.id}/deep/3.png`, picture('deep'));
  const list = await icons.list(ada.id, { limit: 50, offset: 0, sortBy: { column: 'created_at', order: 'desc' } });
  // Newest first among the files, while `deep` stands at the end although its file came last: it
  // is a folder, and deeper files show only as their folder.
  expect(list.data?.map(({ name }) => name)).toEqual(['2.png', "1 ü'.png", 'deep']);
  // The text `as it is` has 8 bytes.
  expect(list.data?.[0]?.metadata).toMatchObject({ size: 8, mimetype: 'image/png' });
  expect((await icons.list(`${ada.id}/nothing`)).data).toEqual([]);

  await icons.remove([path, `${ada.id}/2.png`, `${ada.id}/deep/3.png`]);
  expect((await icons.list(ada.id)).data).toEqual([]);
  expect(await filesOnDisk()).toEqual([]);
});

test.each(['image/png', 'multipart/form-data; boundary=x'])(
  'an upload as %s that breaks off leaves nothing',
  async (type) => {
    const before = await filesOnDisk();
    await new Promise<void>((resolve) => {
      // The length promises 1000 bytes and far fewer are written, so the server is still waiting
      // for the rest when the connection ends.
      const headers = { Authorization: `Bearer ${ada.accessToken}`, 'Content-Type': type, 'Content-Length': 1000 };
      const upload = request(`${server.address}/storage/v1/object/talvo-mindra-media/${ada.id}/half.png`, {
        method: 'POST',
        headers,
      });
      // Destroying a request that has no reply yet makes it fail, and this is what ends the wait.
      upload.on('error', () => resolve());
      upload.write('--x\r\nContent-Disposition: form-data; name=""; filename="a"\r\n\r\nhalf of it');
      setTimeout(() => upload.destroy(), 200);
    });
    // The server notices the lost connection on its own time, so the folder is looked at
    // repeatedly. It is compared with its earlier state, whatever that held.
    await vi.waitFor(async () => expect(await filesOnDisk()).toEqual(before));
    expect((await ada.client.storage.from('talvo-mindra-media').list(ada.id)).data).toEqual([]);
  },
);

test.skipIf(process.platform !== 'linux')('a download whose reader leaves at once keeps no file open', async () => {
  const path = `${ada.id}/left.webm`;
  await ada.client.storage.from('talvo-mindra-media').upload(path, new Blob([Buffer.alloc(500_000)]));
  await askAndLeave(server.address, `/storage/v1/object/talvo-mindra-media/${path}`, ada);
  // This sees the server's files because the server runs in the same process as the test. A handle
  // may be closed between the listing and `readlink`, as the one of the listing itself is, and
  // that must not fail the whole check.
  const openFiles = async () => {
    const open = await readdir('/proc/self/fd');
    const paths = await Promise.all(open.map((name) => readlink(`/proc/self/fd/${name}`).catch(() => '')));
    return paths.filter((name) => name.startsWith(join(server.dataDir, 'files')));
  };
  await vi.waitFor(async () => expect(await openFiles()).toEqual([]), 5000);
  await ada.client.storage.from('talvo-mindra-media').remove([path]);
});

test('a file survives a connection that is lost after the commit, before its confirmation', async () => {
  const { database } = server.context;
  // Taken before the spy is in place, so that the replacement below still reaches the real method.
  const store = database.asUser.bind(database);
  // Only the next call is replaced: the work is done and awaited first, and only then does the
  // caller get an error. Later calls go to the real method again, which the download below relies
  // on.
  vi.spyOn(database, 'asUser').mockImplementationOnce(async (caller, work) => {
    await store(caller, work);
    throw new InterruptedError();
  });
  const media = ada.client.storage.from('talvo-mindra-media');
  // The uploader is told of a failure although the row exists. Removing the file in response would
  // leave a row without contents.
  expect((await media.upload(`${ada.id}/cut.png`, picture('all of it'))).error).not.toBeNull();
  expect(await (await media.download(`${ada.id}/cut.png`)).data?.text()).toBe('all of it');
  await media.remove([`${ada.id}/cut.png`]);
});

test('a signed address opens its own file until it ends, in parts, and as a download', async () => {
  const recordings = ada.client.storage.from('talvo-mindra-recordings');
  const path = `${ada.id}/talk 1.webm`;
  await recordings.upload(path, new Blob(['0123456789'], { type: 'video/webm' }));
  const address = (await recordings.createSignedUrl(path, 300)).data?.signedUrl ?? '';

  // Both ends of a range count, so 2-4 of the ten characters is `234`. A range without a start, as
  // below, counts from the end: -2 gives `89`.
  const part = await fetch(address, { headers: { Range: 'bytes=2-4' } });
  expect([part.status, part.headers.get('Content-Range'), await part.text()]).toEqual([206, 'bytes 2-4/10', '234']);
  const tail = await fetch(address, { headers: { Range: 'bytes=-2' } });
  expect(await tail.text()).toBe('89');
  const download = await fetch(`${address}&download=${encodeURIComponent('Täglich.webm')}`);
  expect(download.headers.get('Content-Disposition')).toBe("attachment; filename*=UTF-8''T%C3%A4glich.webm");

  await recordings.upload(`${ada.id}/other.webm`, picture('other'));
  // The other file exists, so the refusal comes from the changed path and not from a missing file.
  expect((await fetch(address.replace('talk%201', 'other'))).status).toBe(400);
  // One second more than the 300 that were asked for.
  clock += 301_000;
  expect((await fetch(address)).status).toBe(400);
  clock = 0;
  // Far more seconds than are granted: the address opens 10 seconds before seven days have passed,
  // and no longer 10 seconds after them.
  const longest = (await recordings.createSignedUrl(path, 3_000_000_000)).data?.signedUrl ?? '';
  clock += 7 * 24 * 3_600_000 - 10_000;
  expect((await fetch(longest)).status).toBe(200);
  clock += 20_000;
  expect((await fetch(longest)).status).toBe(400);
  clock = 0;
  expect((await recordings.createSignedUrl(`${ada.id}/none`, 300)).error?.message).toBe('The resource was not found');
});

test('a signed address ends with the session or the key that it was signed with', async () => {
  const path = `${ada.id}/plan.png`;
  await ada.client.storage.from('talvo-mindra-media').upload(path, picture('plan'));
  const { apiKeys, key } = await ada.send<{ apiKeys: { id: string }[]; key: string }>('POST', '/v1/api-keys', {
    name: 'script',
  });
  // A second session of the same user, which can end without touching the first.
  const phone = server.clientWith().auth;
  const { data } = await phone.signInWithPassword({ email: ada.email, password: TEST_PASSWORD });
  const signedBy = async (bearer: string) => {
    const headers = { Authorization: `Bearer ${bearer}` };
    const reply = await ada.api('/platform/storage/media/signed-url', { method: 'POST', body: { path }, headers });
    return (await reply.json()).data.signedUrl;
  };
  // The order matters for the lists of statuses below: first session, second session, key.
  const addresses = await Promise.all([ada.accessToken, data.session?.access_token ?? '', key].map(signedBy));
  const open = async () => Promise.all(addresses.map(async (address) => (await fetch(address)).status));
  expect(await open()).toEqual([200, 200, 200]);
  // The local scope ends just this session, so the address signed by the first one has to stay
  // open.
  await phone.signOut({ scope: 'local' });
  expect(await open()).toEqual([200, 400, 200]);
  await ada.send('DELETE', `/v1/api-keys/${apiKeys[0]?.id}`);
  expect(await open()).toEqual([200, 400, 400]);
});

test('covers open by a plain address, private files do not, and a page among them runs no scripts', async () => {
  const addressOf = async (bucket: string) => {
    const files = ada.client.storage.from(bucket);
    const path = `${ada.id}/page.html`;
    await files.upload(path, new Blob(['<script>steal()</script>'], { type: 'text/html' }));
    // The address is put together without asking the server, so a private bucket yields one too.
    // Whether it opens shows only when it is fetched.
    return files.getPublicUrl(path).data.publicUrl;
  };
  const cover = await fetch(await addressOf('talvo-mindra-cover-images'));
  expect(cover.status).toBe(200);
  // A browser runs no scripts in a sandboxed page unless the header allows them explicitly.
  expect(cover.headers.get('Content-Security-Policy')).toContain('sandbox');
  expect((await fetch(await addressOf('talvo-mindra-media'))).status).toBe(404);
});

test('the addresses that blocks store open and sign files by the names of the application', async () => {
  const path = `${ada.id}/images/cat.png`;
  await ada.client.storage.from('talvo-mindra-media').upload(path, picture('cat'));
  // The file was stored in the media bucket, yet it opens under another bucket name and with
  // `object/` before its path, as stored addresses have it.
  const view = await ada.api(`/platform/storage/dorudu-reder-images/view?path=${encodeURIComponent(`object/${path}`)}`);
  expect(await view.text()).toBe('cat');
  const body = { path, filePath: path, expiresIn: 86_400 };
  const reply = await ada.api('/platform/storage/media/signed-url', { method: 'POST', body });
  const { data } = await reply.json();
  expect(await (await fetch(data.signedUrl)).text()).toBe('cat');
  expect((await ada.api('/platform/storage/media/view?path=nothing')).status).toBe(404);
});
