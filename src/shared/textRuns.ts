import { asRecord, isPlainRecord } from './json';

/** The text of one run, in any of its stored forms: "a", {text: "a"}, {text: {content: "a"}} or {plain_text: "a"}. */
export function runText(run: unknown): string {
  if (typeof run === 'string') return run;
  if (!isPlainRecord(run)) return '';
  const inner = asRecord(run.text);
  const candidates = [run.plain_text, run.text, inner.content, inner.text];
  const text = candidates.find((candidate) => typeof candidate === 'string' && candidate !== '');
  if (typeof text === 'string') return text;
  // A row's title cell keeps its runs one level deeper: {type: 'title', title: [...]}.
  return run.title === undefined ? '' : runsToText(run.title);
}

/** The text of a list of runs, or of a single one. */
export function runsToText(value: unknown): string {
  return Array.isArray(value) ? value.map(runText).join('') : runText(value);
}
