import { ArrowUp, ImagePlus, Square, X } from 'lucide-react';
import { type ChangeEvent, type KeyboardEvent, type RefObject, useEffect, useRef } from 'react';
import { useLocation } from 'react-router';
import { setLeaveGuard } from '../../data/autosave/leaveGuard';
import { Button, isTouchFirst } from '../../kit';
import { isCatchingTyping, takeTypedAhead } from '../../kit/hand/typedAhead';
import type { ModelChoice } from '../models/savedModel';
import type { ChatAttachment } from './attachments';
import styles from './Composer.module.css';
import { CHAT_PATH } from './chatPaths';
import { resolveChatModel } from './chatRequests';
import { chatStore, isDraftEmpty, isOtherChatAnswered, selectCurrent, useChat } from './chatStore';
import { sendWithLastWords } from './dictation';
import { IconButton } from './IconButton';
import { browsePrompts, type HistoryPosition, previousPrompts } from './promptHistory';
import { useAttachImages } from './useAttachImages';
import { useChatEnvironment } from './useChatEnvironment';
import { VoiceButtons } from './VoiceButtons';

function placeholderFor(settings: ModelChoice): string {
  if (!settings.defaultModel) return 'Select a model to get started...';
  // Not by the model's kind: models that only read images count as image models too.
  const makesImages = resolveChatModel(settings)?.provider === 'dalle' || settings.defaultModel.includes('gpt-image');
  return makesImages ? 'Describe the image you want to generate...' : 'Type your message...';
}

/** On a touch screen the focus would open the keyboard over the answer. */
function focusField(field: HTMLTextAreaElement | null): void {
  if (!isTouchFirst()) field?.focus();
}

function Thumbnails({ onRemove }: { onRemove: (id: ChatAttachment['id']) => void }) {
  const attachments = useChat((state) => state.attachments);
  if (attachments.length === 0) return null;
  return (
    <ul className={styles.thumbnails} aria-label="Attached images">
      {attachments.map(({ id, name, dataUrl }) => (
        <li key={id}>
          <img src={dataUrl} alt={name} />
          <button type="button" aria-label={`Remove ${name}`} onClick={() => onRemove(id)}>
            <X aria-hidden />
          </button>
        </li>
      ))}
    </ul>
  );
}

interface MessageFieldProps {
  field: RefObject<HTMLTextAreaElement | null>;
  placeholder: string;
  isSettled: boolean;
  onSend: () => void;
}

/** It stays enabled while an answer arrives, so that it keeps the focus and the next message can be written. */
function MessageField({ field, placeholder, isSettled, onSend }: MessageFieldProps) {
  const input = useChat((state) => state.input);
  const heard = useChat((state) => state.heard);
  const currentId = useChat((state) => state.currentId);
  const browsing = useRef<{ position: HistoryPosition | null; text: string } | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation has other prompts, and is opened to write in
  useEffect(() => {
    browsing.current = null;
    if (!isCatchingTyping()) focusField(field.current);
  }, [currentId, field]);

  const { key } = useLocation();
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit begins with what was typed on the way to it
  useEffect(() => {
    if (!isSettled || !isCatchingTyping(CHAT_PATH)) return;
    const typed = takeTypedAhead(CHAT_PATH);
    chatStore.setState(({ input: draft }) => ({ input: (draft + typed).trimStart() }));
    focusField(field.current);
  }, [key, isSettled, field]);

  const handleInputChange = ({ target }: ChangeEvent<HTMLTextAreaElement>) => {
    browsing.current = null;
    chatStore.setState({ input: target.value });
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    if (event.shiftKey) return;
    if (event.key === 'Enter') {
      event.preventDefault();
      onSend();
    }
    if ((event.key !== 'ArrowUp' && event.key !== 'ArrowDown') || event.ctrlKey || event.metaKey || event.altKey)
      return;
    const prompts = previousPrompts(selectCurrent(chatStore.getState())?.messages ?? []);
    // Dictating or sending has ended the browsing when the text is no longer the one it put there.
    const position = browsing.current?.text === input ? browsing.current.position : null;
    const step = browsePrompts(event.key === 'ArrowUp' ? 'up' : 'down', prompts, position, event.currentTarget);
    if (!step) return;
    event.preventDefault();
    browsing.current = step;
    chatStore.setState({ input: step.text });
    requestAnimationFrame(() => field.current?.setSelectionRange(step.text.length, step.text.length));
  };

  return (
    <div className={styles.field} data-text={input}>
      <textarea
        ref={field}
        rows={1}
        aria-label="Message"
        placeholder={heard === null ? placeholder : heard || 'Listening...'}
        value={input}
        onChange={handleInputChange}
        onKeyDown={onKeyDown}
      />
    </div>
  );
}

export function Composer({ isSettled }: Pick<MessageFieldProps, 'isSettled'>) {
  const environment = useChatEnvironment();
  const activity = useChat((state) => state.activity);
  // Sending then says why it must wait, and the answer is stopped in its own chat.
  const isOtherAnswered = useChat(isOtherChatAnswered);
  const isEmpty = useChat((state) => isDraftEmpty(state) && !state.heard);
  const picker = useRef<HTMLInputElement>(null);
  const attach = useAttachImages();
  const field = useRef<HTMLTextAreaElement>(null);
  const handleSendMessage = () => void sendWithLastWords(environment);
  // The send and stop buttons replace each other when pressed, which would leave the focus nowhere.
  const thenFocusField = (action: () => void) => () => {
    action();
    focusField(field.current);
  };

  const removeAttachment = (id: ChatAttachment['id']) => {
    chatStore.setState(({ attachments }) => ({ attachments: attachments.filter((other) => other.id !== id) }));
    focusField(field.current);
  };

  useEffect(() => {
    setLeaveGuard(field, !isEmpty);
    return () => setLeaveGuard(field, false);
  }, [isEmpty]);

  // Notices would lie on the send button and the model picker, just when an error asks for another try.
  useEffect(() => {
    const { style } = document.documentElement;
    style.setProperty('--notices-lift', '128px');
    return () => void style.removeProperty('--notices-lift');
  }, []);

  return (
    <div className={styles.composer}>
      <Thumbnails onRemove={removeAttachment} />
      <MessageField
        field={field}
        placeholder={placeholderFor(environment.settings)}
        isSettled={isSettled}
        onSend={handleSendMessage}
      />
      <div className={styles.buttons}>
        <input
          ref={picker}
          type="file"
          accept="image/*"
          multiple
          hidden
          onChange={({ target }) => {
            void attach([...(target.files ?? [])]);
            target.value = '';
          }}
        />
        <IconButton
          label="Attach image"
          Icon={ImagePlus}
          disabled={activity !== null}
          onClick={() => picker.current?.click()}
        />
        <VoiceButtons />
        {activity && 'stop' in activity && !isOtherAnswered ? (
          // Its own key, so that a second press on "Send message" finds no focused button to stop the answer with.
          <Button
            key="stop"
            variant="secondary"
            size="icon"
            className={styles.send}
            aria-label="Stop answer"
            title="Stop answer"
            onClick={thenFocusField(activity.stop)}
          >
            <Square aria-hidden />
          </Button>
        ) : (
          <Button
            size="icon"
            className={styles.send}
            aria-label="Send message"
            title="Send message"
            disabled={isEmpty || (activity !== null && !isOtherAnswered)}
            onClick={thenFocusField(handleSendMessage)}
          >
            <ArrowUp aria-hidden />
          </Button>
        )}
      </div>
    </div>
  );
}
