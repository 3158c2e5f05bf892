// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ApiError, apiRequest } from '../core/backend/apiRequest';
import type { TextNotice } from '../core/notices/NotificationProvider';
import { silenceNotificationDevice } from '../core/reminders/deviceRegistration';
import { startReminderDelivery } from '../core/reminders/reminderDelivery';
import { localStore } from '../core/safeStorage';
import type { SharePayload } from '../core/shares/shareTypes';
import { signInAs } from '../core/testing/signInAs';
import { PageService } from '../data/pages/PageService';
import { FakeDesktopShell } from '../platform/fakes/desktop';
import { FakeMobileShell } from '../platform/fakes/mobile';
import { asRecord } from '../shared/json';
import { transformBlockToPage } from '../shared/pageRecords';
import { ScreenRecordingEngine } from './screen/ScreenRecordingEngine';
import { screenRecordingSettings } from './screen/ScreenRecordingSettings';
import { ShareInbox } from './shares/ShareInbox';
import { createShareActions } from './shares/shareActions';
import { handleWatchStatus, startWearContextSyncFallback } from './watch/watchSync';

/**
 * Mock factories are hoisted above the imports and run while the modules load, when an ordinary
 * constant would not be initialised yet. Hoisting the user as well lets the session mock below use
 * it.
 */
const { user } = vi.hoisted(() => ({
  user: { id: 'anna', providerSubject: 'google-anna', email: 'anna@example.com' },
}));

// The signed-in user is anna, and she is also among the remembered accounts, between ben and cleo.
// Cleo has no token. The watch test relies on both facts: anna must not be listed twice, and cleo
// must be left out.
vi.mock('../core/backend/BackendClient', () => {
  const session = async () => ({ data: { session: { access_token: 'token', user } }, error: null });
  const account = (id: string, token?: object) => ({ accountId: id, user: { id, email: `${id}@example.com` }, token });
  const accounts = [account('ben', { access_token: 'b' }), account('anna', { access_token: 'a' }), account('cleo')];
  const getRememberedAccounts = async () => ({ data: { accounts } });
  return { BackendClient: { auth: { getSession: session, ensureFreshSession: session, getRememberedAccounts } } };
});
// The real module is spread in first, so ApiError stays the real class that the share tests
// construct. Requests go to an empty mock that a test fills through answer.
vi.mock('../core/backend/apiRequest', async (original) => ({
  ...(await original<object>()),
  apiRequest: vi.fn(),
  apiFetch: async () => Response.json({ create_request_replay: true, conditional_content_update: true }),
}));
vi.mock('../core/settings/UserSettingsService', () => ({
  userSettingsService: { getSettings: async () => ({}), updateSettings: async () => ({}) },
}));

let phone: FakeMobileShell;
let notices: TextNotice[];
/**
 * Reads the variable at the time of the call, so it writes to the list that beforeEach has just
 * renewed. The void drops the number that push returns.
 */
const notify = (notice: TextNotice) => void notices.push(notice);
const messages = () => notices.map(({ message }) => message);
/**
 * Without an argument no time passes, but timers that are due and pending promises still get their
 * turn.
 */
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
/**
 * Gives the request bodies for one path, in the order of the calls. Calls to other paths vanish in
 * the flatMap, while a matching call without a body still counts as undefined, so the length is
 * the number of attempts.
 */
const sentTo = (path: string) =>
  vi.mocked(apiRequest).mock.calls.flatMap(([to, options]) => (to === path ? [options?.body] : []));
/**
 * The reply runs inside an async function, so one that throws becomes a rejected request, as a
 * lost network would.
 */
const answer = (reply: (path: string) => unknown) =>
  vi.mocked(apiRequest).mockImplementation(async (path) => reply(path));

beforeEach(() => {
  // Date is faked together with the timers. The clock then moves only when a test advances it, and
  // a time noted in a test can be compared exactly with one noted by the code.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  // A reset removes the replies as well as the recorded calls, so the attempts of one test are not
  // counted in the next.
  vi.mocked(apiRequest).mockReset();
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  localStorage.clear();
  notices = [];
  phone = new FakeMobileShell().install();
});
afterEach(() => {
  phone.remove();
  vi.useRealTimers();
});

describe('the Android screen recorder', () => {
  const result = { fileUri: 'file:///take.mp4', webPath: '/take.mp4' };
  // Starts a recording and lets three seconds pass, which is where the duration of 3 in the upload
  // comes from. The stubbed fetch gives a small blob in place of the film.
  async function record() {
    vi.spyOn(globalThis, 'fetch').mockImplementation(async () =>
      Object.assign(new Response(), { blob: async () => new Blob(['film']) }),
    );
    const engine = new ScreenRecordingEngine(user.id);
    engine.show();
    await engine.startRecording();
    await pass(3000);
    return engine;
  }

  it('uploads once when Stop and the stop event both report, and retries with the time of the recording', async () => {
    // The counter covers the paths other than the final report: two requests throw at 2 and 1, and
    // the third, at 0, gets its signed address.
    let failures = 2;
    answer((path) => {
      if (path === '/recordings/uploaded') return { page: { id: 'page' } };
      if (failures-- > 0) throw new Error('No network');
      return { signedUrl: 'signed' };
    });
    phone.stopScreenRecording = async () => result;
    // Noted before the clock moves. The upload succeeds nine seconds later, after three seconds of
    // recording and six of waiting, so a time taken at the upload would not match.
    const recordedAt = new Date().toISOString();
    const engine = await record();
    expect(phone.recordings).toMatchObject([{ authToken: 'token', userId: 'anna', format: 'mp4', quality: 'high' }]);
    await engine.stopRecording();
    // Reports the same result a second time, as the stop event does after the Stop button. A
    // second upload would show up as more requests than the three expected below.
    phone.recordingStopped.send(result);
    expect(engine.store.getState().error).toBe('Still trying to save recording: Upload failed: No network');
    // The waits before the second and the third attempt. The first attempt was already made when
    // stopRecording returned.
    await pass(2000 + 4000);
    expect(sentTo('/recordings/media')).toHaveLength(3);
    expect(sentTo('/recordings/uploaded')).toMatchObject([{ recordedAt, duration: 3, mimeType: 'video/mp4' }]);
    expect(engine.store.getState()).toMatchObject({ error: null, lastSavedRecording: { pageId: 'page' } });
  });

  it('stops retrying after the sixth failure and keeps the recording', async () => {
    answer(() => Promise.reject(new Error('No network')));
    const engine = await record();
    // Here the stop comes from the shell alone, without a call to stopRecording.
    phone.recordingStopped.send(result);
    // Long enough for the five waits between six attempts. The exact count then shows that no
    // seventh attempt came within these two minutes.
    await pass(120_000);
    expect(sentTo('/recordings/media')).toHaveLength(6);
    expect(engine.store.getState()).toMatchObject({
      error: expect.stringMatching(/^Recording saved locally/),
      save: expect.anything(),
    });
  });

  it('waits for a shell that saves by itself', async () => {
    // The status saving means that the shell does the upload itself. The engine stays at stopping
    // until the event brings the page, and makes no request of its own.
    phone.stopScreenRecording = async () => ({ ...result, backgroundSaveStatus: 'saving' });
    const engine = await record();
    await engine.stopRecording();
    expect(engine.store.getState().recordingStatus).toBe('stopping');
    phone.recordingStopped.send({ ...result, backgroundSaveStatus: 'success', pageId: 'page' });
    expect(engine.store.getState()).toMatchObject({ recordingStatus: 'idle', lastSavedRecording: { pageId: 'page' } });
    expect(apiRequest).not.toHaveBeenCalled();
  });

  it("takes neither another account's options nor broken imported ones", async () => {
    // Saved under ben while anna is signed in, so her quality must still be the default, high.
    screenRecordingSettings.saveLocalSettings({ quality: 'low' }, 'ben');
    expect(await screenRecordingSettings.getSettings()).toMatchObject({ quality: 'high' });
    // One field is broken and one is valid. The null position falls back to the default of 75 and
    // 75, while the format is kept, so a bad field does not spoil the whole import.
    const imported = await screenRecordingSettings.importSettings(
      '{"settings": {"webcamPosition": null, "format": "mp4"}}',
    );
    expect(imported).toMatchObject({ webcamPosition: { x: 75, y: 75 }, format: 'mp4' });
  });
});

it('gives the watch each account with a token once, and reports each of its statuses once', async () => {
  const stopSync = startWearContextSyncFallback({ contextPageId: 'page', quickTaskSkipPreview: true });
  const refresh = vi.fn();
  // Set before the handler starts, because the first message has to come from the status that is
  // already there, not from an event.
  phone.wearStatus = { available: true, status: 'queued', queuedCount: 3 };
  const stop = handleWatchStatus(user, notify, refresh);
  await pass();
  // An array in toMatchObject must have the same length, so this also proves that cleo is missing
  // and that anna appears once. The current account goes by its provider subject, ben by his
  // account id.
  expect(phone.wearContext).toMatchObject({
    accountId: 'google-anna',
    contextPageId: 'page',
    accounts: [
      { accountId: 'google-anna', userId: 'anna', isCurrent: true },
      { accountId: 'ben', authToken: 'b', isCurrent: false },
    ],
  });
  phone.wearStatusChanged.send({ available: true, status: 'saved', lastAccountId: 'ben' });
  // Repeats the queued status that was reported at the start. It adds no second message about the
  // three recordings.
  phone.wearStatusChanged.send(phone.wearStatus);
  await pass();
  stop();
  stopSync();
  expect(messages()).toEqual([
    '3 watch recordings waiting to upload.',
    'Watch saved a task on another account. Switch accounts to see it.',
    'Watch update saved.',
  ]);
  expect(refresh).toHaveBeenCalledOnce();
});

describe('reminders in the shells', () => {
  const reminders = [
    { id: 'one', title: 'Rent', message: 'Today', remind_at: 'nine', channel: 'in_app' },
    { id: 'two', title: 'Milk', message: 'Now', remind_at: 'ten', channel: 'push' },
  ];
  // Runs after the outer beforeEach, which has just reset the replies. The void matters: answer
  // returns the mock, and Vitest would call a function returned from here as a cleanup.
  beforeEach(() => void answer(() => ({ reminders })));

  it('a phone registers its token, shows in-app reminders once, and opens a tapped push', async () => {
    const stop = startReminderDelivery(notify);
    await pass(65_000);
    // The tapped push carries a deep link, and its path must become the address of the page.
    phone.pushTapped.send({ title: '', body: '', data: { deepLink: '/files/editor/milk' } });
    stop();
    await silenceNotificationDevice();
    // Two bodies are expected in this order: the registration at the start and the one that
    // silences the device.
    const [registered, silenced] = sentTo('/v1/notification-devices');
    expect(registered).toMatchObject({ platform: 'android', push_token: 'push-token', channels: ['in_app', 'push'] });
    // Silencing must repeat the registration with nothing changed but enabled, so that it reaches
    // the same device.
    expect(registered).toMatchObject({ ...asRecord(silenced), enabled: true });
    expect(silenced).toMatchObject({ enabled: false });
    // Milk has the channel push and gives no message inside the app on a phone.
    expect([messages(), location.pathname]).toEqual([['Rent: Today'], '/files/editor/milk']);
  });

  it('the desktop also shows a system notification for other channels', async () => {
    const desktop = new FakeDesktopShell().install();
    const stop = startReminderDelivery(notify);
    await pass(2000);
    stop();
    desktop.remove();
    // Both reminders appear in the app. Rent, with the channel in_app, is not repeated by the
    // system while the window is visible.
    expect([messages(), desktop.notifications]).toEqual([
      ['Rent: Today', 'Milk: Now'],
      [{ title: 'Milk', body: 'Now' }],
    ]);
  });

  it('reminders that fall due together leave in groups, so that each gets its time in sight', async () => {
    answer(() => ({ reminders: [...'abcde'].map((id) => ({ ...reminders[0], id })) }));
    const stop = startReminderDelivery(notify);
    await pass(2000);
    stop();
    // Three of the five leave after ten seconds, and the other two stay until twenty, which gives
    // them ten more seconds with less company.
    expect(notices.map(({ duration }) => duration)).toEqual([20_000, 20_000, 10_000, 10_000, 10_000]);
  });

  it('a hidden window leaves reminders until it is seen again', async () => {
    const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
    const stop = startReminderDelivery(notify);
    await pass(65_000);
    // A copy made while the window is hidden, so the messages that come later do not change it.
    const whileHidden = messages();
    // Must come before the event, since a listener that looks at document.hidden would otherwise
    // still find the window hidden.
    hidden.mockRestore();
    document.dispatchEvent(new Event('visibilitychange'));
    await pass();
    stop();
    expect([whileHidden, messages()]).toEqual([[], ['Rent: Today']]);
  });

  it('a hidden desktop window hands every reminder to the system', async () => {
    const desktop = new FakeDesktopShell().install();
    const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true);
    const stop = startReminderDelivery(notify);
    await pass(2000);
    stop();
    hidden.mockRestore();
    desktop.remove();
    // Rent is there too, although its channel is in_app: nobody would see a notice in a hidden
    // window.
    expect(desktop.notifications.map(({ title }) => title)).toEqual(['Rent', 'Milk']);
  });
});

describe('shares', () => {
  // The text null stands in for a missing entry, so that parsing gives null and does not fail.
  const stored = (): SharePayload | null =>
    JSON.parse(localStorage.getItem('talvomindra.pendingNativeShare') ?? 'null');
  const send = (detail: SharePayload) => window.dispatchEvent(new CustomEvent('talvoMindraAndroidShare', { detail }));
  // Listens before it sends, or the event would pass unheard. The returned state is the getter of
  // the store, so a test reads the current state at each call.
  function receive(share: SharePayload) {
    const inbox = new ShareInbox();
    const stop = inbox.listen();
    const auth = { addAccount: vi.fn(async () => {}), switchToAccount: vi.fn(), reauthenticateAccount: vi.fn() };
    const actions = createShareActions({ inbox, userId: user.id, auth, notify, onNewPage: () => {} });
    const saveTo = (id: string) =>
      actions.handleNativeShareSave({ id, type: 'page', title: id }, { title: 'Mine', mode: 'new_page' });
    send(share);
    return { state: inbox.store.getState, saveTo, stop, auth, actions };
  }

  // Each case first saves to trips with the listed failures and then tries recipes. A 404 is a
  // clear refusal, while a lost connection or a 502 leaves open whether the page was made. In the
  // third case the 403 comes after a 502 and must not release the share.
  it.each([
    ['after a refusal another destination may be chosen', [new ApiError('Gone', 404)], false],
    ['after a lost connection only the same save may follow', [new TypeError('Failed to fetch')], true],
    ['a later refusal does not undo that', [new ApiError('Down', 502), new ApiError('No', 403)], true],
  ])('%s', async (text, failures, isBound) => {
    const create = vi.spyOn(PageService, 'createPage');
    const { state, saveTo, stop } = receive({ text });
    for (const failure of failures) {
      create.mockRejectedValueOnce(failure);
      await saveTo('trips');
    }
    // From here on a save that is really attempted ends with Tried. That text therefore proves
    // that recipes was allowed, and the other message that it was stopped beforehand.
    create.mockRejectedValue(new ApiError('Tried', 400));
    await saveTo('recipes');
    stop();
    expect(state().error).toMatch(isBound ? /^The previous save may have completed/ : 'Tried');
    expect(stored()?.text).toBe(text);
  });

  it('a share that arrives during a save waits for it, and a replay of the saved one is ignored', async () => {
    const { state, saveTo, stop } = receive({ text: 'First' });
    // The second share arrives while the first is still being saved, followed by a focus event.
    // Neither may replace the share in progress or lose the new one.
    vi.spyOn(PageService, 'createPage').mockImplementation(async () => {
      send({ text: 'Second' });
      window.dispatchEvent(new Event('focus'));
      return transformBlockToPage(JSON.parse('{"id": "saved", "type": "page", "properties": {}}'));
    });
    await saveTo('trips');
    // Sent after the save has ended. If it were taken as new, it would replace Second in the state
    // or in the storage.
    send({ text: 'First' });
    stop();
    expect([state().sharePayload, stored()]).toEqual([{ text: 'Second' }, { text: 'Second' }]);
  });

  it('the account that takes over a share starts at its own dashboard', async () => {
    phone.remove();
    window.history.replaceState(null, '', '/files/editor/mine');
    const { stop, auth, actions } = receive({ text: 'For Ben' });
    let pathOfBen = '';
    // The address is read inside the switch, right after the sign-in. Read later, it could not
    // show whether the new account had begun at the old page.
    auth.switchToAccount.mockImplementation(async () => {
      signInAs();
      pathOfBen = location.pathname;
    });
    await actions.switchShareAccount('ben', undefined);
    stop();
    expect([pathOfBen, stored()?.text]).toEqual(['/dashboard', 'For Ben']);
  });

  it('an ended session leads to the sign-in, but never without a stored share', async () => {
    const { state, saveTo, stop, auth, actions } = receive({ text: 'Only copy' });
    // A false from setJson means that the share could not be stored. Leaving for another account
    // would then lose it, so neither auth function may be called.
    const full = vi.spyOn(localStore, 'setJson').mockReturnValue(false);
    await actions.switchShareAccount('ben', undefined);
    await actions.addShareAccount();
    // With storage working again, the 401 below may lead to the sign-in, because the share can now
    // be kept.
    full.mockRestore();
    expect([auth.switchToAccount, auth.addAccount].flatMap(({ mock }) => mock.calls)).toEqual([]);
    expect(state().error).toMatch(/^Could not keep this share safe/);

    vi.spyOn(PageService, 'createPage').mockRejectedValue(new ApiError('Unauthorized', 401));
    await saveTo('trips');
    stop();
    expect([location.pathname, stored()?.text]).toEqual(['/login', 'Only copy']);
  });
});
