/*
 * Plays whole user stories through the data services against a test server that is started once
 * for all of them. The signed-in user acts through the services, while Ben, the second person,
 * acts through his own client. The stories share the server and its rows, so what one leaves
 * behind is there for the next. Several of them replace `fetch` to break the connection or lose
 * replies, and put the real one back themselves before they check what was stored.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { TestUser } from '../../server/testing';
import type { EditorBlock } from '../shared/records';
import type { CommentNode } from './comments/CommentService';
import { quickClock } from './testing/quickClock';
import { type SignedIn, signInToTestServer, storedBlock } from './testing/signedIn';

let signedIn: SignedIn;
let services: Awaited<ReturnType<typeof loadServices>>;
let ben: TestUser;

/**
 * The modules are imported here and not at the top, so that they load after `signInToTestServer`
 * has run. The types of `services` are derived from what this returns.
 */
async function loadServices() {
  const { BackendClient } = await import('../core/backend/BackendClient');
  const { logger } = await import('../shared/logger');
  const { BacklinkService } = await import('./comments/BacklinkService');
  const { BlockService } = await import('./blocks/BlockService');
  const { CommentService } = await import('./comments/CommentService');
  const { createDatabaseOperations } = await import('./databases/databaseOperations');
  const { MentionService } = await import('./comments/MentionService');
  const { recordCopiedMentions } = await import('./comments/copiedMentions');
  const { PageService } = await import('./pages/PageService');
  const { addDocument } = await import('./pages/openPages');
  const { openPageQueue, PageDocument, pageServices } = await import('./pages/pageDocument');
  const { SyncedBlockService } = await import('./blocks/SyncedBlockService');
  // The signed-in frame keeps the live connection open all the time.
  BackendClient.channel(`workspace:${signedIn.user.id}`).subscribe();
  return {
    logger,
    BacklinkService,
    addDocument,
    openPageQueue,
    PageDocument,
    pageServices,
    BlockService,
    CommentService,
    createDatabaseOperations,
    MentionService,
    recordCopiedMentions,
    PageService,
    SyncedBlockService,
  };
}

// The order matters: signing up Ben needs the server, and `loadServices` reads `signedIn.user.id`
// for its channel.
beforeAll(async () => {
  signedIn = await signInToTestServer();
  ben = await signedIn.server.signUp('ben@example.com');
  services = await loadServices();
}, 60_000);
// `signedIn` is still undefined if the setup failed early; the `?.` keeps that first error from
// being followed by a second one.
afterAll(() => signedIn?.server.close());

/**
 * Without an id each call makes a new block. Passing the same id again makes the next write a
 * change to the same block.
 */
const paragraph = (text: string, id = crypto.randomUUID()) => ({ id, type: 'paragraph', children: [{ text }] });

/** Opens a page for writing, as its editor does. */
async function openPage(pageId: string) {
  // The page is read from the server at this moment, so it must have been created before. Apart
  // from the queue's clock, the document gets the real `pageServices`.
  const document = new services.PageDocument(await services.PageService.getPage(pageId), signedIn.user.id, {
    ...services.pageServices,
    openQueue: (opened) => services.openPageQueue(opened, quickClock(50)),
  });
  services.addDocument(document);
  const write = (...blocks: EditorBlock[]) => document.edit(blocks, { showText: () => {}, forgetHistory: () => {} });
  // `close` is the function that `hold` returned, so calling it lets go of the document. It does
  // not wait for the queue; a story that needs the text stored has to wait for that itself.
  return { queue: document.queue, write, close: document.hold(() => {}) };
}

it('writes on through a broken connection, and nothing is missing afterwards', async () => {
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const { id } = await services.PageService.createPage({ title: 'Plan', content: '[]' });
  const { queue, write, close } = await openPage(id);
  const blockId = crypto.randomUUID();

  // Kept to be put back below; until then every request made through the global `fetch` fails as
  // it does without a network.
  const connection = globalThis.fetch;
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed')));
  // All four writes carry the same block id, as typing in one line does. The pause after each
  // gives the queue time to try sending while the connection is down.
  for (const letters of ['W', 'Wr', 'Writ', 'Written']) {
    write(paragraph(letters, blockId));
    await new Promise((resolve) => setTimeout(resolve, 60));
  }
  // Waits until a failure has really been noted. If the connection came back sooner, the story
  // could pass without a single failed save.
  await vi.waitFor(() => expect(queue.getState().lastError).toBeTruthy());
  vi.stubGlobal('fetch', connection);
  write(paragraph('Written offline', blockId));
  // The state must match exactly: nothing waits, nothing is being sent, and the earlier error is
  // cleared.
  await vi.waitFor(() => expect(queue.getState()).toEqual({ pendingCount: 0, isSaving: false, lastError: null }));
  close();
  // Read from the server and not from the document, which would show the text even if it had never
  // been stored. The array must hold exactly one block, so the five writes may not pile up as
  // separate lines.
  const page = await services.PageService.getPage(id);
  expect(JSON.parse(page.content ?? '')).toMatchObject([{ id: blockId, children: [{ text: 'Written offline' }] }]);
});

it('keeps a row’s page while its status changes in the table', async () => {
  const { PageService } = services;
  const database = await PageService.createPage({ title: 'Tasks', type: 'database' });
  const operations = services.createDatabaseOperations(signedIn.user.id, () => {});
  const row = await operations.addNewRow(database.id);
  // The result is not put back into `row`, so that object stays as it was when the row was added
  // and is out of date from here on.
  await operations.updateCell(row.id, 'status', 'started', [row]);

  const { write, close } = await openPage(row.id);
  write(paragraph('What happened'));
  // Back in the table at once, which still holds the row as it was loaded.
  close();
  // Nothing has waited for the text to be saved, and the `row` passed in knows nothing of it. The
  // status must change without writing the old, empty content over the page.
  await operations.updateCell(row.id, 'status', 'done', [row]);
  const page = await PageService.getPage(row.id);
  expect(page.content).toContain('What happened');
  expect(page.properties.status).toBe('done');
  // Still one row in the database: neither writing in its page nor changing the cell has made
  // another.
  const rows = await signedIn.user.client.from('blocks').select('id').eq('database_id', database.id);
  expect(rows.data).toEqual([{ id: row.id }]);
});

it('lets two people talk about a row that belongs to nobody', async () => {
  const { CommentService, PageService } = services;
  await ben.client.from('profiles').update({ full_name: 'Ben' }).eq('id', ben.id);
  const rowId = crypto.randomUUID();
  const database = await PageService.createPage({ title: 'Shared', type: 'database' });
  // Inserted directly through the client, as the story needs an id that it knows beforehand and a
  // bare record.
  const record = { id: rowId, type: 'database_row', database_id: database.id, properties: {} };
  expect((await signedIn.user.client.from('blocks').insert(record)).error).toBeNull();
  // Only older workspaces have such rows; no user can make one.
  await signedIn.server.context.database.asService((sql) =>
    sql.query('update talvo_mindra.blocks set created_by = null where id = $1', [rowId]),
  );
  // The thread belongs to this cell, while `page_id` of its comments is the row. That is why the
  // subscription below goes by `rowId` and the thread is read by `cell`.
  const cell = `database-cell:${database.id}:${rowId}:status`;

  let seen: CommentNode[] = [];
  const changes: string[] = [];
  let unsubscribe = () => {};
  // Resolves when the channel reports that it has joined. A comment created before that could be
  // missed, and `seen` would stay empty.
  await new Promise<unknown>((onJoin) => {
    unsubscribe = CommentService.subscribeToComments(
      rowId,
      async (kind, comment) => {
        expect(comment.block_id).toBe(cell);
        changes.push(kind);
        // An event only says that something changed; the thread is read anew each time, so `seen`
        // shows what the server returns, with authors and nested replies.
        seen = await CommentService.getBlockComments(cell);
      },
      onJoin,
    );
  });
  // Pasted text can hold characters that no database takes.
  const mine = await CommentService.createComment({ block_id: cell, page_id: rowId, content: 'Is this\0 right?' });
  await vi.waitFor(() => expect(seen).toMatchObject([{ content: 'Is this right?', author: { id: signedIn.user.id } }]));

  // Sent with Ben's own client, because the services act as the signed-in user.
  // `parent_comment_id` should place it under the first comment, so `seen` still has one entry at
  // the top.
  const answer = { block_id: cell, page_id: rowId, content: 'Yes', parent_comment_id: mine.id, created_by: ben.id };
  expect((await ben.client.from('comments').insert(answer)).error).toBeNull();
  await vi.waitFor(() => expect(seen).toMatchObject([{ replies: [{ content: 'Yes', author: { full_name: 'Ben' } }] }]));
  // Replies count here, which gives 2, whereas `countOpenThreads` below gives 1 for the same cell.
  // The id `another` has no comments and gets no entry at all.
  expect((await ben.client.rpc('get_comment_count', { p_block_id: cell })).data).toBe(2);
  expect(Object.keys(await CommentService.getPageComments(rowId))).toEqual([cell]);
  expect(await CommentService.countOpenThreads([rowId, 'another'])).toEqual({ [cell]: 1 });

  expect(await CommentService.resolveComment(mine.id)).toMatchObject({ resolved_by: signedIn.user.id });
  await vi.waitFor(() => expect(seen).toMatchObject([{ is_resolved: true }]));
  await CommentService.deleteComment(mine.id);
  await vi.waitFor(() => expect(seen).toEqual([]));
  // Two comments and the resolving give these three. What the deletion sends after them is left
  // open, so the rest of the list is not compared.
  expect(changes.slice(0, 3)).toEqual(['insert', 'insert', 'update']);
  unsubscribe();
});

it('makes a change once whose answer gets lost, and tells its outcome', async () => {
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const page = await services.PageService.createPage({ title: 'Letter' });
  const comment = { block_id: page.id, page_id: page.id, content: 'Is this right?' };
  // The last change looks up its comment only when it runs, since that comment does not exist
  // until the first one is done.
  const changes = [
    () => services.CommentService.createComment(comment),
    () => services.PageService.createTeamspace('Garden'),
    async () =>
      services.CommentService.deleteComment((await services.CommentService.getBlockComments(page.id))[0]?.id ?? ''),
  ];
  // Gives the number of comments on the page and of teamspaces called Garden. A change that was
  // made twice would show up as a 2.
  const counts = async () => [
    (await services.CommentService.getBlockComments(page.id)).length,
    (await signedIn.user.client.from('teamspaces').select('id').eq('name', 'Garden')).data?.length,
  ];
  const connection = globalThis.fetch;
  let lost = 0;
  // The request reaches the server first, and then its reply is thrown away, so the change is made
  // although the caller sees a failure. Reads pass through untouched.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const reply = await connection(...request);
    // An even `lost` means that the reply to the next write is dropped; an odd one lets the
    // repeated request through. It goes from 0 to 1 at the loss, and the loop below adds 1 after
    // the change, so that the next change loses its reply too.
    if ((request[1]?.method ?? 'GET') === 'GET' || lost % 2 === 1) return reply;
    lost += 1;
    throw new TypeError('Failed to fetch');
  });
  const seen = [];
  for (const change of changes) {
    await change();
    lost += 1;
    seen.push(await counts());
  }
  vi.stubGlobal('fetch', connection);
  // Three changes with one lost reply and one step of the loop each make 6. The pairs show the
  // comment appear, then the teamspace, and then the comment go, each exactly once.
  expect([lost, seen]).toEqual([
    6,
    [
      [1, 0],
      [1, 1],
      [0, 1],
    ],
  ]);
});

it('takes a file for stored that the browser sent again because the reply got lost', async () => {
  const { uploadEditorFile } = await import('./blocks/mediaStorage');
  const connection = globalThis.fetch;
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    // Storage requests are sent twice and the caller gets the second reply, which comes from a
    // server that already holds the file. The upload must still count as successful.
    if (String(request[0]).includes('/storage/')) await connection(...request);
    return connection(...request);
  });
  const { filePath } = await uploadEditorFile(new File(['bytes'], 'Plan.txt', { type: 'text/plain' }));
  // Put back before the download, so that this one is sent once and reads what the upload left.
  vi.stubGlobal('fetch', connection);
  const stored = await signedIn.user.client.storage.from('talvo-mindra-media').download(filePath);
  expect(await stored.data?.text()).toBe('bytes');
});

it('does not take comments that cannot be read for an empty thread', async () => {
  vi.spyOn(services.logger, 'warn').mockImplementation(() => {});
  // The first reply is a well-formed empty list, and only its header says that the comments are
  // not available. The second has status 200 but is no list, and the third is an error of a
  // gateway.
  const replies = [
    [Response.json([], { headers: { 'X-TalvoMindra-Comments-Available': 'false' } }), 'temporarily unavailable'],
    [Response.json({}), 'could not be read'],
    [new Response('Bad gateway', { status: 502 }), 'Comment request failed with status 502'],
  ] as const;
  for (const [reply, message] of replies) {
    // Serves one request; another would go to the real server. So the call has to be refused
    // because of this very reply.
    vi.spyOn(globalThis, 'fetch').mockResolvedValueOnce(reply);
    await expect(services.CommentService.getBlockComments('cell')).rejects.toThrow(message);
  }
});

it('finds what an "@" can mean, and tells a page at once who mentions it', async () => {
  const { BacklinkService, MentionService, PageService } = services;
  const { openDocument } = await import('./pages/pageDocument');
  const page = await PageService.createPage({ title: 'Garden, (north)' });
  const source = await PageService.createPage({ title: 'Diary', icon: '📓' });
  await ben.client.from('profiles').update({ full_name: 'Ben, the builder' }).eq('id', ben.id);
  // The search text lies in the middle of the title, "Garde[n, (n]orth)", and its comma and
  // bracket must be taken as plain characters, though they have a meaning in filter strings.
  expect(await MentionService.searchTargets('n, (n', 'page')).toMatchObject([{ id: page.id, subtitle: 'Page' }]);
  // No title given in these stories contains this word, so a hit would come from some other part
  // of a record.
  expect(await MentionService.searchTargets('type', 'page')).toEqual([]);
  await PageService.createPage({ title: 'Shed', icon: { type: 'external', url: 'https://files.example/shed.png' } });
  expect(await MentionService.searchTargets('shed', 'page')).toMatchObject([
    { icon: 'https://files.example/shed.png' },
  ]);
  // A page that was renamed a moment ago has its new name, saved or not.
  const open = openDocument(source, '');
  open.changeTitle('Journal');
  const offered = await MentionService.searchTargets('', 'page');
  expect(offered.find(({ id }) => id === source.id)?.title).toBe('Journal');
  // The id given as the last argument moves that page to the end: the one offered first before now
  // comes last.
  expect((await MentionService.searchTargets('', 'page', 10, offered[0]?.id)).at(-1)).toEqual(offered[0]);
  // The server still has the old title, but the open document has the new one, and a search must
  // not find the page by a name it no longer shows.
  expect(await MentionService.searchTargets('diary', 'page')).toEqual([]);
  // Drops the unsaved title, so the stored name remains "Diary", which the backlink below expects.
  open.queue.discard();
  expect(await MentionService.searchTargets('ben,', 'person')).toMatchObject([{ id: ben.id, type: 'person' }]);
  // In a database pattern this sign matches anything. Taken literally, it finds nobody.
  expect(await MentionService.searchTargets('%', 'person')).toEqual([]);
  expect(await MentionService.searchTargets('tom', 'date')).toMatchObject([{ title: 'Tomorrow' }]);

  expect(await BacklinkService.getBacklinks(page.id)).toEqual([]);
  const follower = vi.fn();
  const unsubscribe = BacklinkService.subscribeToBacklinks(page.id, follower);
  // Two panels of the same page share one channel.
  const second = vi.fn();
  const unsubscribeSecond = BacklinkService.subscribeToBacklinks(page.id, second);
  const mention = { source_block_id: 'block', source_page_id: source.id, mention_type: 'page', target_id: page.id };
  const shown = { source_page_id: source.id, source_page_title: 'Diary', source_page_icon: '📓', link_type: 'mention' };
  // The first ones may come before the channel is open.
  const mentionUntilSeen = async () => {
    await MentionService.createMention(mention);
    for (const listener of [follower, second]) expect(listener).toHaveBeenCalledWith([expect.objectContaining(shown)]);
  };
  // Tries again every 200 ms and creates another mention each time, until both followers have been
  // called. So the number of mentions is unknown afterwards, and the clean-up goes through
  // whatever it finds.
  await vi.waitFor(mentionUntilSeen, { interval: 200, timeout: 5000 });
  unsubscribe();
  unsubscribeSecond();
  const mentions = await MentionService.getMentionsOnPage(source.id);
  expect(mentions).not.toHaveLength(0);
  for (const { id } of mentions) await MentionService.deleteMention(id);
  expect(await MentionService.getMentionsOnPage(source.id)).toEqual([]);
});

it('shows a backlink for a mention in copied text, once', async () => {
  const { BacklinkService, PageService, MentionService, recordCopiedMentions } = services;
  const [garden, diary] = [await PageService.createPage({ title: 'Garden' }), await PageService.createPage({})];
  const link = (text: string) => ({ text, href: `/files/editor/${garden.id}`, page_id: garden.id });
  const item = { id: 'item', type: 'bulleted-list', children: [{ text: 'See ' }, link('@Garden')] };
  // The same mention occurs twice in the nested items, under the ids `item` and `again`, and
  // neither is at the top level of the list.
  const list = { id: 'list', type: 'bulleted-list', children: [{ text: 'Plants' }, item, { ...item, id: 'again' }] };
  // The second round is given the mentions that the first one stored, and must add nothing.
  for (let time = 0; time < 2; time++) {
    await recordCopiedMentions(diary.id, [list], await MentionService.readMentionsOnPage(diary.id));
  }
  const mentions = await MentionService.getMentionsOnPage(diary.id);
  // One mention is left out of four chances: two items in two rounds. It belongs to the item that
  // comes first, and its text has lost the "@".
  expect(mentions).toMatchObject([{ source_block_id: 'item', target_id: garden.id, display_text: 'Garden' }]);
  expect(await BacklinkService.getBacklinks(garden.id)).toMatchObject([{ source_page_id: diary.id }]);
});

it('shows one block on two pages until the copy is unlinked', async () => {
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const { BlockService, PageService, SyncedBlockService } = services;
  const [from, to] = [await PageService.createPage({}), await PageService.createPage({})];
  const { id: source, type, children } = paragraph('One');
  await BlockService.createBlocks([{ id: source, type, parentId: from.id, properties: { children } }]);
  const { instance_block_id: copy } = await SyncedBlockService.createSyncedCopy(source, to.id);
  await SyncedBlockService.createSyncedCopy(source, (await PageService.createPage({})).id);
  // Two copies were made, on two pages, and two instances are listed; the source is not counted
  // among them.
  expect(await SyncedBlockService.getSyncedInstances(source)).toHaveLength(2);
  expect(await SyncedBlockService.findSources([source])).toEqual(new Set([source]));
  await SyncedBlockService.propagateChanges(source, undefined, { children: [{ text: 'Two' }] });
  // The source is a paragraph, but its copy is stored as a `synced_block` that points to it and
  // holds the text itself.
  expect(await storedBlock(signedIn, copy)).toMatchObject({
    type: 'synced_block',
    properties: { synced_from: source, children: [{ text: 'Two' }] },
  });

  await expect(SyncedBlockService.unlinkInstance(source)).rejects.toThrow('Cannot unlink the original block');
  await SyncedBlockService.unlinkInstance(copy);
  const unlinked = await storedBlock(signedIn, copy);
  // Once unlinked, the copy takes the type of its source and keeps the last text it had, without a
  // pointer to where that came from.
  expect(unlinked).toMatchObject({ type: 'paragraph', properties: { children: [{ text: 'Two' }] } });
  expect(unlinked?.properties).not.toHaveProperty('synced_from');
  expect(await SyncedBlockService.getSyncInfo(copy)).toBeNull();
  await expect(SyncedBlockService.unlinkInstance(copy)).rejects.toThrow('Block is not a synced instance');
});

it('keeps a synced block and its copy alike, and links them again only where nothing would be overwritten', async () => {
  vi.spyOn(services.logger, 'error').mockImplementation(() => {});
  const { PageService, SyncedBlockService } = services;
  const from = await PageService.createPage({});
  const to = await PageService.createPage({ content: 'Plain words' });
  // `line` is made once, so the line within the block keeps its id through all the saves and only
  // its text differs.
  const [source, line] = [crypto.randomUUID(), paragraph('')];
  // Saves one synced block through its page. A `text` of null removes the block, and anything else
  // writes it; the source points to nothing, and any other id points to the source. `patch` adds
  // further fields to the update.
  const save = (pageId: string, id: string, text: string | null, patch = {}) => {
    const properties = { synced_from: id === source ? null : source, children: [{ ...line, children: [{ text }] }] };
    const [upsert, remove] = text === null ? [[], [id]] : [[{ id, type: 'synced_block', properties }], []];
    return PageService.updatePage(pageId, { block_changes: { upsert, remove }, ...patch });
  };
  const textOf = async (pageId: string) => (await PageService.getPage(pageId)).content;

  await save(from.id, source, 'First');
  const { instance_block_id: copy } = await SyncedBlockService.createSyncedCopy(source, to.id);
  // The text that the page had before must stay, and stand above the copy.
  expect(await textOf(to.id)).toMatch(/Plain words.*First/);
  await expect(SyncedBlockService.createSyncedCopy(source, to.id)).rejects.toThrow('already shows this block');

  // This time is read before the copy is written. Writing the copy changes the source's page too,
  // so a save that still expects the old time is answered with 409, and "Unaware" never replaces
  // the newer text.
  const { updated_at: seen } = await PageService.getPage(from.id);
  await save(to.id, copy, 'From the copy');
  await expect(save(from.id, source, 'Unaware', { expected_updated_at: seen })).rejects.toMatchObject({ status: 409 });
  expect(await textOf(from.id)).toContain('From the copy');

  // The source is removed and comes back with the same words that the copy shows. Nothing would be
  // lost by linking them, so the next text, "Brought back", reaches the copy.
  await save(from.id, source, null);
  await save(from.id, source, 'From the copy');
  await save(from.id, source, 'Brought back');
  expect(await textOf(to.id)).toContain('Brought back');

  // This time the copy is rewritten while the source is away. The returning source says "Brought
  // back" and the copy "On its own", so they stay apart, and a later change to the source leaves
  // the copy alone as well.
  await save(from.id, source, null);
  await save(to.id, copy, 'On its own');
  await save(from.id, source, 'Brought back');
  await save(from.id, source, 'Written on');
  expect(await textOf(to.id)).toContain('On its own');
});

it('keeps the pictures that were uploaded as icons of a view, and takes no other file', async () => {
  const { listViewIcons, uploadViewIcon } = await import('./databases/viewIcons');
  const { signStoredMedia } = await import('./blocks/mediaStorage');
  const userId = signedIn.user.id;
  const upload = (name: string, type: string) => uploadViewIcon(userId, new File(['bytes'], name, { type }));
  const stored = await upload('Dot.png', 'image/png');
  // The address that is kept has no token in it. To load the picture, its path is taken from the
  // address and signed anew.
  expect(stored).not.toContain('token=');
  const filePath = new URL(stored).searchParams.get('path') ?? '';
  expect(await (await fetch(await signStoredMedia({ bucketName: 'icons', filePath }))).text()).toBe('bytes');
  await expect(upload('Notes.txt', 'text/plain')).rejects.toThrow('is not a supported image');
  // One entry, so the refused text file has left nothing behind. The stored name consists of
  // digits in the user's own folder; of "Dot.png" only the ending remains.
  expect(await listViewIcons(userId)).toEqual([
    { path: expect.stringMatching(`^${userId}/\\d+\\.png$`), url: expect.stringContaining('token=') },
  ]);
});
