import { UNTITLED } from '../../../src/shared/titles';
import type { PageHead, Part, RowLinks, Run } from './document';

/** Characters that would begin a mark inside a line. */
const escapeText = (text: string) => text.replace(/[\\`*_[\]<>~|]/g, '\\$&');

/** Markdown needs its markers next to the text, so leading and trailing spaces go outside them. */
function wrap(text: string, mark: string): string {
  const inner = text.trim();
  if (inner === '') return text;
  const start = text.length - text.trimStart().length;
  return `${text.slice(0, start)}${mark}${inner}${mark}${text.slice(start + inner.length)}`;
}

export function runsToMarkdown(runs: Run[]): string {
  return runs
    .map(({ text, bold, italic, strikethrough, code, href }) => {
      let result = code ? wrap(text, text.includes('`') ? '``' : '`') : escapeText(text);
      if (strikethrough) result = wrap(result, '~~');
      if (italic) result = wrap(result, '*');
      if (bold) result = wrap(result, '**');
      return href ? `[${result}](${encodeAddress(href)})` : result;
    })
    .join('')
    .replace(/\r?\n/g, '  \n');
}

const encodeAddress = (address: string) =>
  address.replace(/[\s()<>]/g, encodeURIComponent).replace(/[()]/g, (mark) => `%${mark.charCodeAt(0).toString(16)}`);

const cell = (text: string) => escapeText(text).replace(/\r?\n/g, '<br>');

export function tableToMarkdown([header = [], ...rows]: string[][], links?: RowLinks): string {
  const line = (cells: string[]) => `| ${cells.join(' | ')} |`;
  const body = rows.map((row, index) => {
    const address = links?.addresses[index];
    return row.map((text, column) =>
      address && column === links?.column ? `[${cell(text || UNTITLED)}](${encodeAddress(address)})` : cell(text),
    );
  });
  return [header.map(cell), header.map(() => '---'), ...body].map(line).join('\n');
}

function partToMarkdown(part: Part): string {
  switch (part.kind) {
    case 'heading':
      // Not below the title's level: an import of the file gives the same headings again.
      return `${'#'.repeat(part.level)} ${runsToMarkdown(part.runs)}`;
    case 'text':
      // A line that begins like a heading or an item must not become one.
      return runsToMarkdown(part.runs).replace(
        /^([ \t]*)([#+-]|\d+[.)])(?=\s)/gm,
        (_, blanks, mark: string) => `${blanks}${mark.slice(0, -1)}\\${mark.slice(-1)}`,
      );
    case 'item': {
      const mark = { bullet: '-', toggle: '-', number: `${part.number}.`, done: '- [x]', open: '- [ ]' }[part.marker];
      return `${mark} ${runsToMarkdown(part.runs)}`;
    }
    case 'quote':
      return `> ${runsToMarkdown(part.runs).replaceAll('\n', '\n> ')}`;
    case 'code': {
      const fence = part.text.includes('```') ? '````' : '```';
      return `${fence}${part.language}\n${part.text}\n${fence}`;
    }
    case 'divider':
      return '---';
    case 'image':
      return `![${escapeText(part.caption)}](${encodeAddress(part.address)})`;
    case 'table':
      return tableToMarkdown(part.rows, part.links);
  }
}

function indent(text: string, depth: number): string {
  const blanks = '    '.repeat(depth);
  return depth > 0 ? text.replace(/^(?=.)/gm, blanks) : text;
}

/** The parts alone, without a title. */
export function partsToMarkdown(parts: readonly Part[]): string {
  let text = '';
  let previous: Part | undefined;
  for (const part of parts) {
    const joins = part.kind === 'item' && previous?.kind === 'item';
    text += `${joins ? '' : '\n'}${indent(partToMarkdown(part), part.depth ?? 0)}\n`;
    previous = part;
  }
  return text;
}

/** The title is the first line, where other programs look for it. Markdown has no way to show a cover of one color. */
export function toMarkdown({ title, icon, cover }: PageHead, content: Part[]): string {
  const heading = `# ${escapeText(icon?.kind === 'emoji' ? `${icon.text} ${title}` : title)}\n`;
  return (
    heading +
    partsToMarkdown([
      ...(cover?.kind === 'image' ? [{ ...cover, caption: 'Cover' }] : []),
      ...(icon?.kind === 'image' ? [{ ...icon, caption: 'Page icon' }] : []),
      ...content,
    ])
  );
}
