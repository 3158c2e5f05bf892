/*
 * Runs `followCaret` on small pages, given as one version before and one after a change from
 * outside, with the caret written as block id and offset. The expected value is the caret's new
 * place in the same notation, or null where it can stay.
 */
import { expect, it } from 'vitest';
import { readParagraphs as read } from '../../editor/testing/paragraphs';
import { followCaret } from './lineBreaks';

// In the first row, `b 2` is place 7 of the joined text, as each line begins with one naming
// character; removing that of b leaves 6, hence `a 5`.
it.each([
  ['joined to the one before', 'a:one b:two', 'b 2', 'a:onetwo', 'a 5'],
  ['joined and added to', 'a:one b:two', 'b 3', 'a:one-two', 'a 7'],
  ['joined to what was left of the one before', 'a:one b:two', 'b 2', 'a:otwo', 'a 3'],
  ['joined and written on', 'a:one b:two', 'b 2', 'a:onetwo-more', 'a 5'],
  ['joined and split again', 'a:one b:two', 'b 2', 'a:on x:etwo', 'x 3'],
  ['joined to an empty one', 'a:one b: c:two', 'c 2', 'a:one b:two', 'b 2'],
  ['joined, the first one, to a new one', 'a:one b:two', 'a 2', 'x:one b:two', 'x 2'],
  ['removed', 'a:one b:two c:three', 'b 1', 'a:one c:three', 'a 3'],
  ['split before the caret', 'a:onetwo b:three', 'a 6', 'a:one x:two b:three', 'x 3'],
  ['split by a written one', 'a:onetwo', 'a 5', 'a:one y:new x:two', 'x 2'],
  ['split before the caret and written on', 'a:onetwo b:three', 'a 5', 'a:one-more x:two b:three', 'x 2'],
  ['split behind the caret', 'a:onetwo', 'a 2', 'a:one x:two', null],
  ['left as it was', 'a:one b:two', 'a 1', 'a:one b:2', null],
  ['removed with all before it', 'a:one b:two', 'a 1', 'b:two', null],
])('the caret goes along with a line that was %s', (_how, before, caret, after, moved) => {
  const [blockId = '', offset] = caret.split(' ');
  const selection = { blockId, start: Number(offset), end: Number(offset) };
  const place = followCaret(read(before), read(after), selection);
  // A null place passes through `&&` unformatted, so it matches the rows that expect null.
  expect(place && `${place.blockId} ${place.start}`).toBe(moved);
});
