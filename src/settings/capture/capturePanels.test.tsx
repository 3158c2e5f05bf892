// @vitest-environment happy-dom
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { syncWearCompanionContext } from '../../core/wearCompanion';
import { RECORDING_PAGE_DEFAULTS } from '../../shared/recordingPageDefaults';
import { QuickTaskSettingsPanel } from './QuickTaskSettingsPanel';
import { formatQuickTaskDatabaseLabel } from './quickTaskChoices';
import { RecordingPageDefaultsPanel } from './RecordingPageDefaultsPanel';

/**
 * The vi.mock factories are lifted above the imports, so what they refer to has to be created by
 * vi.hoisted. Both objects are shared by the whole run: a test sets up its panel by assigning
 * context.settings before it renders.
 */
const { context, database } = vi.hoisted(() => ({
  context: { settings: {}, updateSettings: vi.fn(), takeBack: () => null },
  database: {
    id: 'work',
    title: '',
    page_title: '',
    database_title: '',
    title_mismatch: false,
    is_tasks_template: false,
  },
}));
vi.mock('../../core/settings/SettingsProvider', () => ({ useSettings: () => context }));
vi.mock('../../core/auth/useAuth', () => ({ useAuth: () => ({ user: { id: 'anna' } }) }));
vi.mock('../../core/wearCompanion', () => ({ syncWearCompanionContext: vi.fn(async () => ({})) }));
// The public address repeats the path given to it, so the saved cover value shows which path the
// upload asked for.
vi.mock('../../core/backend/BackendClient', () => {
  const bucket = {
    upload: async () => ({}),
    getPublicUrl: (path: string) => ({ data: { publicUrl: `/files/${path}` } }),
  };
  return { BackendClient: { storage: { from: () => bucket } } };
});
// One database with the id "work" is on offer, and there is no default one, so a stored id such as
// "gone" matches nothing in the list.
vi.mock('../../capture', () => ({
  getQuickTaskDatabaseOptions: async () => ({ databases: [{ ...database, title: 'Work' }], default_database_id: null }),
}));
vi.mock('../../ai', () => ({
  UniversalModelSelector: () => null,
  useModelOptions: () => ({ models: [], loading: false }),
}));

// mockReset drops queued results as well as recorded calls, so a rejection that one test leaves
// unused cannot fail a save in the next.
afterEach(() => {
  cleanup();
  context.updateSettings.mockReset();
});

/**
 * Passing the queries of one group limits the search to it. That matters for a name such as
 * "Clear", since getByRole throws when several buttons match.
 */
const press = (name: string, place: Pick<typeof screen, 'getByRole'> = screen) =>
  fireEvent.click(place.getByRole('button', { name }));

it('saves an uploaded cover at the old position, a cleared cover as none, and a blank icon as the default', async () => {
  const cover = { type: 'image', value: '/old.png', position_x: 10, position_y: 20, zoom: 150 };
  context.settings = { recordingPageDefaults: { screen: { icon: '🎥', cover } } };
  const { container } = render(<RecordingPageDefaultsPanel />);
  const audio = within(screen.getByRole('group', { name: 'Audio recordings' }));
  fireEvent.change(audio.getByLabelText('Page icon'), { target: { value: '  ' } });
  press('Clear', audio);
  // The space and the brackets are there to be replaced: "my (1).png" has to end up as
  // "my--1-.png" in the path expected below.
  const files = [new File(['picture'], 'my (1).png')];
  fireEvent.change(container.querySelector('input[type=file]') ?? container, { target: { files } });
  await screen.findByText(/^Cover uploaded/);
  // The upload by itself must not touch the settings; they are written when the form is saved.
  expect(context.updateSettings).not.toHaveBeenCalled();

  // Only the first save is rejected. The second press comes without any new input, so it passes
  // only if the edits outlived the failure.
  context.updateSettings.mockRejectedValueOnce(new Error('Offline'));
  press('Save Changes');
  await screen.findByText('Save failed: Offline');
  press('Save Changes');
  await screen.findByText('Recording page defaults saved.');
  // The digits after "screen-" differ from run to run, so they are matched by pattern, while the
  // folder, user and cleaned file name are fixed.
  const value = expect.stringMatching(/^\/files\/anna\/recording-page-defaults\/screen-\d+-my--1-\.png$/);
  // Another device may have changed the icons.
  expect(context.updateSettings).toHaveBeenLastCalledWith({
    recordingPageDefaults: { screen: { cover: { ...cover, value } }, audio: { cover: null } },
  });
  expect(audio.getByLabelText('Page icon')).toHaveProperty('value', RECORDING_PAGE_DEFAULTS.audio.icon);
});

it('keeps a chosen database that is gone until another is chosen, and tells of a failed sync after a good save', async () => {
  context.settings = { quickTaskDatabaseId: 'gone' };
  render(
    <QueryClientProvider client={new QueryClient()}>
      <MemoryRouter>
        <QuickTaskSettingsPanel />
      </MemoryRouter>
    </QueryClientProvider>,
  );
  await screen.findByText('Unavailable database');
  // The settings write succeeds and only the sync after it fails, once. The message must tell the
  // two apart, and the later save can then report plain success.
  vi.mocked(syncWearCompanionContext).mockRejectedValueOnce(new Error('No watch'));
  press('Save preference');
  await screen.findByText('Saved, but widget sync failed: No watch');

  // A failed sync leaves nothing to save again, because the preference itself was stored.
  expect(screen.queryByText('Changes not saved yet')).toBeNull();
  fireEvent.click(screen.getByRole('combobox'));
  const standard = await screen.findByRole('option', { name: /^Default Tasks database/ });
  fireEvent.pointerDown(standard);
  fireEvent.click(standard);
  await screen.findByText('Changes not saved yet');
  press('Save preference');
  await screen.findByText('Quick Task preferences saved.');
  // The first save sends no fields, as nothing was edited, so the stored id "gone" is not
  // overwritten. The second sends null, which stands for the default database.
  expect(context.updateSettings.mock.calls).toEqual([[{}], [{ quickTaskDatabaseId: null }]]);
  expect(syncWearCompanionContext).toHaveBeenLastCalledWith({ quickTaskSkipPreview: false, quickTaskDatabaseId: '' });
});

// "Work" and "WORK" count as the same title because case is ignored, so no suffix is added, unless
// title_mismatch is set, which forces it.
it.each([
  [{ title: 'Work', database_title: 'Sprint' }, 'Work (database: Sprint)'],
  [{ title: 'Work', database_title: 'WORK' }, 'Work'],
  [{ title: 'Work', database_title: 'WORK', title_mismatch: true }, 'Work (database: WORK)'],
  [{}, 'Untitled database'],
])('names the database %o as %s', (titles, label) => {
  expect(formatQuickTaskDatabaseLabel({ ...database, ...titles })).toBe(label);
});
