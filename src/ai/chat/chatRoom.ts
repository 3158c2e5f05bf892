import type { ChatAttachment } from './attachments';
import type { ChatMessage } from './chatRecords';
import { replaceInlineImages } from './inlineImages';

/** The server refuses a longer text than 16 MB, and with it the whole chat. */
const MESSAGE_MB = 12;
/** A chat is saved as a whole, up to 48 MB. This leaves room for the answer. */
const CHAT_MB = 32;
const MEGABYTE = 2 ** 20;

interface Draft {
  input: string;
  attachments: readonly Pick<ChatAttachment, 'dataUrl'>[];
}

const sum = (lengths: number[]) => lengths.reduce((total, length) => total + length, 0);

/** Why a message could not be saved with its chat; null when it fits. */
export function findRoomProblem(
  { input, attachments }: Draft,
  messages: readonly Pick<ChatMessage, 'text'>[] = [],
): string | null {
  const length = input.length + sum(attachments.map(({ dataUrl }) => dataUrl.length));
  if (length > MESSAGE_MB * MEGABYTE) return `One message holds ${MESSAGE_MB} MB of text and images.`;
  if (length + sum(messages.map(({ text }) => text.length)) <= CHAT_MB * MEGABYTE) return null;
  return `This chat is full, as it holds ${CHAT_MB} MB. Start a new chat to go on.`;
}

/** An answer that no chat could keep, without its images. */
export const fitAnswer = (text: string): string =>
  text.length <= MESSAGE_MB * MEGABYTE
    ? text
    : replaceInlineImages(text, '[image too large to keep]').slice(0, MESSAGE_MB * MEGABYTE);
