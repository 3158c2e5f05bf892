import { dequal } from 'dequal';
import { createStore } from 'zustand/vanilla';
import { errorText } from '../../shared/errorText';
import { asRecord } from '../../shared/json';
import { type MindraFields, type MindraItem, mindraService } from './mindraService';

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
  items: MindraItem[];
  /** Why the items could not be read. */
  loadFailure: string | null;
  form: MindraItem;
  /** By id, what was edited and not saved before another Mindra was opened. */
  drafts: Record<string, MindraItem>;
  chosenFiles: File[];
  draftPrompt: string;
  outcome: { type: 'error' | 'success'; text: string } | null;
}

const EDITED_FIELDS = ['name', 'description', 'instructions', 'scopes'] as const;

function isFormUnsaved({ items, form }: MindraEditorState): boolean {
  const saved = items.find(({ id }) => id === form.id) ?? EMPTY_MINDRA_FORM;
  return EDITED_FIELDS.some((field) => !dequal(form[field], saved[field]));
}

/** It was deleted in another window. */
const isGone = (error: unknown) => asRecord(error).status === 404;

/** Chosen files are uploaded by a button of their own. */
export const hasUnsavedEdits = (state: MindraEditorState): boolean =>
  isFormUnsaved(state) || state.chosenFiles.length > 0 || Object.keys(state.drafts).length > 0;

export type MindraEditor = ReturnType<typeof createMindraEditor>;

/** The state and actions of the Mindras panel. */
export function createMindraEditor() {
  const store = createStore<MindraEditorState>(() => ({
    items: [],
    loadFailure: null,
    form: EMPTY_MINDRA_FORM,
    drafts: {},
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
  const changeForm = (changes: Partial<MindraItem>) => setState(({ form }) => ({ form: { ...form, ...changes } }));

  /** Fills the form, with what was typed for this Mindra earlier. "New Mindra" pressed in a new one starts over. */
  function open(item = EMPTY_MINDRA_FORM): void {
    openedForms += 1;
    const { form: left, drafts } = getState();
    const { [item.id]: draft, ...others } = drafts;
    const isKept = left.id !== item.id && isFormUnsaved(getState());
    setState({
      form: draft ? { ...draft, files: item.files } : item,
      drafts: isKept ? { ...others, [left.id]: left } : others,
      chosenFiles: [],
      outcome: null,
    });
  }

  function putInList(item: MindraItem): void {
    const { items } = getState();
    const isListed = items.some(({ id }) => id === item.id);
    setState({ items: isListed ? items.map((other) => (other.id === item.id ? item : other)) : [item, ...items] });
  }

  function removeFromList(id: string): void {
    setState(({ items, drafts: { [id]: _draft, ...drafts } }) => ({
      items: items.filter((item) => item.id !== id),
      drafts,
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

    edit(changes: Partial<MindraFields>): void {
      changeForm(changes);
      if (getState().outcome?.type === 'success') setState({ outcome: null });
    },

    async load(): Promise<void> {
      const askingForm = openedForms;
      setState({ loading: true, loadFailure: null });
      try {
        const { mindras } = await mindraService.listMindras();
        setState({ items: mindras });
        if (askingForm === openedForms && getState().form === EMPTY_MINDRA_FORM) open(mindras[0]);
      } catch (error) {
        setState({ loadFailure: errorText(error, 'Could not load Mindras.') });
      } finally {
        setState({ loading: false });
      }
    },

    save: () =>
      run('saving', 'Could not save Mindra.', async (isStillOpen) => {
        const sent = getState().form;
        const { id, files: _files, ...fields } = sent;
        const update = () =>
          mindraService.updateMindra(id, fields).catch((error: unknown) => {
            if (!isGone(error)) throw error;
            removeFromList(id);
            return mindraService.createMindra(fields);
          });
        const saved = await (id ? update() : mindraService.createMindra(fields));
        putInList(saved);
        // What was typed while it was saving stays.
        if (isStillOpen()) changeForm(getState().form === sent ? saved : { id: saved.id });
        return `Mindra saved.${getState().chosenFiles.length > 0 ? ' The chosen files are not uploaded yet.' : ''}`;
      }),

    async draft(): Promise<void> {
      const prompt = getState().draftPrompt.trim();
      if (!prompt) return fail('Describe the Mindra you want AI to draft.');
      await run('drafting', 'Could not generate Mindra draft.', async (isStillOpen) => {
        const { name, description, instructions } = getState().form;
        const draft = await mindraService.generateMindraDraft({ prompt, context: { name, description, instructions } });
        if (!isStillOpen()) return null;
        changeForm({ name: draft.name, description: draft.description, instructions: draft.instructions });
        return 'AI draft ready. Review and save when it looks right.';
      });
    },

    async upload(): Promise<void> {
      const { form, chosenFiles } = getState();
      if (!form.id) return fail('Save this Mindra before uploading files.');
      await run('uploading', 'Could not upload Mindra files.', async () => {
        const { id, files } = await mindraService.uploadMindraFiles(form.id, chosenFiles);
        setState(({ items }) => ({ items: items.map((item) => (item.id === id ? { ...item, files } : item)) }));
        if (getState().form.id === id) changeForm({ files });
        if (getState().chosenFiles === chosenFiles) setState({ chosenFiles: [] });
        return 'Files uploaded.';
      });
    },

    remove: () =>
      run('saving', 'Could not delete Mindra.', async () => {
        const { id } = getState().form;
        await mindraService.deleteMindra(id).catch((error: unknown) => {
          if (!isGone(error)) throw error;
        });
        removeFromList(id);
        if (getState().form.id === id) {
          setState({ form: EMPTY_MINDRA_FORM });
          open(getState().items[0]);
        }
        return 'Mindra deleted.';
      }),
  };
}
