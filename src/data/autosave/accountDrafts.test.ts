// @vitest-environment happy-dom
import { beforeEach, expect, it, vi } from 'vitest';

let visibility: DocumentVisibilityState = 'visible';
// A getter, so that a later change of the variable is seen without defining the property again.
Object.defineProperty(document, 'visibilityState', { get: () => visibility });

function show(state: DocumentVisibilityState): void {
  // Set before the event goes out, because the listener reads the state while it runs.
  visibility = state;
  window.dispatchEvent(new Event('visibilitychange'));
}

/** Starts the app as the phone does after it has ended it: nothing is left but the tab's storage. */
async function start(userId: string | undefined) {
  // The drafts module reads the storage while it loads, so it must load anew. Listeners of earlier
  // starts stay on the window, but the newest one was added last and so has the last word on what
  // is stored.
  vi.resetModules();
  // Comes before the import: the module stores or clears drafts as soon as it loads, depending on
  // this state.
  visibility = 'visible';
  const { signInAs } = await import('../../core/testing/signInAs');
  const { activeSession } = await import('../../core/auth/activeSession');
  const signIn = (id: string) => activeSession.setState({ access_token: id, refresh_token: id, user: { id } }, true);
  if (userId) signIn(userId);
  const { registerAccountDraft } = await import('./accountDrafts');
  /** A field of a part that loads now. */
  const open = (name = 'note', isMinor = false) => {
    let text = '';
    const noteChange = registerAccountDraft<string, string>(name, {
      read: () => text,
      show: (draft = '') => {
        text = draft;
      },
      pack: (draft) => (draft ? [draft] : []),
      unpack: ([draft = '']) => draft,
      isMinor,
    });
    const write = (next: string) => {
      // The text changes first, since noteChange reads the field again through read.
      text = next;
      noteChange();
    };
    return { read: () => text, write };
  };
  return { open, signIn, logOut: () => signInAs() };
}

/**
 * The whole storage as text, so that a leftover is found under whatever key it lies.
 */
const stored = () => JSON.stringify({ ...sessionStorage });

beforeEach(() => {
  sessionStorage.clear();
  vi.restoreAllMocks();
});

it('is there again after the app was ended while it was hidden, also when its part loads later', async () => {
  const first = await start('ada');
  first.open().write('Milk');
  first.open('other').write('Tea');
  show('hidden');
  const second = await start('ada');
  expect(second.open().read()).toBe('Milk');
  // Only "note" is registered in this start. The draft of "other" is still held as left over and
  // must be written again beside it.
  show('hidden');
  const third = await start('ada');
  expect([third.open().read(), third.open('other').read()]).toEqual(['Milk', 'Tea']);
});

it.each(['before it is hidden', 'while it is hidden', 'after it was shown again'])(
  'leaves nothing of what is sent %s',
  async (when) => {
    const field = (await start('ada')).open();
    field.write('Milk');
    if (when !== 'before it is hidden') show('hidden');
    if (when === 'after it was shown again') show('visible');
    field.write('');
    if (when === 'before it is hidden') show('hidden');
    expect(stored()).not.toContain('Milk');
    expect((await start('ada')).open().read()).toBe('');
  },
);

it('gives a copy of a tab that is looked at nothing', async () => {
  const field = (await start('ada')).open();
  field.write('Milk');
  show('hidden');
  // This start takes the draft into memory and, being visible, empties the storage. A tab copied
  // from now on finds nothing there.
  await start('ada');
  expect(stored()).not.toContain('Milk');
});

it('belongs to its writer', async () => {
  const app = await start('ada');
  const field = app.open();
  field.write('Milk');
  show('hidden');

  const next = await start('ben');
  const other = next.open();
  expect(other.read()).toBe('');
  next.signIn('ada');
  expect(other.read()).toBe('Milk');
  // Ada's text now waits in memory under her id. Hiding the window must store it under her key
  // although Ben is signed in.
  next.signIn('ben');
  expect(other.read()).toBe('');
  show('hidden');
  expect((await start('ada')).open().read()).toBe('Milk');
});

it('is not left in the tab by a log-out, also where its part has not loaded', async () => {
  const app = await start('ada');
  app.open().write('Milk');
  app.open('other').write('Tea');
  show('hidden');
  const again = await start('ada');
  again.open();
  // Clears the list of writers whose drafts may be stored. Both drafts stay in the memory of this
  // window, which is why "Tea" is there after the next sign-in.
  again.logOut();
  show('hidden');
  expect(stored()).not.toMatch(/Milk|Tea/);
  again.signIn('ada');
  expect(again.open('other').read()).toBe('Tea');
});

it.each([false, true])('is asked about before its part loads, unless it is minor: %s', async (isMinor) => {
  const unsaved = new Set<unknown>();
  const setLeaveGuard = (owner: unknown, hasUnsaved: boolean) => unsaved[hasUnsaved ? 'add' : 'delete'](owner);
  // Not hoisted, unlike vi.mock: it holds for the imports that start makes after this line.
  vi.doMock('./leaveGuard', () => ({ setLeaveGuard }));
  (await start('ada')).open('note', isMinor).write('Milk');
  show('hidden');
  // Forgets what the first start reported, so that what follows comes from the second start alone,
  // where no part has registered.
  unsaved.clear();
  const again = await start('ada');
  vi.doUnmock('./leaveGuard');
  expect(unsaved.size > 0).toBe(!isMinor);
  again.logOut();
  expect(unsaved.size).toBe(0);
});

it('leaves no older text where the storage is full', async () => {
  const field = (await start('ada')).open();
  field.write('Milk');
  show('hidden');
  vi.spyOn(sessionStorage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError');
  });
  // The window is still hidden, so this change is noted at once. The write fails, and the entry
  // with the older text must go.
  field.write('Milk and tea');
  expect(field.read()).toBe('Milk and tea');
  expect(stored()).not.toContain('Milk');
});
