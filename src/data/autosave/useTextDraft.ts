import { type RefObject, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { mergePlainText, shiftOffset } from '../../shared/mergeText';

interface TextDraftOptions {
  /** What was typed was joined with a change from elsewhere. */
  onMerge?: (text: string) => void;
  /** What is typed replaces the stored text, whatever that becomes. */
  isReplacing?: boolean;
  /** The text as it reads: titles that read the same are no change. */
  read?: (text: string) => string;
}

const trim = (text: string) => text.trim();

/**
 * The text of an open field, null while it is closed. A change from elsewhere comes into the field: one that nobody typed
 * in follows it, and the words of both sides stay in one that was typed in. The caret keeps its place.
 */
export function useTextDraft(
  stored: string,
  field: RefObject<HTMLInputElement | HTMLTextAreaElement | null>,
  { onMerge, isReplacing = false, read = trim }: TextDraftOptions = {},
) {
  const [text, setText] = useState<string | null>(null);
  /** The stored text that the one in the field was made from. */
  const origin = useRef(stored);
  const isComposing = useRef(false);

  const open = (start = stored) => {
    origin.current = stored;
    setText(start);
  };
  const type = (next: string) => {
    if (text === null) open();
    setText(next);
  };

  const receive = useEffectEvent(() => {
    const input = field.current;
    if (text === null || !input || isComposing.current) return;
    const common = origin.current;
    const isTyped = text !== common;
    const isNews = [common, text].every((known) => read(known) !== read(stored));
    // Half of one number or address and half of another make no third one.
    const isWhole = isReplacing || !input.type.startsWith('text');
    if (isNews && isTyped && isWhole) return;
    origin.current = stored;
    if (!isNews) return;
    const merged = isTyped ? mergePlainText(common, text, stored) : stored;
    if (merged !== text) {
      const { selectionStart, selectionEnd } = input;
      // Written here, because the caret would jump to the end when React does it.
      input.value = merged;
      // Where the next key would have begun the text anew, it still does.
      if (isWhole && selectionStart === 0 && selectionEnd === text.length) input.select();
      else if (selectionStart !== null && selectionEnd !== null) {
        input.setSelectionRange(shiftOffset(selectionStart, text, merged), shiftOffset(selectionEnd, text, merged));
      }
      setText(merged);
    }
    if (isTyped) onMerge?.(merged);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: called for each stored text
  useLayoutEffect(() => receive(), [stored]);

  const isOpen = text !== null;
  useLayoutEffect(() => {
    const input = field.current;
    if (!isOpen || !input) return;
    const watch = ({ type: name }: Event) => {
      isComposing.current = name === 'compositionstart';
      receive();
    };
    input.addEventListener('compositionstart', watch);
    input.addEventListener('compositionend', watch);
    return () => {
      isComposing.current = false;
      input.removeEventListener('compositionstart', watch);
      input.removeEventListener('compositionend', watch);
    };
  }, [isOpen, field]);

  return { text, open, type, close: () => setText(null) };
}
