/*
 * Checks that joining texts stops once the shared allowance of characters is spent, within one
 * request and across several rows.
 */
import { expect, test } from 'vitest';
import { joinTypedTexts, roomForTexts } from './typedTexts';

test('a request that joins hundreds of long texts, which would hold up the server, joins the first ones alone', () => {
  const columns = Array.from({ length: 300 }, (_, index) => `column ${index}`);
  const each = <Value>(value: Value) => Object.fromEntries(columns.map((id) => [id, value]));
  const text = 'word '.repeat(900);
  const joined = joinTypedTexts(each(`mine ${text}`), each({ from: text, sent: [] }), each(`${text}theirs`));
  // Each join costs its longest version, about 4,506 characters, so two fit into 10,000 and the
  // third finds only 988 left.
  expect(columns.filter((id) => joined[id] === `mine ${text}theirs`)).toEqual(columns.slice(0, 2));

  const room = roomForTexts();
  const rows = columns.map(() => {
    const row = joinTypedTexts({ a: `mine ${text}` }, { a: { from: text, sent: [] } }, { a: `${text}theirs` }, room);
    return row.a;
  });
  expect(rows.filter((value) => value === `mine ${text}theirs`)).toHaveLength(2);
});
