/*
 * Lays out the chat screen and takes in images that are pasted or dropped on it. Both ways end in
 * the same attach function: pastes are heard on the whole document and then filtered, drops arrive
 * at the section itself. Choosing a model writes to the settings, and the selector and the panel
 * beside it are drawn from those settings.
 */
import { type DragEvent, useEffect, useRef, useState } from 'react';
import type { ModelOption } from '../../core/models';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import { Spinner } from '../../kit';
import { keysOnScreen, takesKeys } from '../../kit/hand/keyOwner';
import { isTextWithPicture } from '../../platform/clipboard';
import { errorText } from '../../shared/errorText';
import { choiceOf, forgetDeviceChoice } from '../models/savedModel';
import { UniversalModelSelector } from '../models/UniversalModelSelector';
import { Composer } from './Composer';
import { resolveChatModel } from './chatRequests';
import { useChat } from './chatStore';
import styles from './MainChat.module.css';
import { MessageList } from './MessageList';
import { MindraPanel } from './MindraPanel';
import { SessionMenu } from './SessionMenu';
import { useAttachImages } from './useAttachImages';

interface MainChatProps {
  modelOptions: readonly ModelOption[];
  mainSessionId: string | null;
  /** The chat is open in which the next words belong. */
  isSettled: boolean;
}

/**
 * During a drag the browser reveals the types but not yet the files, so this is all that can be
 * tested before the drop. Dragged text gives false.
 */
const holdsFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files');

/** The chat screen. Its parts subscribe to the store by themselves, so a key press or a piece renders only one. */
export function MainChat({ modelOptions, mainSessionId, isSettled }: MainChatProps) {
  const { settings, updateSettings } = useSettings();
  const { showNotification } = useNotification();
  const isRegenerating = useChat(({ activity }) => activity?.kind === 'regenerating');
  const [isDraggedOver, setDraggedOver] = useState(false);
  const attach = useAttachImages();
  const chat = useRef<HTMLElement>(null);

  // A paste event goes to the focused element, or to the body if there is none, so a listener on
  // the section would miss some. A changed `attach` replaces the listener.
  useEffect(() => {
    const onPaste = (event: ClipboardEvent) => {
      const { clipboardData } = event;
      const images = [...(clipboardData?.files ?? [])].filter(({ type }) => type.startsWith('image/'));
      if (!chat.current || keysOnScreen(chat.current) === null) return;
      // Pastes without an image, and text that merely comes with a picture, keep the browser's own
      // behaviour. The default is prevented only after these checks, so pasting text into the
      // field still works.
      if (!clipboardData || images.length === 0 || isTextWithPicture(clipboardData)) return;
      event.preventDefault();
      void attach(images);
    };
    document.addEventListener('paste', onPaste);
    return () => document.removeEventListener('paste', onPaste);
  }, [attach]);

  // The device's choice is dropped before the save begins. The rejection is caught here because
  // nobody awaits the save; a failure ends in a notice.
  const selectModel = (option: ModelOption) => {
    forgetDeviceChoice();
    updateSettings(choiceOf(option)).catch((error: unknown) =>
      showNotification({ message: `Failed to save settings: ${errorText(error, 'Unknown error')}` }),
    );
  };

  // Cancelling `dragover` is what lets files be dropped here; without it no drop event would
  // follow. A model that cannot be resolved counts as a text model for the panel.
  return (
    <section
      ref={chat}
      className={styles.chat}
      aria-label="AI chat"
      {...takesKeys}
      onDragEnter={(event) => setDraggedOver(holdsFiles(event))}
      onDragOver={(event) => holdsFiles(event) && event.preventDefault()}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // The event also fires when the pointer moves from the section onto one of its children.
        // `relatedTarget` is the element being entered: if it lies inside, the hint stays. On
        // leaving the window it is null, and the hint goes.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDraggedOver(false);
      }}
      onDrop={(event) => {
        // Dropped text is left to the browser, so it can still land in the message field.
        if (!holdsFiles(event)) return;
        // Otherwise the browser would open the dropped file in place of the app.
        event.preventDefault();
        // No `dragleave` follows a drop, so the hint has to be taken away here.
        setDraggedOver(false);
        // Unlike a paste, a drop hands over all its files, whatever their type.
        void attach([...event.dataTransfer.files]);
      }}
    >
      <SessionMenu mainSessionId={mainSessionId} />
      {isRegenerating && (
        <p className={styles.notice} role="status">
          <Spinner size="sm" />
          Regenerating an answer. Your original conversation is preserved.
        </p>
      )}
      <MessageList />
      <div className={styles.bottom}>
        <Composer isSettled={isSettled} />
        <div className={styles.options}>
          <MindraPanel isEnabled={(resolveChatModel(settings)?.kind ?? 'text') === 'text'} />
          <UniversalModelSelector
            variant="compact"
            className={styles.models}
            models={modelOptions}
            selectedModel={settings.defaultModel}
            selectedProvider={settings.selectedLLM}
            onSelectModel={selectModel}
          />
          <span className={styles.count}>{modelOptions.length} models</span>
        </div>
      </div>
      {isDraggedOver && <div className={styles.dropZone}>Drop images here to upload</div>}
    </section>
  );
}
