/*
 * Builds one HTML document, styles included, from a page's head and its flat sequence of parts.
 * toHtml walks the parts once: items and indented parts are gathered and handed to listToHtml,
 * which rebuilds the nesting from their depths, while other parts go straight to partToHtml. Text
 * and addresses pass through escapeHtml, but colors, widths, levels and cover numbers are written
 * as they are, so callers must pass valid ones. No state outlives a call.
 */
import { escapeHtml } from '../../../src/shared/escape';
import { UNTITLED } from '../../../src/shared/titles';
import type { Look, PageHead, Part, RowLinks, Run } from './document';

const STYLE = `
body{max-width:46rem;margin:2.5rem auto;padding:0 1.25rem;color:#1f2328;font:16px/1.6 Inter,system-ui,sans-serif}
h1{font-size:2rem;line-height:1.25}h2{font-size:1.5rem}h3{font-size:1.25rem}h4{font-size:1.05rem}
h1,h2,h3,h4{margin:1.6em 0 .5em}p{margin:.6em 0;white-space:pre-wrap}
ul,ol{margin:.4em 0;padding-inline-start:1.6em}li.done,li.open{list-style:none;margin-inline-start:-1.4em}
blockquote{margin:1em 0;padding:.2em 1em;border-inline-start:3px solid #d0d7de;white-space:pre-wrap}
pre{padding:.9em 1em;background:#f6f8fa;border-radius:6px;overflow:auto;color:#1f2328;font-size:.875em}
code{font-family:ui-monospace,monospace;font-size:.9em}img{max-width:100%;height:auto}
.cover{position:relative;height:200px;overflow:hidden;border-radius:6px;print-color-adjust:exact}
.cover img{position:absolute;max-width:none}
.icon{display:block;height:64px;margin-top:1rem;font-size:56px;line-height:64px}.icon+h1{margin-top:.4em}
figure{margin:1em 0}figcaption{color:#59636e;font-size:.875em}
table{width:100%;border-collapse:collapse;font-size:.9em}
th,td{padding:.45em .65em;border:1px solid #d0d7de;text-align:start;unicode-bidi:plaintext;vertical-align:top;white-space:pre-wrap}
th{background:#f6f8fa;color:#1f2328}hr{border:0;border-top:1px solid #d0d7de;margin:1.6em 0}
.filled{print-color-adjust:exact}.filled :is(a,figcaption){color:inherit}
.filled{border-radius:4px}:not(body,blockquote).filled{margin-inline:-.5em;padding:.2em .5em}li>.filled{display:block}
details{margin:.6em 0;padding-inline-start:1.2em}summary,summary.filled{margin-inline-start:-1.2em}`;

/**
 * The order decides the nesting, first entry innermost: a run that is both code and bold becomes a
 * code element inside a strong one.
 */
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
      // A link carries the color itself, because browsers give links a color of their own that
      // would win over one inherited from a span around it.
      const style = run.color ? ` style="color:${run.color}"` : '';
      if (run.href) return `<a href="${escapeHtml(run.href)}"${style}>${text}</a>`;
      return style ? `<span${style}>${text}</span>` : text;
    })
    .join('');
}

function lookToHtml(look: Look | undefined): string {
  if (!look) return '';
  const { color, background } = look;
  return background ? ` class="filled" style="color:${color};background:${background}"` : ` style="color:${color}"`;
}

/**
 * The first row is the header and is never linked. The addresses count from the first body row, so
 * addresses[0] belongs to the second entry of the rows passed in.
 */
function tableToHtml([header = [], ...rows]: string[][], links?: RowLinks): string {
  const line = (cells: string[], tag: string, address?: string) => {
    const contents = cells.map((text, column) =>
      address && column === links?.column ? runsToHtml([{ text: text || UNTITLED, href: address }]) : escapeHtml(text),
    );
    return `<tr>${contents.map((content) => `<${tag}>${content}</${tag}>`).join('')}</tr>`;
  };
  const body = rows.map((row, index) => line(row, 'td', links?.addresses[index]));
  return `<table><thead>${line(header, 'th')}</thead><tbody>${body.join('')}</tbody></table>`;
}

function partToHtml(part: Exclude<Part, { kind: 'item' }>): string {
  switch (part.kind) {
    case 'heading':
      return `<h${part.level + 1} dir="auto"${lookToHtml(part.look)}>${runsToHtml(part.runs)}</h${part.level + 1}>`;
    case 'text':
      return `<p dir="auto"${lookToHtml(part.look)}>${runsToHtml(part.runs)}</p>`;
    case 'quote':
      return `<blockquote dir="auto"${lookToHtml(part.look)}>${runsToHtml(part.runs)}</blockquote>`;
    case 'code':
      return `<pre><code>${escapeHtml(part.text)}</code></pre>`;
    case 'divider':
      return '<hr>';
    case 'image': {
      const caption = escapeHtml(part.caption);
      // A width of 0 counts as missing and leaves the picture at its natural size.
      const width = part.width ? ` width="${part.width}"` : '';
      const picture = `<img src="${escapeHtml(part.address)}" alt="${caption}"${width}>`;
      return `<figure>${picture}${caption ? `<figcaption dir="auto">${caption}</figcaption>` : ''}</figure>`;
    }
    case 'table':
      return tableToHtml(part.rows, part.links);
  }
}

/** Items one after the other as lists inside lists, with what belongs to them. */
function listToHtml(parts: Part[]): string {
  // Tags of the open elements, outermost first, so open[n] is the one at depth n. An entry for a
  // list also stands for its last li, which stays open so that deeper parts can still go inside
  // it.
  const open: string[] = [];
  let html = '';
  const close = (depth: number) => {
    for (const tag of open.splice(depth).reverse()) html += tag === 'details' ? '</details>' : `</li></${tag}>`;
  };
  for (const item of parts) {
    // A part can lie at most one level below what is open: depth 3 after a single open list
    // becomes 1.
    const depth = Math.min(item.depth ?? 0, open.length);
    if (item.kind !== 'item') {
      close(depth);
      // With one list open, a paragraph of depth 1 closes nothing at depth 0 and lands inside the
      // last item.
      html += partToHtml(item);
      continue;
    }
    if (item.marker === 'toggle') {
      close(depth);
      open.push('details');
      const direction = depth === 0 ? ' dir="auto"' : '';
      html += `<details open${direction}><summary${lookToHtml(item.look)}>${runsToHtml(item.runs)}</summary>`;
      continue;
    }
    const tag = item.marker === 'number' ? 'ol' : 'ul';
    close(depth + 1);
    // The list at this depth survives only if its tag fits. When a number at depth 0 follows a
    // nested bullet, close(1) ends the inner list, then ul differs from ol and the outer one ends
    // too. An open toggle never fits and is closed the same way.
    if (open.length === depth + 1 && open[depth] !== tag) close(depth);
    if (open.length === depth + 1) html += '</li>';
    else {
      open.push(tag);
      // Needed only on the opening tag, since the browser counts on from there.
      const start = item.marker === 'number' && item.number > 1 ? ` start="${item.number}"` : '';
      html += `<${tag}${start}${depth === 0 ? ' dir="auto"' : ''}>`;
    }
    const box = item.marker === 'done' ? '☑ ' : item.marker === 'open' ? '☐ ' : '';
    const text = `${box}${runsToHtml(item.runs)}`;
    html += `<li${box ? ` class="${item.marker}"` : ''}>`;
    html += item.look ? `<span${lookToHtml(item.look)}>${text}</span>` : text;
  }
  close(0);
  return html;
}

function coverToHtml(cover: PageHead['cover']): string {
  if (!cover) return '';
  if (cover.kind === 'color') return `<div class="cover" style="background:${cover.color}"></div>\n`;
  const { address, x, y, zoom } = cover;
  // At zoom 100 the picture fills the frame and x and y choose what stays visible. Otherwise the
  // point at x and y percent of the picture is laid on the same point of the frame: 50 and 50
  // center it.
  const style =
    zoom === 100
      ? `width:100%;height:100%;object-fit:cover;object-position:${x}% ${y}%`
      : `width:${zoom}%;left:${x}%;top:${y}%;translate:-${x}% -${y}%`;
  return `<div class="cover"><img src="${escapeHtml(address)}" alt="Cover" style="${style}"></div>\n`;
}

function iconToHtml(icon: PageHead['icon']): string {
  if (!icon) return '';
  if (icon.kind === 'emoji') return `<div class="icon">${escapeHtml(icon.text)}</div>\n`;
  return `<img class="icon" src="${escapeHtml(icon.address)}" alt="Page icon">\n`;
}

export function toHtml({ title, look, icon, cover }: PageHead, parts: Part[]): string {
  const body: string[] = [];
  let list: Part[] = [];
  const endList = () => {
    if (list.length > 0) body.push(listToHtml(list));
    list = [];
  };
  for (const part of parts) {
    // A part with a depth may belong inside the item before it, so it must not end the list. Depth
    // 0 counts like none.
    if (part.kind === 'item' || part.depth) {
      list.push(part);
    } else {
      endList();
      body.push(partToHtml(part));
    }
  }
  endList();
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
<body${lookToHtml(look)}>
${coverToHtml(cover)}${iconToHtml(icon)}<h1 dir="auto">${name}</h1>
${body.join('\n')}
</body>
</html>
`;
}
