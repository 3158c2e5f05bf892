/*
 * Checks where links and mentions end when text is edited through the plugin's own insert and
 * delete operations. Both tables follow one path: a one-line document is built with the caret in
 * its first leaf, one edit runs, and the text of the leaves that still carry an href is compared.
 */
import { createEditor, Editor, type Text, Transforms } from 'slate';
import { expect, it } from 'vitest';
import { withRichTextPlugin } from './richTextPlugin';

const href = 'https://mindra.example';
const linked = { text: 'our', href };

function editorWith(texts: Text[], offset: number): Editor {
  // Every border declines, so an edit at the text's edge goes on to the editor itself.
  const editor = withRichTextPlugin(createEditor(), {
    breakBlock: () => false,
    mergeBackward: () => false,
    mergeForward: () => false,
  });
  editor.children = [{ type: 'rich-text-line', children: texts }];
  Transforms.select(editor, { path: [0, 0], offset });
  return editor;
}

/**
 * Leaves are joined without a separator, so a space typed outside a link is simply missing from
 * the result.
 */
function linkedTextOf(editor: Editor): string {
  const leaves = [...Editor.nodes<Text>(editor, { at: [], match: (node) => 'text' in node })];
  return leaves.map(([node]) => (node.href ? node.text : '')).join('');
}

// Offset 3 is the end of "our". A next leaf with the same href continues the link, so the space
// stays linked; a different href puts it outside, giving "ourplan".
it.each<[place: string, texts: Text[], offset: number, linkedText: string]>([
  ['behind a link', [linked], 3, 'our'],
  ['inside a link', [linked], 1, 'o ur'],
  ['before a bold word of a link', [linked, { text: 'plan', href, bold: true }], 3, 'our plan'],
  ['between two links', [linked, { text: 'plan', href: `${href}/plan` }], 3, 'ourplan'],
])('a space %s', (_place, texts, offset, linkedText) => {
  const editor = editorWith(texts, offset);
  editor.insertText(' ');
  expect(linkedTextOf(editor)).toBe(linkedText);
});

const mention = { text: '@Plans', href: '/files/editor/p', page_id: 'p' };

it.each<[name: string, texts: Text[], offset: number, edit: (editor: Editor) => void, text: string, link: string]>([
  ['typed behind', [mention, { text: ' of May' }], 6, (editor) => editor.insertText("'s"), "@Plans's of May", '@Plans'],
  ['typed before', [mention], 0, (editor) => editor.insertText('To '), 'To @Plans', '@Plans'],
  ['typed within', [mention], 3, (editor) => editor.insertText('i'), '@Plians', ''],
  ['shortened', [mention, { text: ' ' }], 6, (editor) => editor.deleteBackward('character'), '@Plan ', ''],
  ['spared', [mention, { text: '!' }], 6, (editor) => editor.deleteForward('character'), '@Plans', '@Plans'],
])('a mention that is %s', (_name, texts, offset, edit, text, link) => {
  const editor = editorWith(texts, offset);
  edit(editor);
  expect([Editor.string(editor, []), linkedTextOf(editor)]).toEqual([text, link]);
});
