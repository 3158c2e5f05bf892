import { createStore } from 'zustand/vanilla';
import { differences } from '../../data/autosave/useUnsavedForm';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { type MindraEdits, type MindraItem, mindraService } from './mindraService';

const EMPTY_MINDRA_FORM: MindraItem = {
  id: '',
  name: '',
  description: '',
  instructions: '',
  scopes: { app: true, outlook: true },
  files: [],
};

type Work = 'loading' | 'saving' | 'drafting' | 'uploading';

export interface MindraEditorState extends Record<Work, boolean> {
  /** As they are stored. */
  items: MindraItem[];
  /** Why the items could not be read. */
  loadFailure: string | null;
  /** The open one; empty for a new one. */
  openId: string;
  /** By id, what was edited and is not saved yet, also of those that are not open. */
  edits: Readonly<Record<string, MindraEdits>>;
  chosenFiles: File[];
  draftPrompt: string;
  outcome: { type: 'error' | 'success'; text: string } | null;
}

function withEdits(item: MindraItem, { scopes, ...texts }: MindraEdits = {}): MindraItem {
  return { ...item, ...texts, scopes: { ...item.scopes, ...scopes } };
}

function findEdits({ id: _, files: _files, scopes, ...texts }: MindraItem, before: MindraItem): MindraEdits {
  const changed = differences(scopes, before.scopes);
  return { ...differences(texts, before), ...(Object.keys(changed).length > 0 && { scopes: changed }) };
}

const storedOf = ({ items }: Pick<MindraEditorState, 'items'>, id: string): MindraItem =>
  items.find((item) => item.id === id) ?? EMPTY_MINDRA_FORM;

/** What the form shows: the stored Mindra with the edits over it. */
export const formOf = (state: Pick<MindraEditorState, 'items' | 'openId' | 'edits'>, id = state.openId): MindraItem =>
  withEdits(storedOf(state, id), state.edits[id]);

/** What the AI writes. */
const draftedTexts = ({ name, description, instructions }: MindraItem) => ({ name, description, instructions });

type EditsById = MindraEditorState['edits'];

const withEditsOf = (id: string, edits: MindraEdits, { [id]: _, ...others }: EditsById): EditsById =>
  Object.keys(edits).length > 0 ? { ...others, [id]: edits } : others;

/** It was deleted in another window. */
const isGone = (error: unknown) => asRecord(error).status === 404;

/** Chosen files are uploaded by a button of their own. */
export const hasUnsavedEdits = (state: MindraEditorState): boolean =>
  state.chosenFiles.length > 0 || Object.keys(state.edits).length > 0;

export type MindraEditor = ReturnType<typeof createMindraEditor>;

/** The state and actions of the Mindras panel. */
export function createMindraEditor() {
  const store = createStore<MindraEditorState>(() => ({
    items: [],
    loadFailure: null,
    openId: '',
    edits: {},
    chosenFiles: [],
    draftPrompt: '',
    outcome: null,
    loading: true,
    saving: false,
    drafting: false,
    uploading: false,
  }));
  const { getState, setState } = store;
  /** Counts the forms that were opened, so that a late reply reaches only the one that asked for it. */
  let openedForms = 0;

  const fail = (text: string) => setState({ outcome: { type: 'error', text } });

  function edit(changes: MindraEdits): void {
    setState((state) => {
      const { openId, edits } = state;
      const found = findEdits(withEdits(formOf(state), changes), storedOf(state, openId));
      return { edits: withEditsOf(openId, found, edits) };
    });
  }

  /** Fills the form, with what was typed for this Mindra earlier. "New Mindra" pressed in a new one starts over. */
  function open({ id } = EMPTY_MINDRA_FORM): void {
    openedForms += 1;
    setState(({ openId, edits }) => ({
      openId: id,
      edits: openId === id ? withEditsOf(id, {}, edits) : edits,
      chosenFiles: [],
      outcome: null,
    }));
  }

  function removeFromList(id: string): void {
    setState(({ items, edits }) => ({
      items: items.filter((item) => item.id !== id),
      edits: withEditsOf(id, {}, edits),
    }));
  }

  /** Runs an action, which returns its notice. */
  async function run(work: Work, fallback: string, action: (isStillOpen: () => boolean) => Promise<string | null>) {
    const askingForm = openedForms;
    setState({ [work]: true, outcome: null });
    try {
      const text = await action(() => askingForm === openedForms);
      if (text) setState({ outcome: { type: 'success', text } });
    } catch (error) {
      fail(errorText(error, fallback));
    } finally {
      setState({ [work]: false });
    }
  }

  return {
    store,
    open,

    edit(changes: MindraEdits): void {
      edit(changes);
      if (getState().outcome?.type === 'success') setState({ outcome: null });
    },

    async load(): Promise<void> {
      const askingForm = openedForms;
      setState({ loading: true, loadFailure: null });
      try {
        const { mindras } = await mindraService.listMindras();
        // What was deleted elsewhere stays while it has edits, which are saved as a new one.
        setState(({ items, edits }) => ({
          items: [...mindras, ...items.filter(({ id }) => edits[id] && !mindras.some((item) => item.id === id))],
        }));
        const { openId, edits } = getState();
        if (askingForm === openedForms && !openId && !edits['']) open(mindras[0]);
      } catch (error) {
        setState({ loadFailure: errorText(error, 'Could not load Mindras.') });
      } finally {
        setState({ loading: false });
      }
    },

    save: () =>
      run('saving', 'Could not save Mindra.', async (isStillOpen) => {
        const { openId: id, edits } = getState();
        const sent = formOf(getState());
        const { id: _id, files: _files, ...fields } = sent;
        const update = () =>
          mindraService.updateMindra(id, edits[id] ?? {}).catch((error: unknown) => {
            if (!isGone(error)) throw error;
            return mindraService.createMindra(fields);
          });
        const saved = await (id ? update() : mindraService.createMindra(fields));
        const isOpen = isStillOpen();
        setState((state) => {
          const others = withEditsOf(id, {}, state.edits);
          // What was typed while it was saving stays. It may also be for another new one, which has no id either.
          const typed = findEdits(formOf(state, id), sent);
          const isAnother = !id && !isOpen && state.edits[id] !== edits[id];
          return {
            items: state.items.some((item) => item.id === saved.id)
              ? state.items.map((item) => (item.id === saved.id ? saved : item))
              : [saved, ...state.items.filter((item) => item.id !== id)],
            openId: isOpen ? saved.id : state.openId,
            edits: isAnother ? state.edits : withEditsOf(saved.id, typed, others),
          };
        });
        return `Mindra saved.${getState().chosenFiles.length > 0 ? ' The chosen files are not uploaded yet.' : ''}`;
      }),

    async draft(): Promise<void> {
      const prompt = getState().draftPrompt.trim();
      if (!prompt) return fail('Describe the Mindra you want AI to draft.');
      await run('drafting', 'Could not generate Mindra draft.', async (isStillOpen) => {
        const context = draftedTexts(formOf(getState()));
        const draft = await mindraService.generateMindraDraft({ prompt, context });
        if (!isStillOpen()) return null;
        const typed = differences(draftedTexts(formOf(getState())), context);
        edit({ ...draftedTexts(draft), ...typed });
        const kept = Object.keys(typed).length > 0 ? ' What you have typed meanwhile was kept.' : '';
        return `AI draft ready.${kept} Review and save when it looks right.`;
      });
    },

    async upload(): Promise<void> {
      const { openId, chosenFiles } = getState();
      if (!openId) return fail('Save this Mindra before uploading files.');
      await run('uploading', 'Could not upload Mindra files.', async () => {
        const { id, files } = await mindraService.uploadMindraFiles(openId, chosenFiles);
        setState(({ items }) => ({ items: items.map((item) => (item.id === id ? { ...item, files } : item)) }));
        if (getState().chosenFiles === chosenFiles) setState({ chosenFiles: [] });
        return 'Files uploaded.';
      });
    },

    remove: () =>
      run('saving', 'Could not delete Mindra.', async () => {
        const { openId: id } = getState();
        await mindraService.deleteMindra(id).catch((error: unknown) => {
          if (!isGone(error)) throw error;
        });
        removeFromList(id);
        if (getState().openId === id) open(getState().items[0]);
        return 'Mindra deleted.';
      }),
  };
}
