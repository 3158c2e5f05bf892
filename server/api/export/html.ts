import { escapeHtml } from '../../../src/shared/escape';
import type { Part, Run } from './document';

const STYLE = `
body{max-width:46rem;margin:2.5rem auto;padding:0 1.25rem;color:#1f2328;font:16px/1.6 Inter,system-ui,sans-serif}
h1{font-size:2rem;line-height:1.25}h2{font-size:1.5rem}h3{font-size:1.25rem}h4{font-size:1.05rem}
h1,h2,h3,h4{margin:1.6em 0 .5em}p{margin:.6em 0;white-space:pre-wrap}
ul,ol{margin:.4em 0;padding-left:1.6em}li.done,li.open{list-style:none;margin-left:-1.4em}
blockquote{margin:1em 0;padding:.2em 1em;border-left:3px solid #d0d7de;white-space:pre-wrap}
pre{padding:.9em 1em;background:#f6f8fa;border-radius:6px;overflow:auto;font-size:.875em}
code{font-family:ui-monospace,monospace;font-size:.9em}img{max-width:100%;height:auto}
figure{margin:1em 0}figcaption{color:#59636e;font-size:.875em}
table{width:100%;border-collapse:collapse;font-size:.9em}
th,td{padding:.45em .65em;border:1px solid #d0d7de;text-align:left;vertical-align:top;white-space:pre-wrap}
th{background:#f6f8fa}hr{border:0;border-top:1px solid #d0d7de;margin:1.6em 0}`;

const MARKS: ReadonlyArray<[keyof Run, string]> = [
  ['code', 'code'],
  ['strikethrough', 's'],
  ['underline', 'u'],
  ['italic', 'em'],
  ['bold', 'strong'],
];

function runsToHtml(runs: Run[]): string {
  return runs
    .map((run) => {
      const text = MARKS.reduce(
        (inner, [mark, tag]) => (run[mark] ? `<${tag}>${inner}</${tag}>` : inner),
        escapeHtml(run.text),
      );
      return run.href ? `<a href="${escapeHtml(run.href)}">${text}</a>` : text;
    })
    .join('');
}

function tableToHtml([header = [], ...rows]: string[][]): string {
  const line = (cells: string[], tag: string) =>
    `<tr>${cells.map((text) => `<${tag}>${escapeHtml(text)}</${tag}>`).join('')}</tr>`;
  return `<table><thead>${line(header, 'th')}</thead><tbody>${rows.map((row) => line(row, 'td')).join('')}</tbody></table>`;
}

function partToHtml(part: Exclude<Part, { kind: 'item' }>): string {
  switch (part.kind) {
    case 'heading':
      return `<h${part.level + 1}>${runsToHtml(part.runs)}</h${part.level + 1}>`;
    case 'text':
      return `<p>${runsToHtml(part.runs)}</p>`;
    case 'quote':
      return `<blockquote>${runsToHtml(part.runs)}</blockquote>`;
    case 'code':
      return `<pre><code>${escapeHtml(part.text)}</code></pre>`;
    case 'divider':
      return '<hr>';
    case 'image': {
      const caption = escapeHtml(part.caption);
      const width = part.width ? ` width="${part.width}"` : '';
      const picture = `<img src="${escapeHtml(part.address)}" alt="${caption}"${width}>`;
      return `<figure>${picture}${caption ? `<figcaption>${caption}</figcaption>` : ''}</figure>`;
    }
    case 'table':
      return tableToHtml(part.rows);
  }
}

/** Items one after the other as lists inside lists. */
function itemsToHtml(items: Array<Extract<Part, { kind: 'item' }>>): string {
  const open: string[] = [];
  let html = '';
  const close = (depth: number) => {
    while (open.length > depth) html += `</li></${open.pop()}>`;
  };
  for (const item of items) {
    const tag = item.marker === 'number' ? 'ol' : 'ul';
    const depth = Math.min(item.depth, open.length);
    close(depth + 1);
    if (open.length === depth + 1 && open[depth] !== tag) close(depth);
    if (open.length === depth + 1) html += '</li>';
    else {
      open.push(tag);
      html += item.marker === 'number' && item.number > 1 ? `<ol start="${item.number}">` : `<${tag}>`;
    }
    const box = item.marker === 'done' ? '☑ ' : item.marker === 'open' ? '☐ ' : '';
    html += `<li${box ? ` class="${item.marker}"` : ''}>${box}${runsToHtml(item.runs)}`;
  }
  close(0);
  return html;
}

export function toHtml(title: string, parts: Part[]): string {
  const body: string[] = [];
  for (let index = 0; index < parts.length; ) {
    const part = parts[index];
    if (part && part.kind !== 'item') {
      body.push(partToHtml(part));
      index += 1;
      continue;
    }
    const items: Array<Extract<Part, { kind: 'item' }>> = [];
    for (let next = parts[index]; next?.kind === 'item'; next = parts[++index]) items.push(next);
    body.push(itemsToHtml(items));
  }
  const name = escapeHtml(title);
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${name}</title>
<style>${STYLE}
</style>
</head>
<body>
<h1>${name}</h1>
${body.join('\n')}
</body>
</html>
`;
}
