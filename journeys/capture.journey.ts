/*
 * Plays whole user journeys in headless Chromium: recording voice and screen, dictating, adding
 * quick tasks and receiving shared content. The helpers fake what a test machine lacks or a
 * network does badly, and the tests then check both what the page shows and what the server has
 * stored. A typical run plants its fakes, loads the page, acts, breaks a request, retries, and
 * reads the saved page by the id in the address. Order matters: init scripts take effect at the
 * next load, routes must be in place before the request they catch, and waits for a response begin
 * before the action that causes it.
 */
import type { Page } from '@playwright/test';
import { findHeadlessChromium } from '../scripts/prepare.mjs';
import { addAccount, chooseAccount, expect, type Person, signInWithForm, switchAccount, test } from './fixtures';

// The flags give the browser a synthetic camera and microphone, grant the permission prompts
// unasked, and pick the whole screen as the capture source. Without them a recording would wait
// for a choice that nobody makes.
test.use({
  // Tracing films the page, which slows a running recorder down too much.
  trace: 'off',
  launchOptions: {
    executablePath: findHeadlessChromium(),
    args: [
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      '--auto-select-desktop-capture-source=Entire screen',
    ],
  },
});

/**
 * The part of a page from the API that these tests read. The recording properties are optional
 * because plain pages, such as the ones made by title below, use this type too. The content is
 * JSON text that parses to a list of blocks, each with a type.
 */
interface StoredPage {
  id: string;
  title: string;
  content: string;
  properties: { audioFilePath?: string; duration?: number; recordedAt?: string };
}

/** A recognizer that hears one phrase, and is sure of it only when it stops; the browser's own needs an outside service. */
const hear = (page: Page, transcript: string) =>
  page.addInitScript((words) => {
    // The class lives inside the callback because Playwright sends that function to the browser as
    // text. It cannot reach variables of this module, so the phrase comes in as the argument
    // words.
    class Recognizer {
      onresult?: (event: object) => void;
      onend?: () => void;
      /**
       * Decided when the object is made. An instance made after some instance has started stays
       * silent, so a recognizer that is replaced during a recording does not repeat the phrase.
       * The mark sits on window, so a page load clears it and the phrase can be heard again.
       */
      hears = !Reflect.has(window, 'hasHeard');
      report(isFinal: boolean) {
        // An array with an extra isFinal property has the shape of a browser result: the words are
        // at results[0][0].transcript and the certainty at results[0].isFinal.
        const result = Object.assign([{ transcript: words }], { isFinal });
        if (this.hears) this.onresult?.({ resultIndex: 0, results: [result] });
      }
      start() {
        // The unsure version arrives after start has returned, as it would from a real recognizer.
        setTimeout(() => this.report(false), 50);
        Object.assign(window, { hasHeard: true });
      }
      stop() {
        // The sure words come 300 ms after stop, and onend follows them. A caller that takes its
        // text at the moment of stopping would miss them. A silent instance still ends, so nothing
        // waits for it in vain.
        setTimeout(() => {
          this.report(true);
          this.onend?.();
        }, 300);
      }
    }
    // Init scripts run before the page's own scripts, so the page finds this class when it first
    // looks for a recognizer. A page that is already open is not changed: load it again after
    // calling hear.
    Object.assign(window, { SpeechRecognition: Recognizer });
  }, transcript);

/**
 * Aborts the next request to the path, which must begin with a slash. After that one the route is
 * used up, so a retry reaches the real server. The block on presets has no such limit and stays
 * until the page is closed or unrouted.
 */
async function failOnce(page: Page, path: string): Promise<void> {
  await page.route(`**/api${path}`, (route) => route.abort(), { times: 1 });
  // Nothing is repeated by itself while the server seems to be away.
  await page.route('**/api/prompts/presets', (route) => route.abort());
}
/**
 * The exact match keeps names apart that contain one another, such as 'Record' and 'Record audio',
 * or 'Open' and 'Open task'.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
/**
 * Takes the part after the first colon, so '0:07' gives 7. The minutes are dropped and '1:05'
 * gives 5, which means that comparisons hold only for recordings shorter than a minute.
 */
const secondsShown = async (page: Page) => Number((await page.getByRole('timer').innerText()).split(':')[1]);

/**
 * Waits for the editor's address first, since the id is its last segment: '/files/editor/abc'
 * gives 'abc'. The result comes from the server, so it proves what was stored and not merely what
 * is on screen.
 */
async function openedPage(page: Page, person: Person): Promise<StoredPage> {
  await expect(page).toHaveURL(/\/files\/editor\//);
  return person.api(`/v1/pages/${page.url().split('/').at(-1)}`);
}

/** The length that the file itself states, which is Infinity in one that cannot be searched through. */
const lengthOf = (page: Page, element: 'audio' | 'video') =>
  page
    .locator(`main ${element}`)
    .evaluate((media: HTMLMediaElement) => (Number.isFinite(media.duration) ? media.duration : 0));

test('a voice recording survives a failed upload and becomes a page with a player and a transcript', async ({
  page,
  person,
}) => {
  await hear(page, 'Buy flowers for Ana');
  // This load is what puts the recognizer into the page.
  await page.reload();
  await failOnce(page, '/recordings/media');
  await button(page, 'Transcribe audio').click();
  const dialog = page.getByRole('dialog', { name: /recording/i });
  await expect(dialog).toContainText('Buy flowers for Ana');
  // Waiting for two seconds here is what lets the stored duration be checked against 2 further on.
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(2);
  await button(page, 'Finish').click();
  await expect(dialog).toContainText('Error: Upload failed');
  await expect(button(page, 'Download')).toBeVisible();
  await expect(button(page, 'Try again')).toBeFocused();
  await button(page, 'Try again').click();

  const { properties, id } = await openedPage(page, person);
  expect(properties.audioFilePath).toMatch(new RegExp(`^${person.id}/TM_audio_`));
  expect(properties.duration).toBeGreaterThanOrEqual(2);
  await expect(page.getByRole('main')).toContainText('Buy flowers for Ana');
  // The length reads as 0 until the player has loaded the file's metadata, hence the polling. A
  // file without a finite length would stay at 0 and fail.
  await expect.poll(() => lengthOf(page, 'audio')).toBeGreaterThan(1);

  // Closing the dialog saves too, and a failure then waits in the frame.
  await page.goto('/dashboard');
  // A locator is looked up anew at each use, so this one follows the list through the whole test:
  // one recording, two after the retry, one after the trash, and three at the end.
  const listed = page.getByRole('region', { name: 'Latest recordings' }).getByRole('link');
  await expect(listed).toHaveAttribute('href', `/files/editor/${id}`);
  await failOnce(page, '/recordings/uploaded');
  await button(page, 'Start recording').click();
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(1);
  // What offers to try again must be there without a network.
  await page.route('**/assets/**', (route) => route.abort());
  await page.keyboard.press('Escape');
  await expect(button(page, 'Download')).toBeVisible();
  await page.unroute('**/assets/**');
  await page.getByRole('list', { name: 'Unsaved recordings' }).getByRole('button', { name: 'Try again' }).waitFor();
  // It lies on no button of the frame.
  await page.getByRole('button', { name: 'Go to AI Chat' }).click({ trial: true });
  // The browser was never offline, so the event is sent by hand. It sets off the retry without a
  // click on the button.
  await page.evaluate(() => window.dispatchEvent(new Event('online')));
  await expect(listed).toHaveCount(2);
  await page
    .getByRole('button', { name: /^More actions for Audio recording/ })
    .first()
    .click();
  await page.getByRole('menuitem', { name: 'Move to trash' }).click();
  await expect(listed).toHaveCount(1);

  await button(page, 'Start recording').click();
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(1);
  await page.keyboard.press('Escape');
  // With no failure in the way, closing the dialog saves and opens a new page. A different id
  // shows that the first recording was not simply opened again.
  expect((await openedPage(page, person)).id).not.toBe(id);

  // Signing out leaves what could not be saved in this window.
  await page.goto('/dashboard');
  await failOnce(page, '/recordings/uploaded');
  await button(page, 'Start recording').click();
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(1);
  await page.keyboard.press('Escape');
  await expect(button(page, 'Download')).toBeVisible();
  await button(page, 'User menu').click();
  await page.getByRole('menuitem', { name: /^Log out/ }).click();
  const kept = page.getByText('Recordings that are not saved yet are kept in this window');
  await expect(kept).toBeVisible();
  await button(page, 'Continue to Sign In').click();
  await signInWithForm(page, person);
  // Three are the first recording, the one saved by closing the dialog, and the one kept in the
  // window across the sign-out.
  await expect(listed).toHaveCount(3);
  await expect(kept).toBeHidden();
});

// Both halves send while the recognizer still owes its final words, which come 300 ms after it is
// stopped. The person fixture is asked for just for its setup, hence the underscore.
test('a dictated task or message that is sent at once holds the last words', async ({ page, person: _ }) => {
  await hear(page, 'Pay rent on Friday');
  await page.goto('/dashboard');
  await button(page, 'Quick Task').click();
  await button(page, 'Start voice input').click();
  await page.getByLabel('Task description').press('Enter');
  // The sentence has been split into a title and a due date. The two stand side by side in the
  // dialog's text with no space between them, which explains 'rentDue'.
  await expect(page.getByRole('dialog', { name: 'Quick Task' })).toContainText('Pay rentDue:');

  await page.goto('/ai-chat');
  await button(page, 'Record audio').click();
  const message = page.getByRole('textbox', { name: 'Message' });
  // The unsure words show as a placeholder while the field itself is still empty. Waiting for them
  // makes sure that the recognizer has started before Enter is pressed.
  await expect(message).toHaveAttribute('placeholder', 'Pay rent on Friday');
  await message.press('Enter');
  await expect(page.getByRole('region', { name: 'AI chat' })).toContainText('Pay rent on Friday');
  // The late words must end up in the sent message and not be left behind in the field.
  await expect(message).toHaveValue('');
  await expect(button(page, 'Record audio')).toHaveAttribute('aria-pressed', 'false');
});

test('a recording and a begun task stay with their account when another window changes it', async ({
  page,
  person,
  server,
  context,
}) => {
  const second = await server.signUp('second');
  await addAccount(page, second);
  // Goes back to the first account, so that the draft and the recording below belong to person and
  // the other window has a different account to change to.
  await switchAccount(page, person);
  await button(page, 'Quick Task').click();
  await page.getByLabel('Task description').fill('Feed the cat');
  await page.keyboard.press('Escape');
  await button(page, 'Start recording').click();
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(1);

  // Holds for this page alone, and for each upload until it is unrouted. The second window shares
  // the context's sign-in but not this route.
  await page.route('**/api/recordings/media', (route) => route.fulfill({ status: 500 }));
  const other = await context.newPage();
  await other.goto('/dashboard');
  await chooseAccount(other, second.email);
  const kept = page.getByText('Your recording is kept in this window');
  await expect(kept).toBeVisible();
  await button(page, 'Close notification').last().click();
  const tryAgain = () => page.evaluate(() => window.dispatchEvent(new Event('online')));
  // The wait for the response is set up before the event is sent, or a quick answer could be
  // missed.
  await Promise.all([page.waitForResponse('**/api/recordings/media'), tryAgain()]);
  // A check for something hidden passes at once, so the page first gets a moment in which it could
  // wrongly show the closed notice again after the failed retry.
  await page.waitForTimeout(300);
  await expect(kept).toBeHidden();
  await page.unroute('**/api/recordings/media');
  await tryAgain();
  const notice = page.getByText('Your recording has been saved in the account that it was made in.');
  await expect(notice).toBeVisible();
  await button(page, 'Quick Task').click();
  // The second account must not see the task that the first one began; the draft turns up again
  // once person is chosen below.
  await expect(page.getByLabel('Task description')).toHaveValue('');
  await page.keyboard.press('Escape');

  await chooseAccount(page, person.email);
  await expect(notice).toBeHidden();
  await expect(page.getByRole('region', { name: 'Latest recordings' }).getByRole('link')).toHaveCount(1);
  await button(page, 'Quick Task').click();
  await expect(page.getByLabel('Task description')).toHaveValue('Feed the cat');
});

test('a microphone that was asked for long before the connection came back does not start by itself', async ({
  page,
  person: _,
  context,
}) => {
  // The clock is installed before the reload so that the page's timers run on it from the start.
  // Time flows normally until the test jumps a minute ahead, which makes the request for the
  // microphone an old one without a real wait.
  await page.clock.install();
  await page.reload();
  await expect(button(page, 'Transcribe audio')).toBeVisible();
  await context.setOffline(true);
  await button(page, 'Transcribe audio').click();
  await expect(page.getByText('This opens as soon as there is one.')).toBeVisible();
  await page.clock.fastForward(60_000);
  await context.setOffline(false);
  // The dialog does open when the connection returns, but it waits for a click instead of
  // recording.
  await expect(page.getByRole('dialog')).toContainText('Nothing has been recorded yet.');
  // Firefox recognizes no speech.
  await page.evaluate(() =>
    Object.assign(window, { SpeechRecognition: undefined, webkitSpeechRecognition: undefined }),
  );
  await button(page, 'Try again').click();
  await expect(page.getByText('Your words are recorded, but cannot be shown while you speak.')).toBeVisible();
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(1);
});

test('a screen recording with the camera keeps moving without animation frames, and leaves out its pause', async ({
  page,
  person,
}) => {
  await hear(page, 'Here is the bug');
  // A small screen, because the test machine draws and encodes without a graphics card.
  await page.addInitScript(() => {
    // The original is bound to its object because browser methods throw when called without it.
    // The wrapper keeps the caller's other options and replaces the video ones.
    const { mediaDevices } = navigator;
    const shareScreen = mediaDevices.getDisplayMedia.bind(mediaDevices);
    mediaDevices.getDisplayMedia = (options) =>
      shareScreen({ ...options, video: { width: 640, height: 360, frameRate: 10 } });
  });
  await page.goto('/remote-support');
  await expect(button(page, 'Start Preview')).toBeEnabled();
  await page.getByRole('main').getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('switch', { name: 'Include webcam' }).click();
  await page.keyboard.press('Escape');
  await button(page, 'Start Preview').click();
  await expect(button(page, 'Record')).toBeFocused();
  await button(page, 'Drag to move').press('ArrowLeft');

  // A hidden tab gets no animation frames.
  await page.evaluate(() =>
    Object.assign(window, { shownFrames: requestAnimationFrame, requestAnimationFrame: () => 0 }),
  );
  // Taken before the click, so that the elapsed time below covers the recording, the pause and the
  // failed save.
  const startedAt = Date.now();
  await button(page, 'Record').click();
  // These three seconds pass while requestAnimationFrame never calls back. The frames compared at
  // the end, from 0.5 to 2.5 seconds, all fall within them.
  await expect.poll(() => secondsShown(page)).toBeGreaterThanOrEqual(3);
  await page.evaluate(() => Object.assign(window, { requestAnimationFrame: Reflect.get(window, 'shownFrames') }));
  await button(page, 'Pause').click();
  const atPause = await secondsShown(page);
  await page.waitForTimeout(2000);
  // One second of slack allows for the display ticking over around the pause. A timer that kept
  // running would gain about two.
  expect(await secondsShown(page)).toBeLessThanOrEqual(atPause + 1);
  await button(page, 'Resume').click();
  await failOnce(page, '/recordings/media');
  await button(page, 'Stop').click();
  await expect(page.getByRole('main').getByRole('alert')).toContainText('Failed to save recording: Upload failed');
  const elapsed = (Date.now() - startedAt) / 1000;
  await button(page, 'Try again').click();

  const { properties, content } = await openedPage(page, person);
  expect(properties.duration).toBeGreaterThanOrEqual(3);
  // The pause lasts at least two seconds of the elapsed time and must be missing from the
  // duration. With 9 seconds elapsed, the duration has to be under 7.
  expect(properties.duration).toBeLessThan(elapsed - 2);
  // Three recorded seconds and two paused ones lie between the start and the failed save. With 9
  // seconds elapsed, recordedAt must fall within the first 4, so a time taken when stopping would
  // fail. A missing value parses to NaN and fails too.
  expect(Date.parse(properties.recordedAt ?? '')).toBeLessThan(startedAt + (elapsed - 5) * 1000);
  expect(content).toContain('Here is the bug');
  await expect.poll(() => lengthOf(page, 'video')).toBeGreaterThan(2);
  const frames = await page.locator('main video').evaluate(async (video: HTMLVideoElement) => {
    // Seeks, waits until the frame is there, and draws it to a canvas. Drawing without the wait
    // could give the previous frame. Equal pictures give equal strings, so the set counts the
    // different ones.
    const frameAt = async (seconds: number) => {
      video.currentTime = seconds;
      await new Promise((resolve) => video.addEventListener('seeked', resolve, { once: true }));
      const canvas = document.createElement('canvas');
      canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
      return canvas.toDataURL();
    };
    const frames = new Set<string>();
    // A busy machine may draw the same one for a second.
    for (const seconds of [0.5, 1, 1.5, 2, 2.5]) frames.add(await frameAt(seconds));
    return frames.size;
  });
  expect(frames).toBeGreaterThan(1);
});

test('a recording ends by itself where there is no room for more, is saved, and says so', async ({ page, person }) => {
  // Tells the page that 20,000 bytes are left, which a recording soon fills. The route stays for
  // both rounds of the loop.
  await page.route('**/api/recordings/room', (route) => route.fulfill({ json: { bytes: 20_000 } }));
  const startOf = {
    '/dashboard': () => button(page, 'Start recording').click(),
    '/remote-support': async () => {
      await button(page, 'Start Preview').click();
      await button(page, 'Record').click();
    },
  };
  for (const [address, start] of Object.entries(startOf)) {
    await page.goto(address);
    await start();
    await expect(page.getByText('The recording ended by itself').first()).toBeVisible();
    expect((await openedPage(page, person)).properties.duration).toBeGreaterThan(0);
    await expect(page.getByText(/saved to TalvoDocs.* The recording ended by itself/)).toBeVisible();
  }
});

// The shortest recording must still give a playable file: videoWidth is 0 until the browser has
// read a picture size from it.
test('a screen recording that is stopped at once is saved', async ({ page, person }) => {
  await page.goto('/remote-support');
  await button(page, 'Start Preview').click();
  await button(page, 'Record').click();
  await button(page, 'Stop').click();
  expect((await openedPage(page, person)).properties.duration).toBeLessThan(3);
  await expect
    .poll(() => page.locator('main video').evaluate((video: HTMLVideoElement) => video.videoWidth))
    .toBeGreaterThan(0);
});

test('what is typed before Quick Task or a new chat is there begins their text', async ({ page, person: _ }) => {
  // Holds each script back for 300 ms. Typing 16 letters and spaces with 10 ms between them takes
  // about 160 ms, so the text is typed before a script that the click has to load can arrive.
  await page.route('**/assets/*.js', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 300));
    await route.continue();
  });
  for (const [name, field] of [
    ['Quick Task', page.getByRole('dialog').getByLabel('Task description')],
    [/^New AI chat/, page.getByRole('region', { name: 'AI chat' }).getByRole('textbox', { name: 'Message' })],
  ] as const) {
    await page.getByRole('button', { name }).click();
    await page.keyboard.type('Water the plants', { delay: 10 });
    await expect(field).toHaveValue('Water the plants');
    // Typing on shows that the field has focus and that its cursor stands after the early text,
    // not before it.
    await page.keyboard.type(' today');
    await expect(field).toHaveValue('Water the plants today');
    await page.keyboard.press('Escape');
  }
});

test('a link makes a task of a sentence, its reminder arrives once, and a removed one is canceled', async ({
  page,
  person,
}) => {
  await page.goto('/quick-task?text=Pay%20rent%20Friday&preview=1');
  const dialog = page.getByRole('dialog', { name: 'Quick Task' });
  await expect(dialog).toContainText(/Pay rentDue: \w+ \d+, \d{4}.*Saves to: Tasks/);
  await button(page, 'Create task').click();
  await expect(page).toHaveURL(/\/files\/editor\//);
  await expect(page.getByRole('main').getByText('Pay rent')).toBeVisible();
  expect(await person.api('/v1/pages?types=database_row')).toHaveLength(1);
  // Kept so that the test can return to this task and remove its reminder at the end.
  const tasks = page.url();

  await button(page, 'Import files').press('Enter');
  await page.getByRole('dialog').press('Escape');
  await expect(button(page, 'Import files')).toBeFocused();
  await button(page, 'Quick Task').press('Enter');
  await dialog.press('Escape');
  await expect(button(page, 'Quick Task')).toBeFocused();

  const sentence = page.getByLabel('Task description');
  // On the second round the dialog is closed and opened again with 'Feed the cat' begun. The new
  // sentence must take the place of that text, not follow it.
  for (const text of ['Feed the cat', 'Water plants every Monday at 8']) {
    await page.keyboard.press('Escape');
    await button(page, 'Quick Task').click();
    await expect(sentence).toBeFocused();
    await page.keyboard.type(text);
  }
  await expect(sentence).toHaveValue('Water plants every Monday at 8');
  await page.keyboard.press('Enter');
  await expect(dialog).toContainText('Repeats: Weekly on Mon');
  // Midnight at the start of today is already over, so this reminder is due as soon as the task
  // exists. The first Enter shows the preview with its warning, and the second creates the task
  // all the same.
  await sentence.fill('Stretch today at 12am');
  await page.keyboard.press('Enter');
  await expect(dialog).toContainText('This time has already passed.');
  await page.keyboard.press('Enter');
  await expect(dialog).toBeHidden();

  // The first poll follows a start by a moment; later ones would take 30 seconds.
  const polled = () => page.waitForResponse('**/reminders/due*');
  await page.goto('/dashboard');
  await expect(page.getByText(/^Stretch: Due: \w+ \d+/)).toBeVisible();
  await button(page, 'Open task').click();
  expect((await openedPage(page, person)).title).toBe('Stretch');
  await Promise.all([polled(), page.reload()]);
  // Leaves time for a repeated reminder to appear; without it the hidden check would pass before
  // the page had handled the response.
  await page.waitForTimeout(300);
  await expect(button(page, 'Open task')).toBeHidden();

  await page.goto(tasks);
  await page.getByRole('button', { name: /^Edit Due on Pay rent/ }).click();
  await page.getByRole('combobox', { name: 'Reminder 1' }).selectOption('None');
  await page.getByRole('textbox', { name: 'Page title' }).click();
  // The list must match in length and order. The Monday sentence was previewed but replaced before
  // it was created, so it has no entry here.
  await expect
    .poll(() => person.api('/v1/reminders'))
    .toMatchObject({ reminders: [{ status: 'sent' }, { title: 'Pay rent', status: 'cancelled' }] });
});

const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/**
 * Hands the content over as a browser event. The detail crosses into the page as an argument, so
 * it must consist of plain serializable values; files therefore travel as base64 text.
 */
const share = (page: Page, detail: object) =>
  page.evaluate((given) => window.dispatchEvent(new CustomEvent('talvoMindraAndroidShare', { detail: given })), detail);

test('a share too large for local storage is saved once, through a restart and a lost reply', async ({
  page,
  person,
}) => {
  const trips = await person.api<StoredPage>('/v1/pages', { title: 'Trips' });
  // A sent event is lost if nobody listens yet. The visible button serves as the sign that the
  // page is running.
  await expect(button(page, 'Quick Task')).toBeVisible();
  // Base64 needs 4 characters for 3 bytes, so the five million zero bytes make about 6.7 million
  // characters. They follow the image data, and the picture still has to load with a width of 1.
  const dataBase64 = Buffer.concat([Buffer.from(PIXEL, 'base64'), Buffer.alloc(5_000_000)]).toString('base64');
  const sharedFiles = [{ name: 'view.png', mimeType: 'image/png', dataBase64 }];
  await share(page, { title: 'Lake', text: 'Go here in June', url: 'https://example.com/lake', sharedFiles });
  const dialog = page.getByRole('dialog', { name: /to TalvoMindra/ });
  await expect(dialog).toContainText('Link + image');
  await expect(dialog.getByRole('button', { name: /^Trips/ })).toBeVisible();
  await page.reload();

  await dialog.getByRole('button', { name: /^Trips/ }).click();
  await expect(dialog.locator('img[src^="data:"]')).toHaveJSProperty('naturalWidth', 1);
  // Lets the server handle the request and then drops the answer. The page sees a failure although
  // the share was stored, so the second Save must not create another page.
  await page.route('**/api/v1/pages', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await button(page, 'Save').click();
  await expect(dialog).toContainText('We kept this share ready to retry');
  await button(page, 'Save').click();
  await expect(dialog).toContainText('Saved to TalvoMindra');
  expect(await person.api(`/v1/pages?parentId=${trips.id}`)).toHaveLength(1);
  expect(await page.evaluate(() => localStorage.getItem('talvomindra.pendingNativeShare'))).toBeNull();

  await button(page, 'Open').click();
  const lake = await openedPage(page, person);
  expect(JSON.parse(lake.content).map(({ type }: { type: string }) => type)).toEqual([
    'paragraph',
    'bookmark',
    'image',
  ]);
  await expect(page.locator('main img[alt="view.png"]')).toHaveJSProperty('naturalWidth', 1);

  await share(page, { text: 'Bring a tent' });
  await button(page, 'Change location').click();
  await dialog.getByRole('button', { name: /^Lake/ }).click();
  await dialog.getByRole('button', { name: /^Append to page/ }).click();
  await button(page, 'Append').click();
  await button(page, 'Done').click();
  await expect(page.getByRole('main')).toContainText('Bring a tent');
  expect((await openedPage(page, person)).content).toContain('Bring a tent');
});

test('a share saved inside a page of the home database is found there', async ({ page, person }) => {
  const { database } = await person.api<{ database: StoredPage }>('/v1/talvodocs/home/ensure', { migrate: true });
  // A page inside a database names it twice, once as its database and once as its parent.
  const place = { type: 'database_row', database_id: database.id, parentId: database.id };
  const plans = await person.api<StoredPage>('/v1/pages', { title: 'Trip plans', ...place });
  await expect(button(page, 'Quick Task')).toBeVisible();
  await share(page, { title: 'Lake', text: 'Go here in June' });
  await page.getByRole('button', { name: /^Trip plans/ }).click();
  await button(page, 'Save').click();
  await button(page, 'Done').click();
  // The link in the parent's content may be written after the dialog has closed, so the stored
  // page is polled.
  await expect.poll(async () => (await person.api<StoredPage>(`/v1/pages/${plans.id}`)).content).toContain('page_link');
  await page.goto(`/files/editor/${plans.id}`);
  await page.getByRole('main').getByText('Lake').click();
  await expect(page.getByRole('main')).toContainText('Go here in June');
});

test('a share that arrives during a failing save is whole after a restart, however soon that comes', async ({
  page,
  person: _,
}) => {
  await expect(button(page, 'Quick Task')).toBeVisible();
  // The browser's database never opens, so the restart comes before any write to it.
  await page.evaluate(() => Object.assign(indexedDB, { open: () => ({}) }));
  // Four characters repeated 100,000 times make 400,000, far fewer than in the large share above.
  const sharedFiles = [{ name: 'plan.txt', mimeType: 'text/plain', dataBase64: 'YWJj'.repeat(100_000) }];
  // The second share arrives while the save of the first is still under way, and only then does
  // that save fail. Both must outlast the reload and come back in the order in which they arrived.
  await page.route(
    '**/api/v1/pages',
    (route) => share(page, { text: 'Second', sharedFiles }).then(() => route.abort()),
    { times: 1 },
  );
  await share(page, { text: 'First' });
  await button(page, 'Save').click();
  const dialog = page.getByRole('dialog', { name: /to TalvoMindra/ });
  await expect(dialog).toContainText('We kept this share ready to retry');
  await page.reload();
  await expect(dialog).toContainText('First');
  await button(page, 'Save').click();
  await expect(dialog).toContainText('Second');
  await button(page, 'Save').click();
  await expect(page.getByRole('dialog', { name: 'Saved to TalvoMindra' })).toBeVisible();
  // Once both are saved, no pending share or file data may remain in local storage, where it could
  // be offered again.
  expect(
    await page.evaluate(() => Object.keys(localStorage).filter((key) => /NativeShare|sharedBytes/.test(key))),
  ).toEqual([]);
});
