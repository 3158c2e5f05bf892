/*
 * Runs the Mindra editor without React, against a mocked service. The tests call the actions that
 * the form uses and read the result through formOf and the store. They cover edits kept per
 * Mindra, deletions made elsewhere, updates that send only changes, and AI drafts that meet typed
 * text. Each test creates its own editor, while the mocks are shared by the whole file.
 */
import { expect, it, vi } from 'vitest';
import { createMindraEditor, formOf, hasUnsavedEdits } from './mindraEditor';
import { mindraService } from './mindraService';

// Vitest hoists this above the imports, so the editor gets these functions as well. deleteMindra
// resolves by default, which the first test relies on.
vi.mock('./mindraService', () => ({
  mindraService: {
    listMindras: vi.fn(),
    deleteMindra: vi.fn(async () => {}),
    updateMindra: vi.fn(),
    createMindra: vi.fn(),
    generateMindraDraft: vi.fn(),
  },
}));

/**
 * Both scopes are on, so switching one off counts as an edit.
 */
const mindra = (id: string) => ({
  id,
  name: id,
  description: '',
  instructions: 'Be brief',
  scopes: { app: true, outlook: true },
  files: [],
});
const [letters, reports] = [mindra('letters'), mindra('reports')];

it('keeps what was edited in a Mindra while others are opened', async () => {
  vi.mocked(mindraService.listMindras).mockResolvedValue({
    mindras: [letters, reports],
    hasMore: false,
    nextOffset: 2,
  });
  const editor = createMindraEditor();
  const form = () => formOf(editor.store.getState());
  // Loading opens the first item, so the edit below belongs to letters although nothing was opened
  // by hand.
  await editor.load();
  editor.edit({ scopes: { app: false, outlook: true } });
  editor.open(reports);
  expect(form()).toEqual(reports);
  editor.open();
  editor.edit({ name: 'Poems' });
  editor.open(letters);
  expect(form().scopes.app).toBe(false);
  editor.open();
  expect(form().name).toBe('Poems');
  // Opening a new one while a new one is open starts over, so "Poems" is dropped.
  editor.open();
  expect(form().name).toBe('');

  // The scope edit of letters still counts, though another form is open.
  expect(hasUnsavedEdits(editor.store.getState())).toBe(true);
  editor.open(letters);
  // Removing takes the edits of letters along and opens the first item left, which is reports.
  await editor.remove();
  expect(form()).toEqual(reports);
  expect(hasUnsavedEdits(editor.store.getState())).toBe(false);
});

it('saves one anew that was deleted in another window', async () => {
  vi.mocked(mindraService.listMindras).mockResolvedValue({ mindras: [letters], hasMore: false, nextOffset: 1 });
  // A 404 makes save() create the Mindra with all its fields. That is why the name "letters"
  // arrives although only the instructions were edited.
  vi.mocked(mindraService.updateMindra).mockRejectedValue({ status: 404 });
  vi.mocked(mindraService.createMindra).mockImplementation(async (fields) => ({ ...mindra('new'), ...fields }));
  const editor = createMindraEditor();
  await editor.load();
  editor.edit({ instructions: 'Be kind' });
  await editor.save();
  expect(editor.store.getState().items).toEqual([{ ...mindra('new'), name: 'letters', instructions: 'Be kind' }]);

  // A 404 on deleting counts as done, so the item still leaves the list.
  vi.mocked(mindraService.deleteMindra).mockRejectedValue({ status: 404 });
  await editor.remove();
  expect(editor.store.getState().items).toEqual([]);
});

it('sends what was changed, and shows what another window has stored in the other fields', async () => {
  const stored = { ...letters, instructions: 'Be kind', scopes: { app: true, outlook: false } };
  vi.mocked(mindraService.listMindras).mockResolvedValue({ mindras: [letters], hasMore: false, nextOffset: 1 });
  const editor = createMindraEditor();
  await editor.load();
  editor.edit({ description: 'For clients', scopes: { app: false } });
  // Typing "Le" and then the stored "letters" again leaves no edit, so the request below has no
  // name.
  editor.edit({ name: 'Le' });
  editor.edit({ name: 'letters' });
  vi.mocked(mindraService.updateMindra).mockImplementation(async (_id, { scopes, ...texts }) => {
    // Typed while the request runs. It differs from the "For clients" that was sent, so it must
    // remain as an edit after the reply.
    editor.edit({ description: 'For clients abroad' });
    return { ...stored, ...texts, scopes: { ...stored.scopes, ...scopes } };
  });
  await editor.save();
  expect(mindraService.updateMindra).toHaveBeenLastCalledWith('letters', {
    description: 'For clients',
    scopes: { app: false },
  });
  const state = editor.store.getState();
  expect(formOf(state)).toEqual({
    ...stored,
    description: 'For clients abroad',
    scopes: { app: false, outlook: false },
  });
  expect(state.edits).toEqual({ letters: { description: 'For clients abroad' } });
});

it('fills in what the AI has drafted, except where somebody has typed meanwhile', async () => {
  const editor = createMindraEditor();
  editor.edit({ description: 'For letters' });
  editor.store.setState({ draftPrompt: 'A helper for letters' });
  // The name is typed after the request began and wins over "Letter writer". The description was
  // there before, so the draft may replace it.
  vi.mocked(mindraService.generateMindraDraft).mockImplementation(async () => {
    editor.edit({ name: 'Pen' });
    return { ...mindra('Letter writer'), description: 'Writes letters' };
  });
  await editor.draft();
  const written = { name: 'Pen', description: 'Writes letters', instructions: 'Be brief' };
  expect(formOf(editor.store.getState())).toMatchObject(written);
});
