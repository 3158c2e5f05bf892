// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { findFieldLinks, updateFieldLinks } from './fieldLinks';

/**
 * The words of this link equal its href, which sets it apart from the link "my room", whose href
 * stays when its words change.
 */
const ROOM = '<a href="https://a.example/room/12">https://a.example/room/12</a>';

it.each([
  ['a corrected address', ROOM, '/12', '/34', '<a href="https://a.example/room/34">https://a.example/room/34</a>'],
  [
    'an address that is gone on with behind its link',
    `${ROOM} now`,
    ' now',
    '/door, now',
    '<a href="https://a.example/room/12/door">https://a.example/room/12/door</a>, now',
  ],
  ['words in the place of an address', `<b>${ROOM}</b>`, 'https://a.example/room/12', 'a room', '<b>a room</b>'],
  [
    'other words of a link',
    '<a href="https://a.example/room/12">my room</a>',
    'my room',
    'my flat',
    '<a href="https://a.example/room/12">my flat</a>',
  ],
  ['a word before an address', `see ${ROOM}`, 'see', 'seen', `seen ${ROOM}`],
])('%s', (_, markup, from, to, expected) => {
  const field = document.createElement('div');
  field.innerHTML = markup;
  // The links have to be read before the edit, since their old words are what the new ones are
  // compared with. The map is keyed by element, so the edit below changes a text node and leaves
  // the link elements in place.
  const before = findFieldLinks(field);
  const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
  // The walk ends only at a text node that holds the whole of "from", so a row must not spread it
  // over two nodes.
  while (!texts.nextNode()?.nodeValue?.includes(from));
  texts.currentNode.nodeValue = texts.currentNode.nodeValue?.replace(from, to) ?? '';
  updateFieldLinks(field, before);
  expect(field.innerHTML).toBe(expected);
});
