import { expect, it } from 'vitest';
import { readOutline } from '../archive/outline';
import { Attachments } from '../attachments';
import { findDatabases } from '../databases/findDatabases';
import { linksOfPage } from '../pageLinks';
import { readPage } from '../readPage';
import { exportId, htmlPage } from '../testing/sampleExport';

function blocksOf(body: string) {
  const entry = (path: string, text = '') => ({
    path,
    size: 0,
    checksum: 0,
    read: () => Buffer.from(text),
    saveAs: async () => {},
  });
  const plan = findDatabases(readOutline([entry(`P ${exportId(1)}.html`, htmlPage('P', body)), entry('P/song.mp3')]));
  const [item = expect.unreachable()] = plan.items.values();
  const attachments = new Attachments(plan.attachments, 'user', 'https://here');
  return readPage(item, linksOfPage(item, { plan, attachments, idOf: (id) => id }), { isView: false }).blocks;
}

const words = (text: string) => ({ children: [{ text }] });
const preset = (id: string) => ({ kind: 'preset', id });

it.each<[string, string, object[]]>([
  [
    'marks and colors',
    '<p class="block-color-red_background"><strong><em>a</em></strong><mark class="highlight-green">b</mark><br/></p>',
    [
      {
        properties: { appearance: { backgroundColor: preset('red') } },
        children: [
          { text: 'a', bold: true, italic: true },
          { text: 'b', textColor: preset('teal') },
        ],
      },
    ],
  ],
  [
    'an equation of several lines in a sentence',
    '<p id="1">a <span class="katex"><annotation>x =\n\ny</annotation></span></p>',
    [{ children: [{ text: 'a ' }, { text: 'x = y', code: true }] }],
  ],
  ['a paragraph below another', '<p id="1">a<div class="indented"><p id="2">b</p></div></p>', [words('a'), words('b')]],
  [
    'nested lists',
    '<ol><li>a<ul class="to-do-list"><li><div class="checkbox checkbox-on"></div> <span>b</span></li></ul></li></ol>',
    [
      {
        type: 'numbered-list',
        children: [{ text: 'a' }, { type: 'to_do', properties: { checked: true }, ...words('b') }],
      },
    ],
  ],
  [
    'lists that go on in others, letters, and numbers that say something',
    '<div><ol start="1"><li>a</li></ol></div><div><ol start="2"><li>b<ol type="a"><li>c<ol type="i" start="2"><li>d</li></ol></li></ol></li></ol></div><p id="1">e</p><ol><li value="1914">f</li><li>g</li></ol>',
    [
      { type: 'numbered-list', ...words('a') },
      {
        type: 'numbered-list',
        children: [
          { text: 'b' },
          { type: 'numbered-list', children: [{ text: 'c' }, { type: 'numbered-list', ...words('d') }] },
        ],
      },
      words('e'),
      { type: 'paragraph', ...words('1914. f') },
      { type: 'paragraph', ...words('1915. g') },
    ],
  ],
  [
    'a to-do in a toggle',
    '<details><summary>a</summary><ul><li><div class="checkbox checkbox-on"></div> b</li></ul><p id="1">c</p></details>',
    [
      {
        type: 'toggle',
        content: '',
        children: [{ text: 'a' }, { type: 'to_do', properties: { checked: true } }, words('c')],
      },
    ],
  ],
  [
    'a picture in a paragraph',
    '<p id="1">a<a href="x"><img src="https://a.org/b.png"/></a></p>',
    [words('a'), { type: 'image' }],
  ],
  [
    'a caption that is also the name of its picture',
    '<figure class="image"><img src="https://a.org/Kitchen.jpg"/><figcaption>Kitchen</figcaption></figure>',
    [{ type: 'image', ...words('Kitchen') }],
  ],
  [
    'a line break that the exporter added',
    '<p id="1">a<br/>b <br/><em>c</em> <br/><em>d</em></p>',
    [{ children: [{ text: 'a\nb ' }, { text: 'c' }, { text: ' \n' }, { text: 'd' }] }],
  ],
  ['text outside the body', '<p id="1">a</p></div></article><span><div>b</div></span>', [words('a'), words('b')]],
  [
    'a link to a page in a table',
    `<table><tr><td><a href="P%20${exportId(1)}.html">a</a></td></tr></table>`,
    [{ rows: [['a']] }, { children: [{ text: 'a', page_id: exportId(1) }] }],
  ],
  [
    'a toggle',
    '<ul class="toggle"><li><details><summary>a</summary><p id="1">&lt;b</p><ul><li>c<ul><li>d</li></ul></li><li>e</li></ul></details></li></ul>',
    [{ type: 'toggle', summary: 'a', content: '<div>&lt;b</div><ul><li>c<ul><li>d</li></ul></li><li>e</li></ul>' }],
  ],
  [
    'a table, a sound and a toggle in a toggle',
    '<details><summary>a</summary><table><tr><td>b</td></tr></table><figure><div class="source"><a href="P/song.mp3">c</a></div></figure><details><summary>d</summary>e</details></details>',
    [
      {
        summary: 'a',
        children: [{ text: 'a' }, { rows: [['b']] }, { type: 'audio' }, { type: 'toggle', content: '<div>e</div>' }],
      },
    ],
  ],
  [
    'a callout',
    '<figure class="callout"><div><span class="icon">🔥</span></div><div>a<p id="1">b</p></div></figure>',
    [{ type: 'callout', properties: { icon: '🔥' }, ...words('a\nb') }],
  ],
  [
    'an equation',
    '<figure class="equation"><style>x</style><span class="katex"><math><mi>G</mi><annotation>G^2</annotation></math><span>G2</span></span></figure>',
    [{ type: 'code', language: 'latex', ...words('G^2') }],
  ],
  [
    'a sound and an embed',
    '<figure><div class="source"><a href="P/song.mp3">https://old/song.mp3</a></div><figcaption>c</figcaption></figure><figure><div class="source">https://a.org</div></figure>',
    [
      { type: 'audio', fileName: 'song.mp3', ...words('c') },
      { type: 'embed', url: 'https://a.org' },
    ],
  ],
])('reads %s', (_name, body, blocks) => {
  expect(blocksOf(body)).toMatchObject(blocks);
});

it('takes over nothing that could run', () => {
  const link = '<a href="javascript:run()" class="bookmark"><div class="bookmark-title">a</div></a>';
  const body = `<script>run()</script><p onclick="run()">${link}</p><figure>${link}</figure><img src="javascript:run()" onerror="run()"><details><summary>s</summary><iframe src="javascript:run()"></iframe>${link}</details>`;
  expect(JSON.stringify(blocksOf(body))).not.toMatch(/"(?:url|href|content)":"[^"]*run\(\)|onclick|<script/);
});
