/** What exporters write that Markdown would read otherwise than it was meant. */
import { equationsAsCode, mapProse, mapWords } from '../../../src/shared/markdownSource';

const FILE_LINK = /\]\(((?:(?!\]\()\S)*\.\w{1,5}|[^()\n]*\.\w{1,5})\)/g;
const TABLE_RULE = /^\s*\|(?: *:?-+:? *\|)+$/;
const MAX_LINES_IN_ROW = 100;

/** Parentheses are not encoded, and a name that was cut can hold one without its partner. A space ends a link too. */
function encodeAddresses(markdown: string, isInArchive: (href: string) => boolean): string {
  return markdown.replace(FILE_LINK, (link, href: string) =>
    /[() ]/.test(href) && isInArchive(href)
      ? `](${href.replace(/[() ]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)})`
      : link,
  );
}

/** A line break in a cell is written as it is, which would end the row. */
function joinTableRows(prose: string): string {
  const lines = prose.split('\n');
  const joined: string[] = [];
  let isTable = false;
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? '';
    isTable = TABLE_RULE.test(line) || (isTable && /^\s*\|/.test(line));
    let more = 0;
    if (isTable && !line.trimEnd().endsWith('|')) {
      const following = lines.slice(at + 1, at + MAX_LINES_IN_ROW);
      const end = following.findIndex((next) => /^\s*\||\|$/.test(next));
      if (end !== -1 && !/^\s*\|/.test(following[end] ?? '')) more = end + 1;
    }
    joined.push([line, ...lines.slice(at + 1, at + 1 + more).map((next) => next.trim())].join('<br>'));
    at += more;
  }
  return joined.join('\n');
}

/** Where the bracket stands that opens a link ending with these words; -1 when none is left open. */
function openingBracket(words: string): number {
  let depth = 0;
  for (let at = words.length - 1; at >= 0; at -= 1) {
    if (words[at] === ']' && words[at - 1] !== '\\') depth += 1;
    if (words[at] === '[' && words[at - 1] !== '\\' && depth-- === 0) return at;
  }
  return -1;
}

/** A link's text is written as it is, also with a bracket that has no partner. */
function escapeBrackets(line: string): string {
  if (!line.includes('](\0') || line.includes('[![')) return line;
  const pieces = line.split('](\0');
  const repaired = pieces.map((words, at) => {
    if (at === pieces.length - 1) return words;
    const opening = openingBracket(words);
    const isWholeLine = pieces.length === 2 && pieces[1]?.trim() === ')' && /^\s*!?\[/.test(words);
    if (opening !== -1 && !(isWholeLine && openingBracket(words.slice(0, opening)) !== -1)) return words;
    const start = (isWholeLine ? words.indexOf('[') : words.lastIndexOf('[')) + 1;
    return start === 0 ? words : words.slice(0, start) + words.slice(start).replace(/(?<!\\)[[\]]/g, '\\$&');
  });
  return repaired.join('](\0');
}

function repairLine(line: string): string {
  return (
    escapeBrackets(line)
      // Bold nothing would be a divider.
      .replace(/^(\s*(?:(?:-|\d+\.) +)?)(?:\*{4})+\s*$/, '$1')
      // An empty item would underline the item above it, or continue its text.
      .replace(/^\s+(?:-|\d+\.)(?= +$)/, '$& &#32;')
      // A mark that ends after a space would not end.
      .replace(/(?<=^|\s)(\*\*|~~)(?=[^\s*~])(.*?\S)( *)\1(?![*~])/g, '$1$2$1$3')
      // Exporters mark with stars, so these underscores belong to a name.
      .replace(/(?<![\w\\])__([^\W_]\w*?)__(?!\w)/g, '\\_\\_$1\\_\\_')
  );
}

export function repairMarkdown(markdown: string, isInArchive: (href: string) => boolean): string {
  const linked = mapProse(equationsAsCode(markdown), (prose) => joinTableRows(encodeAddresses(prose, isInArchive)));
  return mapWords(linked, (words) => words.split('\n').map(repairLine).join('\n'));
}
