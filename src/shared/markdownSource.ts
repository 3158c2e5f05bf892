/** Work on a Markdown text before it is parsed. */

const FENCE = /^[ \t>]*(?:(?:[-*+]|\d+\.) +)?(`{3,}(?!.*`)|~{3,}(?!.*~))(.*)$/gm;

/** The text in stretches: prose at the even places, fenced code at the odd ones. */
function splitAtFences(markdown: string): string[] {
  const stretches: string[] = [];
  let [start, openFence] = [0, ''];
  for (const { 0: line, 1: fence = '', 2: rest = '', index } of markdown.matchAll(FENCE)) {
    if (openFence && !(fence.startsWith(openFence) && rest.trim() === '')) continue;
    const end = openFence ? index + line.length : index;
    stretches.push(markdown.slice(start, end));
    [start, openFence] = [end, openFence ? '' : fence];
  }
  return [...stretches, markdown.slice(start)];
}

/** Changes each stretch of the text that lies outside fenced code. */
export const mapProse = (markdown: string, change: (prose: string) => string): string =>
  splitAtFences(markdown)
    .map((stretch, at) => (at % 2 === 0 ? change(stretch) : stretch))
    .join('');

const LITERAL = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)|(?<=\]\()\S+(?=\))|\0/g;

/** Changes the prose while each piece of inline code and each link's address is hidden behind a null character. */
export function mapWords(markdown: string, change: (words: string) => string): string {
  return mapProse(markdown, (prose) => {
    const literals = (prose.match(LITERAL) ?? []).values();
    return change(prose.replace(LITERAL, '\0')).replaceAll('\0', () => literals.next().value ?? '');
  });
}

const BLOCK_EQUATION = /^([ \t]*)\$\$[ \t]*(?:\n((?:(?!\$\$)[\s\S])+?)\n[ \t]*|([^$\n]+))\$\$[ \t]*$/gm;
/** Dollar signs that hug their text and touch no word outside it, unlike those of "$5 and 10$" and of shell variables. */
const INLINE_EQUATION =
  /(?<![\w$\\])\$(?:(\0)|(?![\s$]|\d[^$\n]*(?:\*\*| [a-z]{2,} ))([^$\n\0]*[^\s$\\\0]))\$(?![\w$])/g;

/** There is no block for equations, so their source becomes code, where its stars and backslashes stay. */
export function equationsAsCode(markdown: string): string {
  if (!markdown.includes('$')) return markdown;
  const fenced = mapProse(markdown, (prose) =>
    prose.replace(
      BLOCK_EQUATION,
      (_, indent, lines, line) => `${indent}\`\`\`latex\n${lines ?? indent + line}\n${indent}\`\`\``,
    ),
  );
  return mapWords(fenced, (words) => words.replace(INLINE_EQUATION, (_, code, source) => code ?? `\`${source}\``));
}

/** Between figures, stars multiply. */
export const keepProducts = (markdown: string): string =>
  /\d\*+\d/.test(markdown)
    ? mapWords(markdown, (words) => words.replace(/(?<=\d)\*+(?=\d)/g, (stars) => '\\*'.repeat(stars.length)))
    : markdown;

const CHUNK_LENGTH = 16_000;
/** Before a line that belongs to nothing above it. */
const BLOCK_START = /(?<=\n\n)(?=\S)|(?<=\n)(?=(?:[-*+]|\d+\.) )/;

/** The parser's time grows with the square of a text's length, so a long text is parsed in chunks of whole blocks. */
export function splitIntoChunks(markdown: string): string[] {
  if (markdown.length <= CHUNK_LENGTH * 4) return [markdown];
  const chunks: string[] = [];
  let chunk = '';
  for (const [at, stretch] of splitAtFences(markdown).entries()) {
    const [first = '', ...blocks] = at % 2 === 0 ? stretch.split(BLOCK_START) : [stretch];
    chunk += first;
    for (const block of blocks) {
      if (chunk.length > CHUNK_LENGTH) chunks.push(chunk);
      chunk = chunk.length > CHUNK_LENGTH ? block : chunk + block;
    }
  }
  return [...chunks, chunk];
}
