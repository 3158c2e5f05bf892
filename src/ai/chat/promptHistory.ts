import type { ChatMessage } from './chatRecords';
import { replaceInlineImages } from './inlineImages';

/** Where the user is among their earlier prompts, and what they had typed before they went there. */
export interface HistoryPosition {
  index: number;
  unsent: string;
}

export const previousPrompts = (messages: readonly ChatMessage[]): string[] =>
  messages.flatMap(({ sender, text }) => (sender === 'user' && replaceInlineImages(text)) || []);

/** The composer after an arrow key; null when the key keeps its usual meaning. */
export function browsePrompts(
  direction: 'up' | 'down',
  prompts: readonly string[],
  position: HistoryPosition | null,
  { value, selectionStart, selectionEnd }: Pick<HTMLTextAreaElement, 'value' | 'selectionStart' | 'selectionEnd'>,
): { text: string; position: HistoryPosition | null } | null {
  const ahead = direction === 'up' ? value.slice(0, selectionStart) : value.slice(selectionEnd);
  if (prompts.length === 0 || selectionStart !== selectionEnd || ahead.includes('\n')) return null;
  if (direction === 'down' && !position) return null;
  const { index: from, unsent } = position ?? { index: prompts.length, unsent: value };
  const index = Math.max(0, from + (direction === 'up' ? -1 : 1));
  const text = prompts[index];
  return text === undefined ? { text: unsent, position: null } : { text, position: { index, unsent } };
}
