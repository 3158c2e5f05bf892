import { asRecord } from '../../data/jsonRecord';

/** The text of a stored title: plain text, or a list of runs. */
export function titleRunsToText(value: unknown): string {
  if (typeof value === 'string') return value;
  if (!Array.isArray(value)) return '';
  return value
    .map((run: unknown) => {
      const { plain_text, text } = asRecord(run);
      if (typeof plain_text === 'string') return plain_text;
      const { content } = asRecord(text);
      return typeof content === 'string' ? content : '';
    })
    .join('');
}

export function toRichTextTitle(text: string) {
  return [{ type: 'text', text: { content: text }, plain_text: text }];
}
