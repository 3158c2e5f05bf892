/*
 * Checks how texts with page and property tokens are filled, how those tokens follow a renamed
 * column, and what automations and buttons pass to their callbacks. Rows and schemas are built in
 * memory and the callbacks are mocks or arrays, so each expectation is about the value handed over
 * and not about anything stored. The shared schema and task row serve several groups and are never
 * changed. Where a button may write or report after its handler has returned, the test polls with
 * vi.waitFor before it judges the outcome.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AutomationAction, PropertyType } from '../../../shared/databaseTypes';
import { ON_DEVICE, zoneNamed } from '../dates/calendar';
import { property, row } from '../testing';
import { extractTextFromRichText } from '../values/text';
import {
  createAutomationAction,
  createAutomationTrigger,
  doSettingsName,
  fillAutomationTokens,
  followTokenNames,
  runAutomationActions,
} from './automations';
import { buildButtonClickValue, handleButtonClick, normalizeButtonConfig } from './buttons';

/**
 * The order matters: new triggers and actions take the first property that is not a title, which
 * here is team. The row's salary is left out on purpose of this list, so its token has to be
 * resolved through a stub made from the id.
 */
const schema = [
  property('name', 'title'),
  property('team', 'people'),
  property('due', 'date'),
  property('done', 'checkbox'),
];
/**
 * The title looks like a token and holds $&, which String.replace would expand in a replacement
 * string. Filling passes a function to replace and goes over the text once, so both must come out
 * unchanged.
 */
const task = row('r1', {
  name: '{{property.salary}} $& plan',
  salary: 9000,
  team: [{ name: 'Ada' }, { email: 'g@h.org' }],
  due: { start: '2024-05-01' },
});

describe('automation tokens', () => {
  // The third case names a missing property and one that shares its name with an inherited object
  // member; both must give an empty text. The last one stays as it is because mentions are turned
  // into tokens for messages alone, and a token has to start with page. or property.
  it.each([
    ['Ran for {{page.title}}', 'Ran for {{property.salary}} $& plan'],
    ['{{page.id}}: {{property.team}}, {{property.salary}}', 'r1: Ada, g@h.org, 9000'],
    ['due {{property.due}}{{property.gone}}{{property.constructor}}', 'due 2024-05-01'],
    ['@owner {{owner}}', '@owner {{owner}}'],
  ])('fills %s once', (text, filled) => {
    expect(fillAutomationTokens(text, task, schema)).toBe(filled);
  });

  it('names a page without a title and leaves other values alone', () => {
    expect(fillAutomationTokens('{{page.title}}', row('x'), schema)).toBe('Untitled');
    expect(fillAutomationTokens(5, task, schema)).toBe(5);
  });
});

// An exact id wins over an exact name, and that over a name in other letter case. So
// {{property.size}} first means p1, and once Note is called size it would mean p2, which is why it
// becomes {{property.Size}}. Renaming Note to p1 would make the new name reach the property with
// that id, and {x} breaks the braces of the token, so both fall back to the id p2.
it.each([
  [
    'Size',
    'Width',
    '{{property.Size}} {{property.size}} {{property.p1}}',
    '{{property.Width}} {{property.Width}} {{property.p1}}',
  ],
  ['Size', 'Width', '{{property.SIZE}}', '{{property.SIZE}}'],
  ['Note', 'size', '{{property.size}}', '{{property.Size}}'],
  ['Note', 'p1', '{{property.note}}', '{{property.p2}}'],
  ['Note', '{x}', '{{property.Note}} {{page.title}}', '{{property.p2}} {{page.title}}'],
])('renaming %s to %s turns the text %s into %s', (from, to, text, expected) => {
  // Size stands before SIZE, so a token written as size finds p1 first when letter case is
  // ignored.
  const before = Object.entries({ p1: 'Size', p2: 'Note', p3: 'SIZE' }).map(([id, property_name]) => ({
    ...property(id, 'text'),
    property_name,
  }));
  // The ids stay the same, since they are what pairs a property before the change with the same
  // one after it.
  const after = before.map((one) => (one.property_name === from ? { ...one, property_name: to } : one));
  expect(followTokenNames(before, after)(text)).toBe(expected);
});

it('messages go on mentioning the owner when that column gets another name, or say that they do', () => {
  const named = (property_name: string) => [{ ...property('p1', 'people'), property_name }];
  const follow = followTokenNames(named('Owner'), named('Lead'));
  expect(follow('Ask @owner about @page', 'message')).toBe('Ask {{property.Lead}} about {{page.title}}');
  expect([follow('Ask @owner', 'value'), follow('See @page', 'message')]).toEqual(['Ask @owner', 'See @page']);
  const names = (config: object, id = 'p1') => doSettingsName([{ config }], id, named('Owner'));
  expect([names({ message: 'Ask @owner' }), names({ value: 'Ask @owner' })]).toEqual([true, false]);
  // The value due equals the id asked for in the second call, but beside a property_id it is
  // content and must not count as a reference.
  expect([names({ property_id: 'p1', value: 'due' }), names({ property_id: 'p1', value: 'due' }, 'due')]).toEqual([
    true,
    false,
  ]);
});

describe('automation actions', () => {
  it('starts with sensible settings', () => {
    expect(createAutomationTrigger('property_edited', schema).config).toEqual({ property_id: 'team' });
    expect(createAutomationTrigger('something').type).toBe('page_added');
    // There is no starting configuration for open_page, so it falls through to the default, an
    // edit of the first property that is not a title.
    expect(createAutomationAction('open_page', schema)).toMatchObject({
      type: 'edit_property',
      config: { property_id: 'team', value: null },
    });
  });

  it.each([
    ['@page is due, @owner. @page', 'Plan is due, Ada. Plan'],
    ['Write to me@page.org or @pages', 'Write to me@page.org or @pages'],
    ['{{property.go}}', 'Clicked'],
    ['{{property.Price}} until {{property.until}}: {{property.gone}}', '$1,234.50 until May 1, 2024 → May 3, 2024: '],
  ])('sends the message %s filled in', async (message, sent) => {
    const onSendNotification = vi.fn();
    await runAutomationActions({
      time: ON_DEVICE,
      automation: { actions: [{ id: '1', type: 'send_notification', config: { message } }] },
      row: row('r1', {
        name: 'Plan',
        team: [{ name: 'Ada' }],
        go: { type: 'button', clicked: true, click_count: 2 },
        Price: 1234.5,
        until: { start: '2024-05-01', end: '2024-05-03' },
      }),
      properties: [
        property('name', 'title'),
        { ...property('team', 'people'), property_name: 'Owner' },
        property('go', 'button'),
        property('Price', 'number', { format: 'dollar', precision: 2 }),
        property('until', 'date'),
      ],
      onSendNotification,
    });
    expect(onSendNotification.mock.lastCall?.[0]).toBe(sent);
  });

  it('runs in order, fills tokens at any depth and reports what it did', async () => {
    // The target note is not in the schema, and the edit still runs: unknown names are refused
    // inside tokens, not as the target.
    const actions: AutomationAction[] = [
      { id: '1', type: 'edit_property', config: { property_id: 'note', value: ['{{page.id}}'] } },
      { id: '2', type: 'add_page', config: { properties: { name: { text: 'After {{page.id}}' } } } },
      {
        id: '3',
        type: 'edit_pages',
        config: { property_id: 'done', value: true, target: 'filtered_pages', row_ids: ['b'] },
      },
      { id: '4', type: 'send_notification', config: { message: 'Hi {{property.team}}' } },
      { id: '5', type: 'open_page', config: {} },
    ];
    // One list takes the calls of two callbacks, so the comparison also proves the order between
    // them. The created page is missing from it because onCreateRow records nothing.
    const calls: unknown[] = [];
    const { results } = await runAutomationActions({
      time: ON_DEVICE,
      automation: { actions },
      row: task,
      rows: [row('a'), row('b')],
      properties: schema,
      onUpdateCell: (...call) => void calls.push(call),
      onCreateRow: async (created) => ({ id: 'new', ...created }),
      onSendNotification: (message) => void calls.push(message),
    });
    expect(calls).toEqual([['r1', 'note', ['r1']], ['b', 'done', true], 'Hi Ada, g@h.org']);
    // The last action yields a result although no onRowClick was passed, as each callback is
    // optional.
    expect(results).toMatchObject([
      { type: 'edit_property', rowId: 'r1' },
      { type: 'add_page', row: { id: 'new' }, initialProps: { name: { text: 'After r1' } } },
      { type: 'edit_pages', rowIds: ['b'] },
      { type: 'send_notification' },
      { type: 'open_page', rowId: 'r1' },
    ]);
  });

  it('writes a date into a text as one reads it, and into another date as it is stored', async () => {
    // Half past eleven in the evening in UTC is half past midnight on March 10 in Berlin, so a
    // text written without regard to the zone would show the wrong day.
    const start = '2026-03-09T23:30:00.000Z';
    const written: unknown[] = [];
    const edit = (property_id: string, value: string): AutomationAction => ({
      id: property_id,
      type: 'edit_property',
      config: { property_id, value },
    });
    await runAutomationActions({
      time: { zone: zoneNamed('Europe/Berlin') },
      automation: { actions: [edit('note', 'From {{property.call}}'), edit('next', '{{property.call}}')] },
      row: row('r1', { call: { start } }),
      properties: [
        property('note', 'text'),
        property('call', 'date', { include_time: true }),
        property('next', 'date'),
      ],
      onUpdateCell: (_row, _property, value) => void written.push(value),
    });
    // The text column gets the date formatted for the zone of the run. The date column gets the
    // start exactly as stored, so that it can be read back.
    expect(written).toEqual(['From March 10, 2026 12:30:00 AM', start]);
  });

  it('ends with the failure of a callback, and skips an edit without a row', async () => {
    const edit = createAutomationAction('edit_property', schema);
    // An edit without a row gives null, and the run leaves that out of its results.
    expect((await runAutomationActions({ time: ON_DEVICE, automation: { actions: [edit] } })).results).toEqual([]);
    const onUpdateCell = vi.fn().mockRejectedValue(new Error('offline'));
    await expect(
      runAutomationActions({ time: ON_DEVICE, automation: { actions: [edit, edit] }, row: task, onUpdateCell }),
    ).rejects.toThrow('offline');
    // Each action is awaited before the next one starts, so the second edit is never tried after
    // the first was rejected.
    expect(onUpdateCell).toHaveBeenCalledTimes(1);
  });
});

describe('buttons', () => {
  it('normalizes stored settings', () => {
    expect(normalizeButtonConfig({ label: ' ', color: 'default', action: { type: 'explode' } })).toEqual({
      label: 'Button',
      color: 'blue',
      action: { type: 'mark_clicked' },
    });
    const withoutTarget = { label: 'Go', color: 'red', action: { type: 'set_property', target_property_id: ' ' } };
    expect(normalizeButtonConfig(withoutTarget)).toEqual({
      label: 'Go',
      color: 'red',
      action: { type: 'mark_clicked' },
    });
  });

  // A count stored as text is continued as a number, 4 becoming 5, while one that is no number
  // starts again at 1. Other stored fields survive the click.
  it.each([
    [undefined, 1],
    [{ click_count: '4', note: 'kept' }, 5],
    [{ click_count: 'many' }, 1],
  ])('counts on from %j', (stored, count) => {
    const now = new Date('2024-05-01T10:00:00Z');
    const value = buildButtonClickValue(row('r', { go: stored }), 'go', now);
    // The stored value is spread first so that the expected count replaces the old one; spreading
    // undefined adds nothing.
    expect(value).toEqual({
      ...stored,
      type: 'button',
      clicked: true,
      clicked_at: now.toISOString(),
      click_count: count,
    });
  });

  it('sets the target in the form of its type, and opens pages', () => {
    const onUpdateCell = vi.fn();
    const onRowClick = vi.fn();
    const button = (action: object) => ({ ...property('go', 'button'), property_config: { action } });
    const set = button({ type: 'set_property', target_property_id: 'done', value: 'false' });
    const result = handleButtonClick({ row: task, property: set, properties: schema, onUpdateCell });
    // The result reports the configured text, while the cell receives the boolean false. Written
    // as text, it would be a truthy value.
    expect(result).toMatchObject({ type: 'set_property', targetPropertyId: 'done', value: 'false' });
    expect(onUpdateCell).toHaveBeenCalledExactlyOnceWith('r1', 'done', false);
    const status = { ...property('state', 'status'), property_config: { options: [{ id: 's1', name: 'Done' }] } };
    const finish = button({ type: 'set_property', target_property_id: 'state', value: 'done' });
    handleButtonClick({ row: task, property: finish, properties: [status], onUpdateCell });
    // The option is matched without regard to letter case, and its id is written, not its name.
    expect(onUpdateCell).toHaveBeenLastCalledWith('r1', 'state', 's1');
    handleButtonClick({
      row: task,
      property: button({ type: 'set_property', target_property_id: 'state', value: '' }),
      properties: [status],
      onUpdateCell,
    });
    expect(onUpdateCell).toHaveBeenLastCalledWith('r1', 'state', null);
    handleButtonClick({ row: task, property: button({ type: 'open_page' }), onRowClick });
    expect(onRowClick).toHaveBeenCalledExactlyOnceWith(expect.anything(), task);
    expect(handleButtonClick({ row: null, property: set })).toEqual({
      type: 'noop',
      reason: 'missing_row_or_property',
    });
  });

  it('sets each option and person that a text names', async () => {
    const onUpdateCell = vi.fn();
    // One option has a comma in its own name, so splitting the text at each comma would look for C
    // and D and find neither.
    const options = ['A', 'B', 'C, D'].map((name) => ({ id: `o${name}`, name, color: 'red' }));
    const pat = { id: 'p1', name: 'Pat' };
    const findPeople = async () => new Map([['Pat', pat]]);
    const click = (type: PropertyType, value: string) => {
      const go = property('go', 'button', { action: { type: 'set_property', target_property_id: 'it', value } });
      handleButtonClick({
        row: task,
        property: go,
        properties: [property('it', type, { options })],
        onUpdateCell,
        findPeople,
      });
    };
    click('multi_select', 'b, C, D');
    await vi.waitFor(() => expect(onUpdateCell).toHaveBeenLastCalledWith('r1', 'it', [options[1], options[2]]));
    // Unlike an unknown option, a name that matches no person is kept as text beside those that
    // were found.
    click('people', 'Pat, Somebody');
    await vi.waitFor(() => expect(onUpdateCell).toHaveBeenLastCalledWith('r1', 'it', [pat, 'Somebody']));
  });

  // A bare day keeps the time the row already had, 09:00, whereas a value with its own time
  // replaces it. The end moves by as many days as the start: 33 from May 1 to June 3, so May 3
  // becomes June 5.
  it.each([
    ['2024-06-03', {}, { start: '2024-06-03T09:00:00.000Z', end: '2024-06-05' }],
    ['2024-06-03', { include_time: true }, { start: '2024-06-03T09:00:00.000Z', end: '2024-06-05' }],
    ['2024-06-03T10:30:00Z', {}, { start: '2024-06-03T10:30:00.000Z', end: '2024-06-05' }],
  ])('moves a date to %s with %j, and keeps its reminder and its repeat', (value, config, moved) => {
    const onUpdateCell = vi.fn();
    const kept = { reminder: 'at_time', recurrence: 'weekly' };
    const due = { start: '2024-05-01T09:00:00.000Z', end: '2024-05-03', ...kept };
    const action = { type: 'set_property', target_property_id: 'due', value };
    const properties = [property('due', 'date', { ...config, timezone: 'UTC' })];
    handleButtonClick({
      row: row('r', { due }),
      property: property('go', 'button', { action }),
      properties,
      onUpdateCell,
    });
    expect(onUpdateCell).toHaveBeenCalledExactlyOnceWith('r', 'due', { ...moved, ...kept });
  });

  it('sets a day as its midnight where a column has times, and the row has none yet', () => {
    const onUpdateCell = vi.fn();
    const action = { type: 'set_property', target_property_id: 'due', value: '2024-06-03' };
    const properties = [property('due', 'date', { include_time: true, timezone: 'UTC' })];
    handleButtonClick({ row: row('r'), property: property('go', 'button', { action }), properties, onUpdateCell });
    expect(onUpdateCell).toHaveBeenCalledExactlyOnceWith('r', 'due', '2024-06-03T00:00:00.000Z');
  });

  it('sets the name of an option on a property that has become one of texts', () => {
    const onUpdateCell = vi.fn();
    const options = { had_other_type: true, kept_options: [{ id: 'option_food_1', name: 'Food' }] };
    const action = { type: 'set_property', target_property_id: 'kind', value: 'option_food_1' };
    const properties = [property('kind', 'text', options)];
    handleButtonClick({ row: task, property: property('go', 'button', { action }), properties, onUpdateCell });
    // The configured value is the id of an option that the column had before, and the reader
    // should see its name. Extracting the text keeps the check independent of how the text column
    // stores it.
    expect(extractTextFromRichText(onUpdateCell.mock.lastCall?.[2])).toBe('Food');
  });

  const options = { options: [{ id: 's1', name: 'Done' }] };
  // One unknown option fails the whole value, so Done, Later must not be written as Done alone.
  it.each([
    ['a deleted option', property('state', 'status', options), 'option_gone'],
    ['an unknown option', property('state', 'status', options), 'Later'],
    ['an unknown option among others', property('state', 'multi_select', options), 'Done, Later'],
    ['a text for a number', property('state', 'number'), 'many'],
    ['a column that is gone', property('state', 'text'), 'From {{property.state}} and {{property.gone}}'],
  ])('says so and leaves the cell alone when the value is %s', async (_, target, value) => {
    const onUpdateCell = vi.fn();
    const onFailure = vi.fn();
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    const go = property('go', 'button', { action: { type: 'set_property', target_property_id: 'state', value } });
    handleButtonClick({ row: task, property: go, properties: [target], onUpdateCell, onFailure });
    // The failure has to arrive first. Checked straight after the click, the expectation that no
    // cell was written could pass merely because nothing had happened yet.
    await vi.waitFor(() => expect(onFailure).toHaveBeenCalled());
    expect(onFailure.mock.lastCall).toMatchObject([{ message: expect.stringMatching(/"(state|gone)"/) }]);
    expect(onUpdateCell).not.toHaveBeenCalled();
  });
});
