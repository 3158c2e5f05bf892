/*
 * Plays the editor in a real browser with pictures, attached files, embeds and recordings, and
 * checks both what the window shows and what the server stored. A test creates its page through
 * the API with openPage and mostly reads it back through the function that this returns, polling
 * because saving follows the typing by some time. Pictures are made inside the browser and handed
 * over as paste or drop events. Network routes stand between page and storage or the web, so that
 * a test decides when an upload or image fails, waits or arrives. They have to be set before the
 * action whose requests they should catch.
 */
import { readFile } from 'node:fs/promises';
import type { Locator, Page, Route } from '@playwright/test';
import type { EditorBlock, PageRecord } from '../src/shared/records';
import { expect, type Person, test } from './fixtures';

/* Images, files, sound and outside pages in a page. */

const text = (id: string, words: string, type = 'paragraph'): EditorBlock => ({
  id,
  type,
  children: [{ text: words }],
});

/**
 * Creates the page over the API, opens it in the editor, and returns a function that fetches and
 * parses the stored blocks anew at each call. That makes the result fit for expect.poll, which
 * calls it until the expected state has been saved.
 */
async function openPage(page: Page, person: Person, blocks: EditorBlock[]) {
  // The person's id keeps block ids apart between people who open the same test blocks. Only
  // top-level ids get it: ids inside properties, such as those of a callout's media, stay as they
  // were given.
  const own = blocks.map((block) => ({ ...block, id: `${block.id}-${person.id}` }));
  const { id } = await person.api<PageRecord>('/v1/pages', { title: 'Trip', content: JSON.stringify(own) });
  await page.goto(`/files/editor/${id}`);
  return async (): Promise<EditorBlock[]> =>
    JSON.parse((await person.api<PageRecord>(`/v1/pages/${id}`)).content ?? '');
}

/** Pastes or drops a picture of 400 by 100 pixels. */
function bringImage(target: Locator, how: 'paste' | 'drop'): Promise<void> {
  // The callback runs in the browser, where DataTransfer and File exist, so only the plain string
  // `how` is passed in. It also names the file: paste.png or drop.png, the former being the image
  // name that tests look for.
  return target.evaluate(async (element, type) => {
    // The lower half of a line.
    const { left: clientX, bottom } = element.getBoundingClientRect();
    const canvas = new OffscreenCanvas(400, 100);
    canvas.getContext('2d')?.fillRect(0, 0, 400, 100);
    const data = new DataTransfer();
    data.items.add(new File([await canvas.convertToBlob()], `${type}.png`, { type: 'image/png' }));
    const place = { clientX, clientY: bottom - 2 };
    // One set of options serves both events, since each constructor ignores the member it does not
    // know. The event has to bubble to reach handlers further up, and to be cancelable so that a
    // handler can prevent the browser's own reaction.
    const options = { ...place, bubbles: true, cancelable: true, clipboardData: data, dataTransfer: data };
    element.dispatchEvent(type === 'paste' ? new ClipboardEvent(type, options) : new DragEvent(type, options));
  }, how);
}

/**
 * Runs a slash command on the line that gets the focus from a click below the content. With
 * content 300 pixels high, the click lands at y 340 of the wrapper. The wait for the focus comes
 * before typing because keys go to whatever is focused at that moment.
 */
async function slash(page: Page, command: string): Promise<void> {
  const height = (await page.locator('.page-content').boundingBox())?.height ?? 0;
  await page.locator('.page-content-wrapper').click({ position: { x: 400, y: height + 40 } });
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.type(`/${command}`);
  await page.keyboard.press('Enter');
}

test('a pasted image, an attached file and an image dropped on a callout are there after a reload', async ({
  page,
  person,
}) => {
  const stored = await openPage(page, person, [text('a', 'Packing'), text('b', 'Remember', 'callout')]);
  await page.getByText('Packing').click();
  await bringImage(page.locator('.rich-text-editor'), 'paste');
  // An image that has not loaded has a natural width of 0, so 400 shows that the picture itself
  // arrived and not merely its element.
  await expect(page.getByRole('img', { name: 'paste.png' })).toHaveJSProperty('naturalWidth', 400);
  // count() does not wait, unlike the expectations around it: the notice must be gone at the
  // moment when the picture is there.
  expect(await page.getByText('Pasting image...').count()).toBe(0);
  await expect(page.getByLabel('Caption')).toBeFocused();
  // Undoing takes the image away together with its caption. Redoing must bring it back, as all
  // later steps with the caption need it.
  await page.keyboard.press('Control+z');
  await expect(page.getByLabel('Caption')).toHaveCount(0);
  await page.keyboard.press('Control+Shift+z');
  await page.getByLabel('Caption').fill('The van');
  await page.getByRole('slider', { name: 'Image width' }).press('ArrowLeft');
  await bringImage(page.getByText('Remember'), 'drop');
  await expect(page.getByText('Image added to callout')).toBeVisible();

  await slash(page, 'file');
  const ticket = { name: 'Ticket (1).pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF-1.4 ticket') };
  // Fails one upload only, so the second choice of the same file goes through. The dropped picture
  // must have been added before this, or its upload could use up the single failure.
  await page.route('**/storage/v1/object/**', (route) => route.abort(), { times: 1 });
  await page.getByLabel('Choose a file to attach').setInputFiles(ticket);
  await expect(page.getByText('Could not upload this file.')).toBeVisible();
  // Not on the button, which was disabled meanwhile: what is typed during an upload begins a new line.
  await expect(page.locator('[data-block-type="file"]')).toBeFocused();
  await page.getByLabel('Choose a file to attach').setInputFiles(ticket);
  await expect(page.getByText('PDF · 15 bytes')).toBeVisible();
  const description = page.getByLabel('Description for Ticket (1).pdf');
  await expect(description).toBeFocused();
  await page.keyboard.type('Draft');
  // Takes back the typed word only. The file block and its description field must remain, because
  // the next lines go on filling it.
  await page.keyboard.press('Control+z');
  await expect(description).toHaveValue('');
  await description.fill('x'.repeat(500));
  await expect(page.getByText('A description holds 500 characters.')).toBeVisible();
  await description.fill('Both ways');
  // Enter leaves the description for a new paragraph below the file, which is why the words typed
  // next are expected as a block of their own.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Packed.');

  // Matches any stored address that leads to the given bucket and a path beginning with the
  // person's id. %2F is the encoded slash after that id; what follows is left open.
  const address = (bucket: string) =>
    expect.stringContaining(`/api/platform/storage/${bucket}/view?path=${person.id}%2F`);
  // toMatchObject allows further properties on a block, but the list must have exactly these five
  // in this order. The aspect ratio is width by height, 400 / 100 = 4.
  await expect
    .poll(stored)
    .toMatchObject([
      { type: 'paragraph' },
      { type: 'image', url: address('dorudu-reder-images'), width: 600, properties: { aspectRatio: 4 } },
      { type: 'callout', properties: { media: [{ url: address('dorudu-reder-images') }] } },
      { type: 'file', url: address('media'), name: 'Ticket (1).pdf', description: 'Both ways' },
      { type: 'paragraph', children: [{ text: 'Packed.' }] },
    ]);

  // Above the blocks too: the browser would otherwise leave the page to show the file.
  await bringImage(page.getByLabel('Page title'), 'drop');
  // A picture dropped on the title becomes the last block. Waiting until it is stored also keeps
  // the reload from coming before the save.
  await expect.poll(async () => (await stored()).at(-1)?.type).toBe('image');

  await page.reload();
  await expect(page.getByRole('img', { name: 'The van' })).toHaveJSProperty('naturalWidth', 400);
  await expect(page.locator('[data-callout-media] img')).toHaveJSProperty('naturalWidth', 400);
  // The wait starts before the click, since a download that begins earlier than the listener would
  // be missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download Ticket (1).pdf' }).click();
  expect(await readFile(await (await download).path(), 'utf8')).toBe('%PDF-1.4 ticket');
});

/** Uploads wait until the returned function is called. */
async function holdUploads(page: Page): Promise<() => void> {
  // The promise's executor runs at once, so `arrive` is already the real resolve function when the
  // route is set. All held uploads wait for the same promise, and those that come after its
  // release pass without delay.
  let arrive = () => {};
  const held = new Promise<void>((resolve) => {
    arrive = resolve;
  });
  await page.route('**/storage/v1/object/**', (route) => held.then(() => route.continue()));
  return () => arrive();
}

test('a picture keeps its room while it is uploading, and what is typed meanwhile stays in its field', async ({
  page,
  person,
}) => {
  await openPage(page, person, [text('a', 'Remember'), text('b', 'Below')]);
  await page.getByText('Remember').click();
  const arrive = await holdUploads(page);
  await bringImage(page.locator('.rich-text-editor'), 'paste');
  await expect(page.getByText('Uploading image...')).toBeVisible();
  // Measured while the upload is held and compared with the box after the picture has arrived: the
  // placeholder must take exactly the room of the picture.
  const below = await page.getByText('Below').boundingBox();
  await page.getByLabel('Page title').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' to');
  arrive();
  await expect(page.getByRole('img', { name: 'paste.png' })).toBeVisible();
  // Typed without another click. If the arriving picture took the focus for its caption, these
  // letters would miss the title and it would not read "Trip to Oslo".
  await page.keyboard.type(' Oslo');
  await expect(page.getByLabel('Page title')).toHaveValue('Trip to Oslo');
  expect(await page.getByText('Below').boundingBox()).toEqual(below);
  await expect(page.getByText('Uploading image...')).toHaveCount(0);
});

test('a picture stays where it was pasted when its empty line is deleted meanwhile', async ({ page, person }) => {
  await openPage(page, person, [text('a', 'Remember'), text('b', 'Below')]);
  await page.getByText('Remember').click();
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  const arrive = await holdUploads(page);
  await bringImage(page.locator('.rich-text-editor'), 'paste');
  await expect(page.getByText('Uploading image...')).toBeVisible();
  // Removes the empty line into which the picture was pasted, while its upload is still held. The
  // upload must outlive that line and keep its place above "Below".
  await page.keyboard.press('Backspace');
  await expect(page.getByText('Uploading image...')).toBeVisible();
  arrive();
  const picture = page.getByRole('img', { name: 'paste.png' });
  await expect(picture).toBeVisible();
  const [above, below] = [await picture.boundingBox(), await page.getByText('Below').boundingBox()];
  expect(above?.y).toBeLessThan(below?.y ?? 0);
});

test('a clicked image of a callout is deleted by itself, and comes back by undoing', async ({ page, person }) => {
  const stored = await openPage(page, person, [text('a', 'Remember', 'callout')]);
  const images = page.locator('[data-callout-media] img');
  await bringImage(page.getByText('Remember'), 'drop');
  // The first picture must be in the callout before the second is dropped, so that the two arrive
  // one after the other and the counts are certain.
  await expect(images).toHaveCount(1);
  await bringImage(page.getByText('Remember'), 'drop');
  await expect(images).toHaveCount(2);
  await page.getByLabel('Caption').first().fill('Van');
  // With the caret in a caption, Backspace removes a letter, "Van" becoming "Va", and not the
  // image. Only after a click on the image itself does the same key delete it.
  await page.keyboard.press('Backspace');
  await expect(images).toHaveCount(2);

  await images.first().click();
  await page.keyboard.press('Backspace');
  await expect(images).toHaveCount(1);
  // The empty caption belongs to the second image, which shows that the clicked first one was
  // removed. After the undo and the deletion of the last image, "Va" must be what is left.
  await expect(page.getByLabel('Caption')).toHaveValue('');
  await page.keyboard.press('Control+z');
  await expect(images).toHaveCount(2);
  await images.last().click();
  await page.keyboard.press('Delete');
  await expect
    .poll(stored)
    .toMatchObject([{ children: [{ text: 'Remember' }], properties: { media: [{ children: [{ text: 'Va' }] }] } }]);
});

test.describe('on a phone', () => {
  test.use({ viewport: { width: 380, height: 760 }, hasTouch: true, isMobile: true });

  test('a tapped image of a callout is deleted by the button beside it', async ({ page, person }) => {
    const image = { id: 'van', type: 'image', url: '/logo.svg', children: [{ text: 'Van' }] };
    const media = [image, { ...image, id: 'tent', children: [{ text: 'Tent' }] }];
    const stored = await openPage(page, person, [{ ...text('a', 'Remember', 'callout'), properties: { media } }]);
    const button = page.getByRole('button', { name: 'Delete image' });
    await expect(page.locator('[data-callout-media] img')).toHaveCount(2);
    // The button exists only once an image has been tapped, so the absence is checked before the
    // tap.
    await expect(button).toHaveCount(0);
    await page.getByRole('img', { name: 'Van' }).tap();
    await button.tap();
    await expect(page.getByLabel('Caption')).toHaveValue('Tent');
    await expect.poll(stored).toMatchObject([{ type: 'callout', properties: { media: [{ id: 'tent' }] } }]);
  });

  test('a tapped block without a text shows its handle, as a link does that is tapped in the margin', async ({
    page,
    person,
  }) => {
    const link = { id: 'link', type: 'bookmark', url: 'https://example.com/' };
    const stored = await openPage(page, person, [{ id: 'line', type: 'divider' }, link, text('a', 'Packing')]);
    const handle = page.getByRole('button', { name: 'Open block actions' });
    // Needs a block tapped beforehand, since that is what shows the handle.
    const choose = async (action: string) => {
      await handle.tap();
      await page.getByRole('menuitem', { name: action }).tap();
    };
    await page.getByRole('separator').tap();
    await choose('Move down');
    await expect.poll(stored).toMatchObject([{ type: 'bookmark' }, { type: 'divider' }, { type: 'paragraph' }]);
    // Taps 370 pixels from the block's left edge, in the margin beside the link, so that the block
    // is chosen and the link is not followed.
    await page.locator('[data-block-type="bookmark"]').tap({ position: { x: 370, y: 20 } });
    await choose('Delete block');
    await page.getByRole('separator').tap();
    await choose('Delete block');
    await expect.poll(stored).toMatchObject([{ type: 'paragraph' }]);
  });
});

test('an image from the web moves no text when it arrives, and only its author records its proportions', async ({
  page,
  person,
}) => {
  // Requests are kept here unanswered, so the image arrives only when deliver is called. The test
  // can thus measure the page before and after.
  const requests: Route[] = [];
  await page.route('https://example.com/**', (route) => void requests.push(route));
  const deliver = async () => {
    // Waits for exactly one open request and then takes it off the list, so the next call starts
    // from zero again. A second request for the same image would make this fail.
    await expect.poll(() => requests.length).toBe(1);
    const body = '<svg xmlns="http://www.w3.org/2000/svg" width="100" height="400"/>';
    await requests.pop()?.fulfill({ contentType: 'image/svg+xml', body });
  };
  // Has a width but no recorded proportions, like an image whose author never stored them. Merely
  // viewing it must not add them.
  const old = { ...text('a', '', 'image'), url: 'https://example.com/old.svg', width: 200 };
  const stored = await openPage(page, person, [old, text('b', 'Below')]);
  const before = await page.getByText('Below').boundingBox();
  await deliver();
  await expect(page.locator('[data-state="loaded"]')).toHaveCount(1);
  // Zero digits of precision allow a difference of less than half a pixel.
  expect((await page.getByText('Below').boundingBox())?.y).toBeCloseTo(before?.y ?? 0, 0);

  await slash(page, 'image');
  await page.getByLabel('Image URL').fill('https://example.com/new.svg');
  await page.keyboard.press('Enter');
  await page.getByText('Below').click();
  // Gives the undo below a step of its own that is newer than the insertion of the image.
  await page.keyboard.type('!');
  await deliver();
  const ratios = async () => (await stored()).map((block) => block.properties?.aspectRatio);
  // The old image and the text have no ratio, though the old image has loaded too. The new one
  // gets 100 / 400 = 0.25.
  await expect.poll(ratios).toEqual([undefined, undefined, 0.25]);
  // Recording them is no step to undo.
  await page.keyboard.press('ControlOrMeta+z');
  // Undoing must take back the "!". Had recording the ratio been a step, it would be undone
  // instead and "Below!" would stay, which the exact match does not accept.
  await expect(page.getByText('Below', { exact: true })).toBeVisible();
});

test('an embed is sandboxed, takes web addresses only and sends its forms; a new synced block can be typed in', async ({
  page,
  person,
}) => {
  // The form has no action, so it posts to its own address and comes back to this route, which
  // then answers with the thanks.
  await page.route('https://example.com/**', (route) => {
    const body = route.request().method() === 'POST' ? 'Thank you' : '<form method="post"><button>Send</button></form>';
    return route.fulfill({ contentType: 'text/html', body });
  });
  const stored = await openPage(page, person, [text('a', 'Links')]);
  await slash(page, 'embed a link');
  await page.getByLabel('Link to embed').fill('javascript:alert(1)');
  await page.getByRole('button', { name: 'Embed', exact: true }).click();
  await expect(page.getByText('Preview not available')).toBeVisible();
  await page.getByRole('button', { name: 'Remove embed' }).click();
  // Nothing is clicked first: removing the embed must itself leave the focus where typed text is
  // kept.
  await page.keyboard.type('https://example.com/plan');
  await page.getByText('Links', { exact: true }).click();
  await expect(page.getByText('https://example.com/plan')).toBeVisible();
  await page.getByRole('button', { name: 'Edit', exact: true }).click();
  await page.getByLabel('Link to embed').fill('https://example.com/map');
  await page.keyboard.press('Enter');
  // Demands a sandbox that is not empty and nowhere names top-navigation, so "allow-forms" passes
  // and "allow-forms allow-top-navigation" does not.
  await expect(page.locator('iframe[title="Embed"]')).toHaveAttribute('sandbox', /^(?!.*top-navigation).+/);

  // Collects answers of 400 and above from here on, so creating and filling the synced block must
  // not cause a single failed request.
  const refused: string[] = [];
  page.on('response', (reply) => reply.status() >= 400 && refused.push(reply.url()));
  await expect(page.locator('.rich-text-editor')).toBeFocused();
  await page.keyboard.type('/sync');
  await page.keyboard.press('Enter');
  await expect(page.locator('.synced-block .rich-text-editor')).toBeFocused();
  await page.keyboard.type('Shared words');
  await expect.poll(async () => JSON.stringify((await stored()).at(-1))).toContain('Shared words');

  const outside = page.frameLocator('iframe[title="Embed"]');
  await outside.getByRole('button', { name: 'Send' }).click();
  await expect(outside.getByText('Thank you')).toBeVisible();
  expect(refused).toEqual([]);
});

/** Half a minute of silence. */
function wave(): Buffer {
  // One byte per sample at 8000 samples a second: 30 * 8000 = 240000 bytes.
  const samples = 30 * 8000;
  // The dots hold the places of the numbers written below, which makes a header of 44 bytes. WAV
  // numbers are little-endian, and two neighbouring 16-bit fields are written as one 32-bit value:
  // 0x10001 puts 1 for PCM at offset 20 and 1 channel at 22, 0x80001 puts 1 byte per frame at 32
  // and 8 bits at 34.
  const header = Buffer.from('RIFF....WAVEfmt ....................data....');
  const fields = [
    [4, 36 + samples],
    [16, 16],
    [20, 0x10001],
    [24, 8000],
    [28, 8000],
    [32, 0x80001],
    [40, samples],
  ] as const;
  for (const [offset, value] of fields) header.writeUInt32LE(value, offset);
  // Samples of 8 bits are unsigned, so silence is the middle value 128 and not 0.
  return Buffer.concat([header, Buffer.alloc(samples, 128)]);
}

test('a recording whose stored address has expired plays, seeks and downloads', async ({ page, person, server }) => {
  const filePath = `${person.id}/talk.wav`;
  const folder = `${server.address}/storage/v1/object`;
  const headers = { Authorization: `Bearer ${person.accessToken}`, 'Content-Type': 'audio/wav' };
  await page.request.post(`${folder}/talvo-mindra-recordings/${filePath}`, { headers, data: wave() });
  // The file exists but the token in this address is not valid, so playing has to rely on
  // filePath. The video's file was never uploaded, which leads to the message expected at the end.
  const url = `${folder}/sign/talvo-mindra-recordings/${filePath}?token=expired`;
  await openPage(page, person, [
    { ...text('a', '', 'audio'), url, filePath, fileName: 'talk.wav', metadata: { isPrivate: true } },
    { ...text('b', '', 'video'), filePath: `${person.id}/gone.webm` },
  ]);

  const bar = page.getByRole('slider', { name: 'Seek audio playback' });
  await expect(bar).toHaveAttribute('aria-valuetext', '0:00 of 0:30');
  await page.getByRole('button', { name: 'Skip forward 10s' }).click();
  // Moves on by five seconds from the ten of the skip button, giving 0:15.
  await bar.press('ArrowRight');
  await expect(bar).toHaveAttribute('aria-valuetext', '0:15 of 0:30');
  await page.getByRole('button', { name: 'Play', exact: true }).click();
  // A value beyond 15.2 shows that the playback moves on from the place that was sought.
  await expect.poll(async () => Number(await bar.inputValue())).toBeGreaterThan(15.2);
  await page.getByRole('button', { name: 'Pause' }).click();
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download audio file' }).click();
  expect((await download).suggestedFilename()).toBe('talk.wav');
  await expect(page.getByText('Private video file - access expired or unavailable')).toBeVisible();
});
