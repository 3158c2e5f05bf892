// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';
import type { JsonRecord } from '../../shared/json';
import { resolveRecordingPageDefaults } from '../../shared/recordingPageDefaults';
import { createHeldSettings } from './heldSettings';

vi.mock('./UserSettingsService', () => ({}));

beforeEach(() => {
  // Unsaved changes are kept for the tab under the user's id. Left over, they would be picked up
  // by the next test that uses 'ada'.
  sessionStorage.clear();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/** The stored record, which others change as well. */
function fakeService(stored: JsonRecord, userId = 'ada') {
  const service = {
    stored,
    writes: 0,
    isBroken: false,
    getCurrentUser: async () => ({ id: userId }),
    getSettings: async () => service.stored,
    updateSettings: async (change: JsonRecord | ((stored: JsonRecord) => JsonRecord)) => {
      // The delay leaves time for a test to change the record or isBroken while a write is under
      // way. Both are read only after it.
      await new Promise((resolve) => setTimeout(resolve, 5));
      if (service.isBroken) throw new Error('The backend is down.');
      service.writes += 1;
      service.stored = typeof change === 'function' ? change(service.stored) : { ...service.stored, ...change };
      return service.stored;
    },
  };
  return service;
}

it('a change made before the settings have arrived keeps every stored key', async () => {
  const service = fakeService({ selectedLLM: 'claude', recorderQuality: 'high', editorPageWidth: 'narrow' });
  const held = createHeldSettings('ada', service);
  const saved = held.update({ theme: 'dark' });
  await held.load();
  // 'narrow' is not a known layout and shows as 'comfortable'. The record below still keeps
  // 'narrow', because a write takes only the changed keys from the merged settings.
  expect(held.store.getState()).toMatchObject({
    theme: 'dark',
    selectedLLM: 'claude',
    editorPageWidth: 'comfortable',
  });
  await saved;
  expect(service.stored).toEqual({
    selectedLLM: 'claude',
    recorderQuality: 'high',
    editorPageWidth: 'narrow',
    theme: 'dark',
  });
});

it('a change made while the settings are loading wins over them, and keeps the rest of its group', async () => {
  const service = fakeService({ theme: 'light', conversationSettings: { stability: 0.9, similarity: 0.1 } });
  const stored = service.stored;
  // Replies late with the record as it was at the start, so its 'light' arrives when 'dark' is
  // already on screen.
  service.getSettings = () => new Promise((resolve) => setTimeout(resolve, 2, stored));
  const held = createHeldSettings('ada', service);
  await Promise.all([held.load(), held.update({ theme: 'dark', conversationSettings: { stability: 0.3 } })]);
  // On screen, stability and similarity go from 0.3 and 0.75 to the record's 0.9 and 0.1; then the
  // waiting 0.3 is laid over them again.
  const wanted = { theme: 'dark', conversationSettings: { stability: 0.3, similarity: 0.1 } };
  expect(held.store.getState()).toMatchObject(wanted);
  expect(service.stored).toMatchObject(wanted);
});

it('quick changes travel together and keep what others write between them, also in the same group', async () => {
  const service = fakeService({});
  const held = createHeldSettings('ada', service);
  const changes = [
    held.update({ theme: 'dark' }),
    held.update({ theme: 'light' }),
    held.update({ conversationSettings: { stability: 0.3 }, recordingPageDefaults: { audio: { icon: '🎧' } } }),
  ];
  // Replaced after the three calls but before their write reads the record, as another device
  // might do.
  service.stored = {
    recorderQuality: 'high',
    conversationSettings: { similarity: 0.1 },
    recordingPageDefaults: { screen: { icon: '📼', cover: null }, audio: { cover: null } },
  };
  await Promise.all(changes);
  expect(service.writes).toBe(1);
  // Neither the record nor the patch had a style. 'balanced' is stored because the write merges
  // over the defaults and then picks each changed group whole.
  expect(service.stored).toMatchObject({
    recorderQuality: 'high',
    theme: 'light',
    conversationSettings: { stability: 0.3, similarity: 0.1, style: 'balanced' },
    recordingPageDefaults: { screen: { icon: '📼', cover: null }, audio: { icon: '🎧', cover: null } },
  });
});

it('a change that failed is reported, stays on screen and is stored with the next one', async () => {
  const service = fakeService({});
  const held = createHeldSettings('ada', service);
  service.isBroken = true;
  await expect(held.update({ theme: 'dark' })).rejects.toThrow('The backend is down.');
  expect(held.store.getState().theme).toBe('dark');
  expect(held.unsaved.getState().current).toEqual({ keys: new Set(['theme']), reason: 'The backend is down.' });
  service.isBroken = false;
  await held.update({ readAloud: true });
  expect(service.stored).toEqual({ theme: 'dark', readAloud: true });
  expect(held.unsaved.getState().current).toBeNull();
});

it('a change that failed is stored after a reload, over what was stored meanwhile, and other windows hear of it', async () => {
  const service = fakeService({ theme: 'light', readAloud: false });
  service.isBroken = true;
  await expect(createHeldSettings('ada', service).update({ theme: 'dark' })).rejects.toThrow();
  service.stored = { theme: 'light', readAloud: true };

  const tellOthers = vi.fn();
  const reloaded = createHeldSettings('ada', service, tellOthers);
  await reloaded.load();
  expect(reloaded.store.getState()).toMatchObject({ theme: 'dark', readAloud: true });
  // The load does not wait for the retry that it starts, so this failure shows up some time after
  // the load has resolved.
  await vi.waitFor(() => expect(reloaded.unsaved.getState().current).not.toBeNull());
  expect(tellOthers).not.toHaveBeenCalled();
  service.isBroken = false;
  // It goes out with the next reading.
  await reloaded.load();
  await vi.waitFor(() => expect(tellOthers).toHaveBeenCalledTimes(1));
  expect(service.stored).toEqual({ theme: 'dark', readAloud: true });

  // A successful write leaves nothing kept for the tab, so a new instance shows the record's
  // 'light'. A leftover change would show 'dark' here.
  service.stored = { theme: 'light' };
  const later = createHeldSettings('ada', service);
  await later.load();
  expect(later.store.getState().theme).toBe('light');
});

it('a change that could not be stored and was taken back is not stored later', async () => {
  const service = fakeService({ theme: 'light', editorPageWidth: 'comfortable' });
  const held = createHeldSettings('ada', service);
  await held.load();
  service.isBroken = true;
  await expect(held.update({ theme: 'dark', editorPageWidth: 'wide' })).rejects.toThrow();
  expect(held.takeBack(['readAloud'])).toBeNull();
  // Also while it is being sent again.
  const retried = held.retry();
  // The key leaves both the changes being sent and those waiting. The write reads them only when
  // it is handed the record, so the retry stores the theme alone, and the width on screen goes
  // back to the last one known from the server.
  expect(held.takeBack(['editorPageWidth'])).toMatchObject({ theme: 'dark', editorPageWidth: 'comfortable' });
  // Still in time for the retry, since the service looks at isBroken only after its delay.
  service.isBroken = false;
  expect(await retried).toBe(true);
  await held.retry();
  expect(service.stored).toEqual({ theme: 'dark', editorPageWidth: 'comfortable' });
});

it("one user's late change never reaches the next user's record", async () => {
  // The service says that 'bob' is signed in, while the settings belong to 'ada'. The write
  // compares the two ids before it touches the record.
  const service = fakeService({}, 'bob');
  const held = createHeldSettings('ada', service);
  await expect(held.update({ quickTaskDatabaseId: 'of-ada' })).rejects.toThrow('Another account is signed in now.');
  expect(service.stored).toEqual({});
});

it('recording defaults are completed from what is stored', () => {
  const { screen, audio } = resolveRecordingPageDefaults({
    recordingPageDefaults: {
      screen: { icon: ' 📼 ', cover: null },
      audio: { cover: { type: 'color', value: '#fff', zoom: 'abc' } },
    },
  });
  expect(screen).toEqual({ icon: '📼', cover: null });
  // The icon and both positions are missing and come from the defaults; the zoom 'abc' is not a
  // number and becomes 100.
  expect(audio).toEqual({
    icon: '🎙️',
    cover: { type: 'color', value: '#fff', position_x: 50, position_y: 50, zoom: 100 },
  });
});
