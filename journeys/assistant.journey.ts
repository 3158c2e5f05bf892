/*
 * Walks through the assistant from the first question to applied page edits, with mock providers
 * answering. The mock starts once per worker and its settings are handed to the server; before
 * each test its records and replies are set up afresh. A test registers replies by the words of a
 * message, acts in the page, and then compares up to three views: what the screen shows, what the
 * server has stored, and which requests reached the provider. The chatter fixture adds a stored
 * key and a chosen model, while tests about setting these up start from a plain person.
 */
import type { Page } from '@playwright/test';
import { type MockProviders, PIXEL_BASE64, startMockProviders } from '../server/api/ai/testing';
import { test as base, expect, type Person, signInWithForm } from './fixtures';

/* The assistant, with a mock on the loopback address in place of the providers. */

const test = base.extend<{ chatter: Person }, { providers: MockProviders }>({
  providers: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern what the fixture needs
    async ({}, use) => {
      // One mock serves all tests of a worker, which is why its state has to be cleared between
      // them.
      const providers = await startMockProviders();
      await use(providers);
      await providers.close();
    },
    { scope: 'worker' },
  ],
  serverSettings: [
    ({ providers }, use) => use({ ...providers.settings, CHATGPT_CLIENT_ID: 'client' }),
    { scope: 'worker' },
  ],
  /** Signed in, with an OpenAI key, on the chat page with "gpt-4o" chosen. */
  chatter: async ({ person, page }, use) => {
    // Stored through the API, so tests with a chatter need not pass through the settings screen
    // first.
    await person.api('/v1/ai/provider-credentials/openai', { credential: 'test-key' }, 'PUT');
    await page.getByRole('button', { name: 'Go to AI Chat' }).click();
    await pickModel(page, 'gpt-4o');
    await use(person);
  },
});

test.beforeEach(({ providers }) => {
  // Emptied in place, because tests search this list for the request they caused and would
  // otherwise find one of an earlier test.
  providers.requests.length = 0;
  // The title rules are registered before those of the tests, so a title request that also
  // mentions "Rome" gets a title and not the test's answer. The slow chat's rule precedes the
  // general one for the same reason. The general title carries quotes and punctuation on purpose:
  // it is shown as "Trip to Rome in", cleaned and cut to four words.
  providers.mock
    .reset()
    .onMessage(/concise title.*user: Slow/s, { content: 'Slow Story' })
    .onMessage('concise title', { content: '"Trip: to Rome, in May!"' });
});

interface StoredChat {
  title: string;
  messages: { text: string; feedback?: string; selectedMindraIds?: string[] }[];
}

/**
 * Reads what the server holds, independent of any window. The expectations below rely on the
 * newest chat coming first.
 */
const storedChats = (person: Person) => person.api<StoredChat[]>('/v1/chat-sessions');
const composer = (page: Page) => page.getByRole('textbox', { name: 'Message' });
const answers = (page: Page) => page.getByRole('article', { name: 'AI answer' });
const header = (page: Page) => page.getByRole('button', { name: 'Switch chat session' });

async function pickModel(page: Page, model: string): Promise<void> {
  await page.getByRole('combobox', { name: /AI model/ }).fill(model);
  // Enter takes an option from the open list, so the press has to wait until the filtered options
  // are there.
  await expect(page.getByRole('option').first()).toBeVisible();
  await page.keyboard.press('Enter');
}

async function send(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
}

test('a chat streams, is named and saved, and stays whole beside another that is still streaming', async ({
  page,
  chatter,
  providers,
}) => {
  // Sixty repetitions, sent with a delay, keep this answer arriving while the test opens the other
  // chat.
  const story = `Once. ${'And then. '.repeat(60)}The end.`;
  providers.mock
    .onMessage('Slow', { content: story }, { latency: 100 })
    .onMessage('Rome', { content: 'Go in **May**.' });
  await expect(page.getByRole('heading', { name: 'Welcome to TalvoMindra AI' })).toBeVisible();
  await send(page, 'When to visit Rome?');
  // The bold element shows that the Markdown of the answer was rendered and not displayed as
  // typed.
  await expect(answers(page).locator('strong')).toHaveText('May');
  await expect(header(page)).toHaveText('Trip to Rome in');
  const listed = page.getByRole('list', { name: 'Chats' });
  await expect(listed.getByRole('listitem')).toHaveText(['Trip to Rome in']);
  // After the reload the answer can come from storage alone, not from the stream.
  await page.reload();
  await expect(answers(page)).toHaveText(['Go in May.']);

  await page.getByRole('button', { name: 'New Chat', exact: true }).click();
  await expect(answers(page)).toHaveCount(0);
  await listed.getByRole('button', { name: 'Trip to Rome in' }).click();
  await expect(answers(page)).toHaveCount(1);
  // Opening a chat is a step in the browser history, so going back returns to the empty chat,
  // ready for typing.
  await page.goBack();
  await expect(header(page)).toHaveText('New Chat');
  await expect(answers(page)).toHaveCount(0);
  await expect(composer(page)).toBeFocused();
  await send(page, 'Slow story, please');
  await expect(answers(page)).toContainText('Once.');
  await expect(answers(page)).not.toContainText('The end.');
  // Leaves the slow chat in the middle of its answer. The stream has to go on in the background
  // without spilling into the chat now open.
  await listed.getByRole('button', { name: 'Trip to Rome in' }).click();
  await expect(listed.getByRole('listitem')).toHaveText(['Slow Story', 'Trip to Rome in']);
  await expect(answers(page)).toHaveText(['Go in May.']);
  // Read once, without polling: when the list shows the name "Slow Story", the whole answer must
  // already be stored.
  expect((await storedChats(chatter)).map(({ messages }) => messages.map(({ text }) => text))).toEqual([
    ['Slow story, please', story],
    ['When to visit Rome?', 'Go in **May**.'],
  ]);

  // Recalls the last question of the open chat, although the slow story was asked later in another
  // one.
  await composer(page).press('ArrowUp');
  await expect(composer(page)).toHaveValue('When to visit Rome?');
  // The last entry is the older chat, which is also the open one. Deleting it has to empty the
  // view and drop it from the address, and leave the other chat alone.
  await listed.getByRole('button', { name: 'Delete chat' }).last().click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(page.getByText(/^Deleted ".+"\.$/)).toBeVisible();
  await expect(answers(page)).toHaveCount(0);
  await expect(page).toHaveURL(/\/ai-chat$/);
  expect(await storedChats(chatter)).toMatchObject([{ title: 'Slow Story' }]);
});

test('a question that is asked after the session has ended is there again after signing in', async ({
  page,
  chatter,
}) => {
  const headers = { Authorization: `Bearer ${chatter.accessToken}` };
  await composer(page).fill('When to visit Rome?');
  // The session ends between typing and sending, so it is the sending that runs into the sign-in
  // form.
  await page.request.post('/auth/v1/logout?scope=global', { headers });
  await composer(page).press('Enter');
  await signInWithForm(page, chatter, /\/ai-chat/);
  const question = page.getByRole('article', { name: 'Your message' });
  await expect(question).toContainText('When to visit Rome?');
  // One entry means that the question was neither lost nor stored twice on the way through the
  // form.
  await expect(page.getByRole('list', { name: 'Chats' }).getByRole('listitem')).toHaveCount(1);
  await page.reload();
  await expect(question).toContainText('When to visit Rome?');
});

test('two windows follow each other, and a window that hears nothing erases nothing', async ({
  page,
  context,
  chatter,
  providers,
}) => {
  // Much longer than in the first test, because a whole exchange in the other window has to fit in
  // while it arrives.
  const story = `Once. ${'And then. '.repeat(200)}The end.`;
  // Anchored at both ends, so these words match as whole messages and not inside a longer request
  // such as the one for a title.
  providers.mock
    .onMessage(/^(One|Two|Three|Four|Five)$/, { content: 'Yes.' })
    .onMessage('Endless', { content: 'On and on. '.repeat(600) }, { latency: 100 })
    .onMessage('Slow', { content: story }, { latency: 100 });
  // Joins the first chat into one line in which feedback takes the place of the text. After "One"
  // is answered with "Yes." and that answer is liked, the line reads "One like", and after the
  // next exchange "One like Two Yes.".
  const stored = async () =>
    (await storedChats(chatter))[0]?.messages.map(({ text, feedback }) => feedback ?? text).join(' ');
  const other = await context.newPage();
  await other.goto('/ai-chat');
  await expect(other.getByRole('heading', { name: 'Welcome to TalvoMindra AI' })).toBeVisible();
  await send(page, 'One');
  await expect.poll(stored).toBe('One Yes.');
  // The first chat of all must not open over what is being typed here.
  const listed = other.getByRole('list', { name: 'Chats' }).getByRole('button', { name: 'Trip to Rome in' });
  await expect(listed).toBeVisible();
  await expect(answers(other)).toHaveCount(0);
  await listed.click();
  await other.getByRole('button', { name: 'Like message', exact: true }).click();
  // Waiting for the button to be both pressed and enabled again keeps the next message from
  // starting while the rating is in progress.
  await expect(other.getByRole('button', { name: 'Like message', pressed: true, disabled: false })).toBeVisible();
  await send(other, 'Two');
  await expect.poll(stored).toBe('One like Two Yes.');
  await expect(answers(page)).toHaveCount(2);
  await expect(page.getByRole('button', { name: 'Like message', pressed: true })).toBeVisible();

  // An answer that is arriving stays, and what the other window says meanwhile joins the chat above it.
  await send(page, 'Slow');
  await expect(answers(page)).toContainText(['Yes.', 'Yes.', 'Once.']);
  await send(other, 'Three');
  // The answer to "Three" goes above the one still arriving, so the question "Slow" and its answer
  // stay together at the end.
  await expect(answers(page)).toContainText(['Yes.', 'Yes.', 'Yes.', 'Once.']);
  await expect(page.getByRole('article', { name: 'Your message' }).last()).toContainText('Slow');
  await expect(answers(page).last()).not.toContainText('The end.');
  // The other window ends up with the same order, although it had "Three" answered before the slow
  // answer was complete.
  await expect(answers(other)).toContainText(['Yes.', 'Yes.', 'Yes.', 'The end.']);
  await expect(other.getByRole('article', { name: 'Your message' }).last()).toContainText('Slow');

  // The feed of this window is gone, as after a phone's sleep.
  await page.routeWebSocket(/realtime/, () => {});
  await page.route('**/platform/realtime*', (route) => route.abort());
  // Sockets opened earlier are not affected by the new route, so the page has to load again to
  // lose its feed.
  await page.reload();
  await expect(answers(page)).toHaveCount(4);
  await send(other, 'Four');
  await expect(answers(other)).toHaveCount(5);
  await expect.poll(stored).toMatch(/Four Yes.$/);
  // Still four answers while the other window has five, which proves that this window is really
  // out of date.
  await expect(answers(page)).toHaveCount(4);
  await send(page, 'Five');
  // A window that knows four answers sends "Five". Had it saved its own copy over the stored chat,
  // "Four" would be gone here.
  await expect.poll(stored).toMatch(/Four Yes. Five Yes.$/);
  // The title request may quote the same words, so it is left out. The request that remains must
  // contain "Four", which this window had not shown when the question was sent.
  const asked = providers.requests.findLast(({ body }) => body.includes('Five') && !body.includes('concise title'));
  expect(asked?.body).toContain('Four');
  // The four known answers, the missed one and the new one make six.
  await expect(answers(page)).toHaveCount(6);

  // A chat that is deleted while another window receives an answer in it stays deleted.
  await send(other, 'Endless');
  await expect(answers(other).last()).toContainText('On and on.');
  // A draft in the window that is receiving the answer; it has to outlive the chat.
  await composer(other).fill('And then?');
  await page.getByRole('button', { name: 'Delete chat' }).click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await expect(other.getByText('This chat was deleted in another window.')).toBeVisible();
  await expect(answers(other)).toHaveCount(0);
  await expect(other).toHaveURL(/\/ai-chat$/);
  await expect(composer(other)).toHaveValue('And then?');
  // Deleting the chat also ends the request at the provider, so no answer goes on being produced
  // for it.
  await expect.poll(() => providers.requests.some(({ wasCanceled }) => wasCanceled)).toBe(true);
  // The interrupted stream must not write its chat back after the deletion.
  expect(await storedChats(chatter)).toEqual([]);
});

test('a stopped answer keeps what arrived, and the provider is told', async ({ page, chatter, providers }) => {
  providers.mock.onMessage('Slow', { content: `Once. ${'And then. '.repeat(600)}` }, { latency: 100 });
  await send(page, 'Slow');
  await expect(answers(page)).toContainText('Once.');
  await page.getByRole('button', { name: 'Stop answer' }).click();
  await expect(composer(page)).toBeFocused();
  // Stopping has to reach the provider and not merely hide the rest of the text.
  await expect.poll(() => providers.requests.some(({ wasCanceled }) => wasCanceled)).toBe(true);
  // Message 0 is the question and message 1 the answer, which keeps its beginning.
  await expect.poll(async () => (await storedChats(chatter))[0]?.messages[1]?.text).toMatch(/^Once\./);
});

// The chatter is requested for its setup alone: the signed-in chat page with a model chosen.
test('the chat stays in its place while the models are loaded again', async ({ page, chatter: _ }) => {
  // A handle stays with this very element, whereas a locator would find its replacement and hide
  // the difference. If the chat were built anew, isConnected would be false.
  const field = await composer(page).elementHandle();
  const reply = page.waitForResponse('**/v1/ai/models/openai?*');
  await page.evaluate(() => window.dispatchEvent(new Event('talvomindra:provider-credentials-changed')));
  await reply;
  expect(await field?.evaluate(({ isConnected }) => isConnected)).toBe(true);
});

test('a large photo is made small, sent and kept', async ({ page, chatter, providers }) => {
  providers.mock.onMessage('in this image', { content: 'Noise.' });
  // Random pixels hardly compress, so the PNG holds about 1600 × 900 × 3 = 4.3 million bytes. The
  // image data covers 900 of the 1200 rows, which leaves the lowest 300 transparent for the color
  // check further down.
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 1600, height: 1200 });
    const pixels = new ImageData(1600, 900);
    pixels.data.set(pixels.data.map((_, at) => (at % 4 === 3 ? 255 : Math.random() * 256)));
    canvas.getContext('2d')?.putImageData(pixels, 0, 0);
    return canvas.toDataURL().split(',')[1] ?? '';
  });
  // The refused PDF must not take the photo with it. The brackets in the photo's name matter
  // because images are stored as Markdown, where a bracket could end the label early.
  await page.locator('main input[type=file]').setInputFiles([
    { name: 'photo [1].png', mimeType: 'image/png', buffer: Buffer.from(photo, 'base64') },
    { name: 'notes.pdf', mimeType: 'application/pdf', buffer: Buffer.from('%PDF') },
  ]);
  await expect(page.getByText('notes.pdf: not an image')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Remove photo [1].png' })).toBeVisible();
  // Copied cells come with a picture of themselves, and are pasted as text.
  const isTakenAsImage = await composer(page).evaluate((field) => {
    // dispatchEvent returns false when a handler prevents the default, so the negated result is
    // true if the composer took the paste for itself.
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['x'], 'cells.png', { type: 'image/png' }));
    clipboardData.setData('text/html', '<table><tr><td>12</td></tr></table>');
    return !field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
  });
  expect(isTakenAsImage).toBe(false);
  await page.getByRole('button', { name: 'Send message' }).click();
  await expect(answers(page)).toHaveText(['Noise.']);

  const shown = page.getByRole('article', { name: 'Your message' }).getByRole('img');
  // Draws the shown image to read its size and the pixel in its lowest left corner, which was
  // transparent in the original.
  const [width, redOfTransparentCorner] = await shown.evaluate((image: HTMLImageElement) => {
    const context = new OffscreenCanvas(image.naturalWidth, image.naturalHeight).getContext('2d');
    context?.drawImage(image, 0, 0);
    return [image.naturalWidth, context?.getImageData(0, image.naturalHeight - 1, 1, 1).data[0]];
  });
  // The width is halved from 1600 to 800. JPEG has no transparency, so the corner needs a
  // background: 255 is the red part of white, where an unpainted canvas would give 0.
  expect([width, redOfTransparentCorner]).toEqual([800, 255]);
  // A single match also proves that the original PNG was not sent along.
  expect(providers.requests.find(({ body }) => body.includes('image_url'))?.body.match(/data:image\/\w+/g)).toEqual([
    'data:image/jpeg',
  ]);
  await expect.poll(async () => (await storedChats(chatter))[0]?.messages[0]?.text).toContain('](data:image/jpeg');
});

test('a key and a model chosen in the settings reach the chat, and an answer is read aloud', async ({
  page,
  person,
  providers,
}) => {
  // Thirty seconds of sound last long enough for the pause and resume steps to happen during
  // playback.
  providers.mock.onMessage('Hello', { content: 'Hi there.' }).onElevenLabsTTS('Hi there.', { audio: silence(30) });
  await page.goto('/ai-chat');
  await send(page, 'Hello');
  await expect(answers(page)).toContainText('Add your OpenAI API key under Settings');
  // Without a key no title can be generated, so the unanswered chat is listed under its question.
  const unanswered = page.getByRole('list', { name: 'Chats' }).getByRole('button', { name: 'Hello' });
  await expect(unanswered).toBeVisible();
  await page.getByRole('button', { name: 'New Chat', exact: true }).last().click();
  await expect(answers(page)).toHaveCount(0);
  await unanswered.click();
  await expect(page.getByRole('article', { name: 'Your message' })).toContainText('Hello');

  await send(page, 'Hello');
  // The notice of the first failure may still be there.
  await page.getByRole('button', { name: 'AI Settings' }).last().click();
  for (const name of ['OpenAI API Key', 'ElevenLabs API Key']) {
    const card = page.getByRole('region', { name, exact: true });
    // Typed, as two quick presses at the same place count as one.
    await card.getByPlaceholder(`Enter ${name}`).pressSequentially('  a-long-test-key-1234 ');
    // The key was typed with spaces around it. They must not be stored, as the request header
    // checked later shows.
    await card.getByRole('button', { name: 'Save' }).click();
    await expect(card).toContainText('Saved (••••1234)');
  }
  // What this device put in the place of a missing model stays until another one is saved.
  const deviceChoice = () => page.evaluate(() => localStorage.getItem('defaultModel'));
  await page.evaluate(() => localStorage.setItem('defaultModel', 'gpt-5.5'));
  await pickModel(page, 'gpt-4o');
  await page.getByRole('slider', { name: 'Creativity' }).press('ArrowLeft');
  await page.getByRole('switch', { name: 'Read answers aloud' }).click();
  // Picking a model in the form is not yet saving it, so the device's choice must still be there.
  // Save Changes then removes it.
  expect(await deviceChoice()).toBe('gpt-5.5');
  await page.getByRole('button', { name: 'Save Changes' }).click();
  await expect.poll(deviceChoice).toBeNull();
  const storedSettings = async () => {
    const headers = { Authorization: `Bearer ${person.accessToken}`, 'Accept-Profile': 'talvo_mindra' };
    return (await page.request.get('/rest/v1/user_settings', { headers })).json();
  };
  // Waits until the server has the settings, since the next step loads a new page and the chat has
  // to start from them.
  await expect.poll(storedSettings).toMatchObject([{ settings: { readAloud: true } }]);

  await page.goto('/ai-chat?newChat=true');
  await expect(page.getByPlaceholder('OpenAI • gpt-4o')).toBeVisible();
  await send(page, 'Hello');
  await expect(answers(page)).toHaveText(['Hi there.']);
  // The earlier attempts had no key and never got to the provider, so the first completion request
  // is the one that carries the saved key, model and creativity.
  const asked = providers.requests.find(({ path }) => path.endsWith('/chat/completions'));
  expect(asked?.headers.authorization).toBe('Bearer a-long-test-key-1234');
  expect(JSON.parse(asked?.body ?? '')).toMatchObject({ model: 'gpt-4o', temperature: 0.6 });
  expect(await storedSettings()).toMatchObject([
    { settings: { defaultModel: 'gpt-4o', selectedLLM: 'openai', quickTaskModel: 'gpt-5.5' } },
  ]);

  const play = page.getByRole('button', { name: 'Play audio' });
  // The wait is set up together with the click, so a quick reply is not missed. Afterwards the
  // speech is playing.
  await Promise.all([page.waitForResponse('**/ai/speech'), play.click()]);
  // The first press pauses, which gives "false", and the second resumes, which gives "true". One
  // speech request in total shows that the sound is reused.
  for (const pressed of ['false', 'true']) {
    await play.click();
    await expect(play).toHaveAttribute('aria-pressed', pressed);
  }
  expect(providers.requests.filter(({ path }) => path.includes('text-to-speech'))).toHaveLength(1);

  // Pauses first, so that the next press has to call play() again and meets the failure set up in
  // between.
  await play.click();
  await page.evaluate(() => {
    // Replaced on the prototype, so it also applies to an audio element that exists already.
    HTMLMediaElement.prototype.play = () => Promise.reject(new Error('No output device'));
  });
  await play.click();
  await expect(page.getByText('Failed to play audio.')).toBeVisible();
  await expect(play).toHaveAttribute('aria-pressed', 'false');
});

/** A WAV file in base64. */
function silence(seconds: number): string {
  // The header takes 44 bytes and each second 8000 more, so 30 seconds make 240,044 bytes. The
  // fill value 128 is the middle level of unsigned 8-bit sound, which is silence.
  const file = Buffer.alloc(44 + seconds * 8000, 128);
  // The four dots hold the place of the size, which the next line writes at offset 4.
  file.write('RIFF....WAVEfmt ');
  // The size leaves out the first 8 bytes: 240,044 becomes 240,036.
  file.writeUInt32LE(file.length - 8, 4);
  // These 20 bytes must fill offsets 16 to 35 exactly, because the data block begins at 36.
  file.write('1000000001000100401f0000401f000001000800', 16, 'hex');
  file.write('data', 36);
  // Counts the samples without the header: 240,000 bytes for 30 seconds.
  file.writeUInt32LE(file.length - 44, 40);
  return file.toString('base64');
}

test('ChatGPT is connected with a code', async ({ page, person, providers }) => {
  const { routes } = providers;
  routes.set('/api/accounts/deviceauth/usercode', () => [
    200,
    { device_auth_id: 'd', user_code: 'ABCD1234', interval: 1 },
  ]);
  // The refusal stands for a code that nobody has confirmed yet. The page has to keep asking, and
  // the interval of 1 keeps the wait short.
  routes.set('/api/accounts/deviceauth/token', () => [403, {}]);
  routes.set('/oauth/token', () => [200, { access_token: 'access' }]);
  await page.goto('/settings?tab=ai');
  await page.getByRole('button', { name: 'Sign in with ChatGPT' }).click();
  await expect(page.getByLabel('ChatGPT sign-in code')).toHaveText('ABCD1234');
  // Swapped while the page is polling, so one of its next requests finds the sign-in confirmed.
  routes.set('/api/accounts/deviceauth/token', () => [200, { authorization_code: 'c', code_verifier: 'v' }]);
  await expect(page.getByText('ChatGPT sign-in is active')).toBeVisible();
  await pickModel(page, 'codex');
  await expect(page.getByPlaceholder('OpenAI Codex • gpt-5.5')).toBeVisible();
  expect(await person.api('/v1/ai/provider-credentials')).toMatchObject({
    credentials: [{ provider: 'openai-codex' }],
  });
});

test('a Mindra and its file travel with a message', async ({ page, chatter, providers }) => {
  providers.mock.onMessage('harbor', { content: 'At nine.' });
  await page.route('**/v1/mindras*', (route) => route.abort());
  await page.goto('/settings?tab=mindras');
  const saved = page.getByRole('region', { name: 'Saved Mindras' });
  await expect(saved).toContainText('The server cannot be reached.');
  // Nothing is pressed after this, so the list has to recover from the failure by itself.
  await page.unroute('**/v1/mindras*');
  await expect(page.getByText('No Mindras yet.')).toBeVisible();
  await page.getByLabel('Name', { exact: true }).fill('Captain');
  await page.getByLabel('Instructions').fill('Answer like a captain.');
  // Goes to another section and back before saving, so the typed name and instructions must
  // survive the change.
  for (const name of ['API Keys', 'Mindras']) {
    await page.getByRole('navigation', { name: 'Settings sections' }).getByRole('button', { name }).click();
  }
  await page.getByRole('button', { name: 'Save Mindra' }).click();
  await expect(page.getByText('Mindra saved.')).toBeVisible();
  await expect(page.getByRole('button', { name: 'Save Mindra' })).toBeFocused();
  // Left unsaved on purpose: the upload refreshes the Mindra, and must not reset this field.
  await page.getByLabel('Description').fill('Typed and not saved');
  const buffer = Buffer.from('The harbor opens at nine.');
  await page.locator('#mindra-knowledge-files').setInputFiles({ name: 'hours.txt', mimeType: 'text/plain', buffer });
  await page.getByRole('button', { name: 'Upload files' }).click();
  // The file name and its state are neighboring texts, hence the joined wording. Waiting for
  // "Indexed" matters, since the chat below needs the content of the file.
  await expect(page.getByRole('list', { name: 'Uploaded knowledge files' })).toHaveText('hours.txtIndexed');
  await expect(page.getByLabel('Description')).toHaveValue('Typed and not saved');

  await page.getByRole('button', { name: 'Go to AI Chat' }).click();
  await page.getByRole('button', { name: 'Select Mindras for this chat' }).click();
  await page.getByRole('checkbox', { name: 'Captain' }).click();
  await page.keyboard.press('Escape');
  await expect(page.getByText('Use Mindras (1)')).toBeVisible();
  await send(page, 'When does the harbor open?');
  await expect(answers(page)).toHaveText(['At nine.']);
  // Finds the request by the instructions and then looks for the file's words in it, so both must
  // travel in the same request.
  expect(providers.requests.find(({ body }) => body.includes('like a captain'))?.body).toContain('opens at nine');
  const { mindras } = await chatter.api<{ mindras: { id: string }[] }>('/v1/mindras');
  await expect
    .poll(async () => (await storedChats(chatter))[0]?.messages[0]?.selectedMindraIds)
    .toEqual([mindras[0]?.id]);
});

test('an answer is rated, and regenerated into a second chat', async ({ page, chatter, providers }) => {
  let count = 0;
  // A function is called for each reply, so the answers can be told apart. Title requests are
  // caught by the earlier rule and do not raise the count.
  providers.mock.onMessage('Rome', () => ({ content: `Answer ${++count}` }));
  await send(page, 'Rome?');
  await expect(header(page)).toHaveText('Trip to Rome in');
  const like = page.getByRole('button', { name: 'Like message', exact: true });
  await like.click();
  await expect(like).toHaveAttribute('aria-pressed', 'true');
  await page.reload();
  await expect(like).toHaveAttribute('aria-pressed', 'true');
  await page.getByRole('button', { name: 'Regenerate response' }).click();
  await expect(header(page)).toHaveText('Trip to Rome in (regenerated)');
  await expect(answers(page)).toHaveText(['Answer 2']);
  // The regenerated chat comes first as the newest. The original keeps its answer and its rating,
  // so regenerating copies the chat instead of changing it.
  expect(await storedChats(chatter)).toMatchObject([
    { messages: [{ text: 'Rome?' }, { text: 'Answer 2' }] },
    { title: 'Trip to Rome in', messages: [{ text: 'Rome?' }, { text: 'Answer 1', feedback: 'like' }] },
  ]);
});

test('an answer runs no script and loads nothing unasked, and a generated image shows', async ({
  page,
  chatter: _,
  providers,
}) => {
  // The "outside" address is on the mock itself, so each attempt to load something leaves a record
  // there.
  const outside = `${providers.url}/outside`;
  // Tries the ways in which text could load or run something: a direct image, one by reference,
  // raw HTML with an error handler, a script, and links with script or data addresses.
  const content = [
    `![first](${outside}/1.png) ![second][ref] <img src="${outside}/3.png" onerror="window.ran = true">`,
    '<script>window.ran = true</script>',
    '[click me](javascript:window.ran=true) [data](data:text/html,hello) [safe](https://example.com)',
    `[ref]: ${outside}/2.png`,
  ].join('\n\n');
  providers.mock
    .onMessage('Hostile', { content })
    .onMessage('Film', { content: `[video:${outside}/4.mp4]` })
    .onImage('A dot', { image: { b64Json: PIXEL_BASE64 } });
  const loaded = () => providers.requests.map(({ path }) => path).filter((path) => path.startsWith('/outside'));

  await send(page, 'Hostile');
  // Of the three links written in the answer, the one with an ordinary web address is the only one
  // to become a link.
  await expect(answers(page).getByRole('link')).toHaveText(['safe']);
  await expect(header(page)).toHaveText('Trip to Rome in');
  await send(page, 'Film');
  await expect(page.getByRole('button', { name: /^Show (image|video) from/ })).toHaveCount(3);
  await pickModel(page, 'dall-e-3');
  await send(page, 'A dot');
  // A natural width of 1 shows that the browser decoded the one-pixel picture and not just that an
  // image element exists.
  await expect(answers(page).getByRole('img', { name: 'Generated image' })).toHaveJSProperty('naturalWidth', 1);
  expect([loaded(), await page.evaluate(() => 'ran' in window)]).toEqual([[], false]);
  await page
    .getByRole('button', { name: /^Show image from/ })
    .first()
    .click();
  // One press loads one picture; the other addresses stay untouched.
  await expect.poll(loaded).toEqual(['/outside/1.png']);
});

test('the AI proposes blocks for a page, which are applied and undone', async ({ page, chatter, providers }) => {
  providers.mock
    .onMessage('Only Marta', { content: '## Tasks\n\n- [ ] Marta books the **hall**' })
    .onMessage('action items', { content: '- [ ] Book the hall\n- [ ] Order food' })
    .onMessage('Rewrite only this passage', { content: 'Marta will book the hall.\n\nThat is all.' });
  // The empty block in the middle is where the commands are typed, so there is text both before
  // and after the cursor.
  const content = ['Marta books the hall.', '', 'The end.'].map((text) => ({
    id: crypto.randomUUID(),
    type: 'paragraph',
    children: [{ text }],
  }));
  const { id } = await chatter.api<{ id: string }>('/v1/pages', { title: 'Party', content: JSON.stringify(content) });
  // Shortens the stored blocks to "type:text". The parts of a block are joined, so bold words
  // appear as plain text.
  const stored = async () => {
    const saved = await chatter.api<{ content: string }>(`/v1/pages/${id}`);
    const blocks: typeof content = JSON.parse(saved.content);
    return blocks.map(({ type, children }) => `${type}:${children.map(({ text }) => text).join('')}`);
  };
  await page.goto(`/files/editor/${id}`);
  await page.locator(`[data-block-id="${content[1]?.id}"]`).click();
  // Several times, because the block and the instruction field race for the focus.
  const instruction = page.getByLabel('Ask AI instruction');
  for (let round = 0; round < 4; round++) {
    await page.keyboard.type('/custom');
    await page.keyboard.press('Enter');
    await instruction.waitFor();
    await page.keyboard.type('Say more', { delay: 20 });
    await expect(instruction).toHaveValue('Say more');
    await page.getByRole('button', { name: 'Discard', exact: true }).click();
    await page.locator(`[data-block-id="${content[1]?.id}"]`).click();
  }
  providers.routes.set('/v1/chat/completions', () => {
    // Removes itself on its first call, so one request fails with 500 and the next one gets the
    // normal reply.
    providers.routes.delete('/v1/chat/completions');
    return [500, {}];
  });
  await page.keyboard.type('/action');
  await page.keyboard.press('Enter');

  const review = page.getByRole('dialog', { name: 'TalvoDocs AI review' });
  await expect(review).toContainText('OpenAI could not answer');
  await expect(review.getByLabel('Refine instruction')).toBeFocused();
  await review.getByRole('button', { name: 'Regenerate' }).click();
  await expect(review).toContainText('Order food');
  // The request has to hold the page title and the text on both sides of the cursor, in the order
  // of the page.
  expect(providers.requests.at(-1)?.body).toMatch(/Party.*Marta books the hall.*CURSORPOSITION.*The end/);
  await expect(review.getByRole('button', { name: 'Regenerate' })).toBeDisabled();
  // Typed without a click, which relies on the focus being in the instruction field of the review.
  await page.keyboard.type('Only Marta');
  await page.keyboard.press('Enter');
  await expect(review).toContainText('Tasks');
  await review.getByRole('button', { name: 'Replace' }).click();
  await expect(review).toBeHidden();
  await expect
    .poll(stored)
    .toEqual([
      'paragraph:Marta books the hall.',
      'heading-2:Tasks',
      'to_do:Marta books the hall',
      'paragraph:The end.',
    ]);

  // A single undo must take back both inserted blocks and restore the empty paragraph.
  await page.keyboard.press('ControlOrMeta+z');
  await expect.poll(stored).toEqual(['paragraph:Marta books the hall.', 'paragraph:', 'paragraph:The end.']);
  // The three blocks have to come back from storage as well, not just in the open editor.
  await page.reload();
  await expect(page.locator('[data-block-id]')).toHaveCount(3);

  await page.locator(`[data-block-id="${content[1]?.id}"]`).click();
  await page.keyboard.type('/improve');
  await page.keyboard.press('Enter');
  await review.getByRole('button', { name: 'Replace' }).click();
  // The two paragraphs of the answer take the place of all three blocks, the empty one included.
  await expect.poll(stored).toEqual(['paragraph:Marta will book the hall.', 'paragraph:That is all.']);
});
