import { createStore } from 'zustand/vanilla';
import { trackAccountSave } from '../../core/accountSaves';
import type { QuickTaskLaunch } from '../../core/links/quickTask';
import { registerAccountDraft } from '../../data/autosave/accountDrafts';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { describeSpeechError, listenToSpeech } from '../../platform/speech';
import { errorText } from '../../shared/errorText';
import type { QuickTaskCreation, QuickTaskPreview } from '../../shared/quickTask';
import { createQuickTask, previewQuickTask } from './quickTaskApi';

export interface QuickTaskState {
  text: string;
  activity: 'editing' | 'listening' | 'previewing' | 'creating';
  /** The server's reading of the text as it stands now. */
  understood: QuickTaskPreview | null;
  error: string | null;
}

export interface QuickTaskFormHost {
  settings(): { skipPreview: boolean; databaseId: string | null };
  /** Also called when the dialog was closed meanwhile, because the task exists all the same. */
  onCreated(creation: QuickTaskCreation, isStillOpen: boolean): void;
}

/** A spoken task counts as finished after this much silence. */
const SILENCE_MS = 2000;

/** A sentence that was typed and not sent, for the next opening: Escape closes the dialog without a question. */
let unsentText = '';
const noteChange = registerAccountDraft<string, string>('quick task', {
  read: () => unsentText,
  show: (text = '') => {
    unsentText = text;
  },
  pack: (text) => (text.trim() ? [text] : []),
  unpack: ([text = '']) => text,
  isMinor: true,
});

/** The state of one opening of the dialog. The next opening gets its own, so a late reply cannot reach it. */
export function createQuickTaskForm(launch: QuickTaskLaunch, host: QuickTaskFormHost) {
  const store = createStore<QuickTaskState>(() => ({
    text: launch.text || (launch.listen ? '' : unsentText),
    activity: 'editing',
    understood: null,
    error: null,
  }));
  const { getState: get, setState: set } = store;
  let submitsByItself = launch.autoPreview;
  let isOpen = true;
  let isGivenUp = false;
  let stopSpeech: (() => Promise<void>) | null = null;
  let silence: ReturnType<typeof setTimeout> | undefined;

  function keepUnsent(text: string): void {
    unsentText = text;
    noteChange();
    setLeaveGuard(store, isOpen && text.trim() !== '');
  }

  /** Resolves when the last words are in the text. */
  async function stopListening(): Promise<void> {
    await stopSpeech?.();
    clearTimeout(silence);
    if (get().activity === 'listening') set({ activity: 'editing' });
  }

  async function endOfInput(): Promise<void> {
    await stopListening();
    if (submitsByItself && get().text.trim()) void submit();
  }

  function startListening(): void {
    try {
      stopSpeech = listenToSpeech({
        onWords(settled) {
          if (settled.trim()) {
            set({ text: `${get().text} ${settled.trim()}`.trim(), understood: null });
            if (!isGivenUp) keepUnsent(get().text);
          }
          clearTimeout(silence);
          if (submitsByItself && get().text.trim()) silence = setTimeout(endOfInput, SILENCE_MS);
        },
        onError(error) {
          void stopListening();
          set({ activity: 'editing', error: describeSpeechError(error) });
        },
        onEnd: endOfInput,
      });
      set({ activity: 'listening', error: null });
    } catch (error) {
      set({ error: errorText(error, 'Speech recognition is not supported in this browser.') });
    }
  }

  async function submit(): Promise<void> {
    submitsByItself = false;
    await stopListening();
    const { understood, activity } = get();
    if (activity !== 'editing') return;
    const text = get().text.trim();
    if (!text) return set({ error: 'Describe your task in plain English first.' });

    const { skipPreview, databaseId } = host.settings();
    const creates = skipPreview || Boolean(understood?.preview && understood.parsed);
    set({ activity: creates ? 'creating' : 'previewing', error: null });
    try {
      if (creates) {
        const target = understood?.target_database ?? understood?.targetDatabase;
        const parsed = understood?.parsed ?? null;
        const creation = await trackAccountSave(
          createQuickTask({ text, parsed, databaseId: target?.id ?? databaseId }),
        );
        if (unsentText.trim() === text) keepUnsent('');
        host.onCreated(creation, isOpen);
      } else {
        set({ understood: await previewQuickTask({ text, databaseId }) });
      }
    } catch (error) {
      set({ error: errorText(error, creates ? 'Failed to create task.' : 'Could not understand that task.') });
    } finally {
      set({ activity: 'editing' });
    }
  }

  return {
    store,
    submit,
    toggleListening: () => (get().activity === 'listening' ? void endOfInput() : startListening()),
    edit(text: string): void {
      // Only speech or the link's own text starts the preview; the first typed letter is no task.
      submitsByItself = false;
      set({ text, understood: null, error: null });
      keepUnsent(text);
    },
    discard(): void {
      isGivenUp = true;
      keepUnsent('');
    },
    /** Does what the launch asks for; the returned function ends the opening. */
    open(): () => void {
      isOpen = true;
      if (launch.text) void endOfInput();
      else if (launch.listen) startListening();
      return () => {
        isOpen = false;
        setLeaveGuard(store, false);
        void stopListening();
      };
    },
  };
}
