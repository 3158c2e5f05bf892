import { createEditor, Editor, type Text, Transforms } from 'slate';
import { expect, it } from 'vitest';
import { withRichTextPlugin } from './richTextPlugin';

const href = 'https://mindra.example';
const linked = { text: 'our', href };

it.each<[place: string, texts: Text[], offset: number, linkedText: string]>([
  ['behind a link', [linked], 3, 'our'],
  ['inside a link', [linked], 1, 'o ur'],
  ['before a bold word of a link', [linked, { text: 'plan', href, bold: true }], 3, 'our plan'],
  ['between two links', [linked, { text: 'plan', href: `${href}/plan` }], 3, 'ourplan'],
])('a space %s', (_place, texts, offset, linkedText) => {
  const editor = withRichTextPlugin(createEditor(), {
    breakBlock: () => false,
    mergeBackward: () => false,
    mergeForward: () => false,
  });
  editor.children = [{ type: 'rich-text-line', children: texts }];
  Transforms.select(editor, { path: [0, 0], offset });
  editor.insertText(' ');
  const leaves = [...Editor.nodes<Text>(editor, { at: [], match: (node) => 'text' in node })];
  expect(leaves.map(([node]) => (node.href ? node.text : '')).join('')).toBe(linkedText);
});
