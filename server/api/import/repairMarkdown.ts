/** What exporters write that Markdown would read otherwise than it was meant. */

const FILE_LINK = /\]\(((?:(?!\]\()\S)*\.\w{1,5})\)/g;
const TABLE_RULE = /^\s*\|(?: *:?-+:? *\|)+$/;
const MAX_LINES_IN_ROW = 100;

/** Parentheses are not encoded, and a name that was cut can hold one without its partner. */
function encodeParentheses(markdown: string, isInArchive: (href: string) => boolean): string {
  return markdown.replace(FILE_LINK, (link, href: string) =>
    /[()]/.test(href) && isInArchive(href) ? `](${href.replaceAll('(', '%28').replaceAll(')', '%29')})` : link,
  );
}

/** A line break in a cell is written as it is, which would end the row. */
function joinTableRows(markdown: string): string {
  const lines = markdown.split('\n');
  const joined: string[] = [];
  let [isCode, isTable] = [false, false];
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at] ?? '';
    if (/^\s*(?:```|~~~)/.test(line)) isCode = !isCode;
    isTable = !isCode && (TABLE_RULE.test(line) || (isTable && /^\s*\|/.test(line)));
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

export const repairMarkdown = (markdown: string, isInArchive: (href: string) => boolean): string =>
  joinTableRows(encodeParentheses(markdown, isInArchive));
