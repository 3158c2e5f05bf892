/*
 * Runs the page service against a test server, so that creating, saving, moving, exporting and
 * appending go through real requests. `fetch` is replaced only where a test needs a lost or
 * particular reply. All tests share one account and its pages, so what one leaves behind is there
 * for the next. The service is loaded after the sign-in; the import at the top brings in its type
 * alone.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { type SignedIn, signInToTestServer } from '../testing/signedIn';
import type { PageService as Service } from './PageService';

let workspace: SignedIn;
let PageService: typeof Service;

beforeAll(async () => {
  workspace = await signInToTestServer();
  ({ PageService } = await import('./PageService'));
}, 60_000);
afterAll(() => workspace?.server.close());

/**
 * The text equals the id, so a block can be found by either.
 */
const block = (id: string) => ({ id, type: 'paragraph', children: [{ text: id }] });
/**
 * Missing content becomes an empty string, which JSON.parse refuses, so a page without content
 * fails the test instead of passing as empty.
 */
const blockIds = (page: { content?: string }) => JSON.parse(page.content ?? '').map(({ id }: { id: string }) => id);

/**
 * Only the next request gets this reply; those after it reach the server again.
 */
const answerOnce = (reply: Response) => vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(reply);

// Refusals are logged as well.
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

describe('PageService', () => {
  it('gives a new page a title and an empty paragraph, and merges later changes key by key', async () => {
    // Empty content counts as none given: the page still gets a paragraph to write in.
    const page = await PageService.createPage({ content: '' });
    expect(page.title).toBe('Untitled');
    expect(JSON.parse(page.content ?? '')).toMatchObject([{ type: 'paragraph', children: [{ text: '' }] }]);
    await PageService.updatePage(page.id, { properties: { is_favorite: true } });
    // Sends one key only. If the properties were replaced as a whole, `is_favorite` would be gone.
    await PageService.updatePage(page.id, { properties: { is_locked: true } });
    expect((await PageService.getPage(page.id)).properties).toMatchObject({ is_favorite: true, is_locked: true });
  });

  it('makes one page when the reply to the request gets lost', async () => {
    // Kept before the spy is set, because inside the mock `globalThis.fetch` would be the spy
    // itself.
    const connection = globalThis.fetch;
    // The server does receive the request and makes the page; only the reply is lost. For the
    // client this looks the same as a request that never arrived.
    vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      await connection(...request);
      throw new TypeError('Failed to fetch');
    });
    const { id } = await PageService.createPage({ title: 'Made once' });
    // A repeated request that made another page would show here as a second entry, since no other
    // test uses this title.
    const found = (await PageService.getAllPages({ force: true })).filter(({ title }) => title === 'Made once');
    expect(found.map((page) => page.id)).toEqual([id]);
  });

  it('leaves what others have changed since a lost answer, when the window is hidden with newer changes', async () => {
    const { openDocument } = await import('./pageDocument');
    const page = await PageService.createPage({ title: 'Plan' });
    const document = openDocument(page, workspace.user.id);
    const connection = globalThis.fetch;
    // The first save arrives at the server but its answer does not, so the document cannot know
    // that the icon and owner are stored.
    const sent = vi.spyOn(globalThis, 'fetch').mockImplementationOnce(async (...request) => {
      await connection(...request);
      throw new TypeError('Failed to fetch');
    });
    document.changeIcon('🎯');
    document.changeProperties({ owner: 'Ann' });
    void document.queue.flushQueue();
    const stored = async () => (await PageService.getPage(page.id)).properties;
    // The others' change must come after the first save has reached the server, or that save would
    // overwrite it and the test would prove nothing.
    await vi.waitFor(() => expect(sent.mock.settledResults[0]?.type).toBe('rejected'));
    // Changes the same two fields that the unconfirmed save carried.
    await PageService.updatePage(page.id, { icon: '🚀', properties: { owner: 'Ben' } });
    document.changeProperties({ place: 'Rome' });
    // Sends while the first save is still unconfirmed. Only `place` may take effect: sending the
    // icon and owner along as new would undo 🚀 and Ben.
    document.sendUnsaved();
    await expect.poll(stored).toMatchObject({ place: 'Rome' });
    expect(await stored()).toMatchObject({ icon: '🚀', owner: 'Ben' });
    // Lets the queue finish, so that no save of this document runs on into the next test.
    document.queue.retry();
    await document.queue.whenSaved();
  });

  it('says with status and code why an update was refused', async () => {
    const { id } = await PageService.createPage();
    // A title and a content are tried separately, as both kinds of update have to respect the
    // expected time. The one from 2020 cannot match a page made just now.
    for (const patch of [{ title: 'New' }, { content: '[]' }]) {
      const update = PageService.updatePage(id, { ...patch, expected_updated_at: '2020-01-01T00:00:00Z' });
      await expect(update).rejects.toMatchObject({ status: 409, code: 'block_update_conflict' });
    }
    await expect(PageService.getPage(crypto.randomUUID())).rejects.toMatchObject({ status: 404 });
  });

  it('moves a page to the trash, lists it there, and brings it back with its text', async () => {
    const { id } = await PageService.createPage({ title: 'Old', content: JSON.stringify([block('a')]) });
    await PageService.moveToTrash(id);
    // Compares the whole trash, so no earlier test may leave a page there.
    expect((await PageService.getTrashedPages()).map((page) => page.id)).toEqual([id]);
    expect((await PageService.getAllPages()).some((page) => page.id === id)).toBe(false);
    expect(blockIds(await PageService.restoreFromTrash(id))).toEqual(['a']);
    expect((await PageService.getAllPages()).some((page) => page.id === id)).toBe(true);
    // Removes the row itself, so restoring afterwards finds nothing, unlike after moveToTrash.
    await PageService.deletePermanently(id);
    await expect(PageService.restoreFromTrash(id)).rejects.toThrow(`Page with ID ${id} not found or access denied`);
  });

  it('moves a page into a new teamspace, and out to the private top level', async () => {
    const top = await PageService.createPage({ title: 'Top' });
    const { id } = await PageService.createPage({ title: 'Inner', parentId: top.id });
    const team = await PageService.createTeamspace('Team');
    // 'root' takes the page out of its parent, and the team's id puts it at that teamspace's top
    // level, at position 0.
    expect(await PageService.moveBlock(id, 'root', team.id, 0)).toMatchObject({ parent_id: null, position: 0 });
    const listed = async () => (await PageService.getAllPages({ teamspaceId: team.id })).map((page) => page.id);
    expect(await listed()).toEqual([id]);
    // 'none' in place of a teamspace id stands for the private top level and is stored as null.
    expect(await PageService.moveBlock(id, 'root', 'none')).toMatchObject({ parent_id: null, teamspace_id: null });
    // The same list is read again without `force`, so it must not repeat the answer from before
    // the move.
    expect(await listed()).toEqual([]);
  });

  it('counts an edit as a version, and opening a page as none', async () => {
    const { id } = await PageService.createPage();
    await PageService.markPageOpened(id);
    // Making the page has left no version either, so the later list holds the title edit alone.
    expect(await PageService.getVersionHistory(id)).toEqual([]);
    await PageService.updatePage(id, { title: 'New' });
    const versions = await PageService.getVersionHistory(id);
    expect(versions).toMatchObject([{ changed_fields: ['title'], edited_by: workspace.user.email }]);
  });

  it('exports a page as the bytes that the server sends, and passes on why it cannot', async () => {
    const { id } = await PageService.createPage({ content: JSON.stringify([block('Words')]) });
    expect(await (await PageService.exportPage(id, 'html')).text()).toContain('Words');
    // Decoding the reply as text would drop the leading byte order mark, so equal bytes show that
    // the body was passed on as it came.
    const sent = new TextEncoder().encode('\ufeffName\r\nBäckerei');
    answerOnce(new Response(sent));
    expect(new Uint8Array(await (await PageService.exportPage(id, 'csv')).arrayBuffer())).toEqual(sent);
    // The raised message joins the error and the suggestion with a space.
    answerOnce(Response.json({ error: 'Too large.', suggestion: 'Export less.' }, { status: 400 }));
    await expect(PageService.exportPage(id)).rejects.toThrow('Too large. Export less.');
  });

  it('says whether shares can be saved, and what to do when that is unknown', async () => {
    const { getNativeShareSaveCapabilities: ask } = await import('./pageSharing');
    // Each status must give its own message, so a refusal must not be remembered for the next
    // call. As object keys the statuses are strings, hence the `Number` below.
    const refusals = { 403: 'Authentication expired.', 404: 'needs an update', 503: '(HTTP 503)' };
    for (const [status, message] of Object.entries(refusals)) {
      answerOnce(new Response(null, { status: Number(status) }));
      await expect(ask()).rejects.toThrow(message);
    }
    // Unlike the refusals above, a 401 does not end in an error here. It is given to one request
    // only; a further one reaches the server.
    answerOnce(new Response(null, { status: 401 }));
    expect(await ask()).toMatchObject({ create_request_replay: true, conditional_content_update: true });
  });

  it('lists archived pages from the table like the others', async () => {
    const { id } = await PageService.createPage({ title: 'Kept' });
    const listed = await PageService.getAllPages({ includeArchived: true, fetchAll: true, limit: 2 });
    // A page that came twice, for example at the border between two portions of the list, would
    // make the set smaller than the list.
    expect(new Set(listed.map((page) => page.id)).size).toBe(listed.length);
    expect(listed.map((page) => page.id)).toContain(id);
  });

  it('appends blocks once to a page, open or not, beside what somebody else wrote meanwhile', async () => {
    const { id } = await PageService.createPage({ content: JSON.stringify([block('a')]) });
    await PageService.appendToPage(id, [block('s1'), block('s2')]);
    // Goes past PageService: somebody else adds 'b' between the two appends, and the service is
    // not told.
    await workspace.user.send('PUT', `/v1/pages/${id}`, { content: JSON.stringify(['a', 'b', 's1', 's2'].map(block)) });
    // 's2' is already on the page and must not be doubled, so only 's3' is added, behind the 'b'
    // that the other wrote.
    await PageService.appendToPage(id, [block('s2'), block('s3')]);
    expect(blockIds(await PageService.getPage(id))).toEqual(['a', 'b', 's1', 's2', 's3']);
  });

  it('refuses to append where that could lose something', async () => {
    const { id } = await PageService.createPage({ content: 'not JSON' });
    const append = (...ids: string[]) => PageService.appendToPage(id, ids.map(block));
    // The content is unreadable already, yet the error is about the IDs: the blocks are checked
    // before the content.
    await expect(append('a', 'a')).rejects.toThrow('invalid block IDs');
    await expect(append('a')).rejects.toThrow('Could not read this page’s content safely.');
    // Makes the content readable in the same step, so that only the lock can be the reason for the
    // next refusal.
    await PageService.updatePage(id, { content: '[]', metadata: { isLocked: true } });
    await expect(append('a')).rejects.toThrow('Unlock this page');
    // The page is still locked, so the message shows that the trash is named ahead of the lock.
    await PageService.moveToTrash(id);
    await expect(append('a')).rejects.toThrow('Restore this page');
  });

  it('knows which account may open a page', async () => {
    const { id } = await PageService.createPage();
    const other = await workspace.server.signUp('other@example.com');
    // The token is passed in, so another account can be tried without signing in as it.
    expect(await PageService.probePageAccess(id, workspace.user.accessToken)).toBe(true);
    expect(await PageService.probePageAccess(id, other.accessToken)).toBe(false);
  });
});
