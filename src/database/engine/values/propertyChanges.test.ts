/*
 * Checks that edits made to one property in two windows can be joined. A change is found between
 * the old and new definition of one window, passed through JSON, and applied to the definition
 * that the other window left. Options are matched by id, so a rename, a color and a move can each
 * be joined with what happened elsewhere.
 */
import { describe, expect, it } from 'vitest';
import {
  applyPropertyChange,
  findPropertyChange,
  type PropertyDefinition,
  readPropertyChange,
} from './propertyChanges';

/** "High:red Low" as a select property; an option's id is its first name in lower case, or the part behind "=". */
function select(options: string, more: object = {}, name = 'Size', type = 'select'): PropertyDefinition {
  const list = options.split(' ').flatMap((text) => {
    // "Top:red=high" gives the name Top, the color red and the id high. Without "=", "High:red"
    // falls back to "high:red" as its id, which is cut at the colon below.
    const [label = '', id = label.toLowerCase()] = text.split('=');
    const [title = '', color = 'blue'] = label.split(':');
    // Splitting an empty text still yields one empty part; dropping it gives an empty option list.
    return title ? { id: id.split(':')[0], name: title, color } : [];
  });
  return { name, type, config: { ...more, options: list } };
}

/** What is stored after one window has changed `before` to `mine` while it was changed elsewhere to `theirs`. */
function joined(before: PropertyDefinition, mine: PropertyDefinition, theirs: PropertyDefinition) {
  // The round trip through JSON drops undefined fields, so a change has to express a removal in
  // some other way.
  return applyPropertyChange(theirs, readPropertyChange(JSON.parse(JSON.stringify(findPropertyChange(before, mine)))));
}

describe('a changed property', () => {
  const before = select('High Medium Low');
  // Each case gives mine, theirs and the result. A removal wins over a rename, an equal new name
  // keeps their id, and a new option stays behind its neighbor: Theirs follows Low to the front.
  it.each([
    [
      'an option made in each window',
      select('High Medium Low Mine'),
      select('High Medium Low Theirs'),
      'High Medium Low Theirs Mine',
    ],
    [
      'the same name in both',
      select('High Medium Low Tall=mine'),
      select('High Medium Low Tall=theirs'),
      'High Medium Low Tall=theirs',
    ],
    [
      'a rename and a new color',
      select('Top=high Medium Low'),
      select('High:red Medium Low'),
      'Top:red=high Medium Low',
    ],
    ['a rename and a removal', select('Top=high Medium Low'), select('Medium Low'), 'Medium Low'],
    ['a removal and a new one', select('High Low'), select('High Medium Low Theirs'), 'High Low Theirs'],
    ['a move and a new one', select('Low High Medium'), select('High Medium Low Theirs'), 'Low Theirs High Medium'],
    [
      'names that change places',
      select('Highest=high High=medium Low'),
      select('High Medium Low'),
      'Highest=high High=medium Low',
    ],
  ])('keeps what was done elsewhere: %s', (_case, mine, theirs, wanted) => {
    expect(joined(before, mine, theirs)).toEqual(select(wanted));
  });

  it('keeps another name and other settings from elsewhere', () => {
    const mine = select('High Medium Low', { a: 1 });
    const theirs = select('High Medium Low', { b: 2 }, 'Height');
    expect(joined(before, mine, theirs)).toEqual(select('High Medium Low', { a: 1, b: 2 }, 'Height'));
    // Mine removed `c` while theirs still has it, so the removal must carry over.
    expect(joined(select('', { a: 1, c: 3 }), select('', { a: 1 }), select('', { a: 1, c: 3 }))).toEqual(
      select('', { a: 1 }),
    );
  });

  it('keeps the options made elsewhere while its type changes, and on the way back', () => {
    const theirs = select('High Medium Low Theirs');
    // Mine never saw the option Theirs, yet it must be among the kept options.
    const text = joined(before, { name: 'Size', type: 'text', config: {} }, theirs);
    expect(text).toEqual({ name: 'Size', type: 'text', config: { kept_options: theirs.config.options } });
    const back = { name: 'Size', type: 'status', config: { options: theirs.config.options } };
    expect(joined(text, back, text)).toEqual(select('High Medium Low Theirs', {}, 'Size', 'status'));
  });

  it('sends nothing of what stayed', () => {
    expect(findPropertyChange(before, before)).toEqual({});
    // Only the color is sent, under the option's id, so a name changed elsewhere is not
    // overwritten.
    expect(findPropertyChange(before, select('High:red Medium Low'))).toEqual({ options: { high: { color: 'red' } } });
  });
});
