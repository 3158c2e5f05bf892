/*
 * Checks that tables written by the export come back through the CSV import with the same values,
 * and pins how the import reads text that people or other programs wrote. Most import cases follow
 * one path: the text is parsed into headers and records, the headers are mapped to properties, and
 * the mapping is used both to convert the records and to describe what was skipped, unreadable or
 * ambiguous. Time zone and language are handed in as a context, or set for a while with
 * onDeviceIn, so that results do not depend on the machine. The last cases of the export part and
 * the form cases check file names and stored form values.
 */
import Papa from 'papaparse';
import { describe, expect, it } from 'vitest';
import type { DatabaseRow, PropertyType, PropertyValue, SchemaProperty } from '../../../shared/databaseTypes';
import { isRecord } from '../../../shared/objects';
import { ON_DEVICE } from '../dates/calendar';
import { onDeviceIn, property, row, ZONES } from '../testing';
import { buildRowPropertiesFromValues, getFormAccessMode, getFormSubmitState } from '../values/formValues';
import { parseFormBoolean } from '../values/plainValues';
import { getPropertyValue } from '../values/values';
import { buildCsvImportMapping, describeMerge, explainNoRows, mapCsvRecords, withNameColumn } from './csvImport';
import { parseCsvFile, parseCsvText } from './csvText';
import {
  buildCsvExport,
  buildDatabaseExport,
  buildHtmlExport,
  buildMarkdownExport,
  sanitizeExportFileName,
} from './exportTable';

/**
 * The whole import in one step, giving the properties of each row. It passes on no decimalSign, so
 * the cases that depend on that call parseCsvFile and mapCsvRecords themselves.
 */
const importCsv = (text: string, schema: SchemaProperty[]) => {
  const { headers, records } = parseCsvText(text);
  return mapCsvRecords(records, buildCsvImportMapping(headers, schema), schema, ON_DEVICE);
};

describe('a CSV round trip', () => {
  // One option has a comma in its name, the very sign that joins the items of a list in a cell, so
  // splitting at commas alone would yield two unknown tags.
  const tags = {
    options: [
      { id: 't1', name: 'Home' },
      { id: 't2', name: 'Salt, pepper' },
    ],
  };
  // "constructor" and "__proto__" are names that plain objects inherit. A lookup that does not
  // keep to own keys would find a function or a prototype instead of the cell.
  const schema = [
    property('Name', 'title'),
    property('constructor', 'text'),
    property('__proto__', 'text'),
    property('Size', 'number'),
    property('Paid', 'checkbox'),
    property('Due', 'date'),
    property('Start', 'date', { include_time: true, timezone: 'UTC' }),
    property('Tags', 'multi_select', tags),
    property('Who', 'people'),
    property('Trip', 'date'),
  ];
  // Each text endangers a different step: a line break with quotes, zeros in front, blanks at the
  // ends, a formula, other delimiters, a lone quote, letters beyond ASCII, and a text that looks
  // like a number.
  const texts = ['Desk, "large"\r\nwith drawers', '007', ' spaced ', '=1+1', 'a;b\tc|d', '"', 'Ünï 👍', '1e5'];
  // Written as a plain key in an object literal, __proto__ would set the prototype. JSON.parse
  // creates it as an own key, which the spread then copies. The first Due is a day alone and the
  // others are instants, running from March 29 to April 4, so the clock change that Europe had on
  // March 31, 2024 lies among them.
  const rows: DatabaseRow[] = texts.map((text, index) =>
    row(`${index}`, {
      Name: text,
      constructor: `${text}!`,
      ...JSON.parse(JSON.stringify({ x: text }).replace('"x"', '"__proto__"')),
      Size: index === 0 ? -0.125 : index * 1000,
      Paid: index % 2 === 0,
      Due: index === 0 ? '2024-03-28' : new Date(2024, 2, 28 + index).toISOString(),
      Start: { start: `2024-05-0${index + 1}T22:30:00.000Z` },
      Tags: ['t2', 'Home'],
      Who: [{ id: 'u1', name: 'Ada' }, { name: 'Alan' }],
      Trip: { start: '2024-05-01', end: `2024-05-1${index}` },
    }),
  );

  it.each(ZONES)('keeps texts, numbers, ticks, dates, tags and people in %s', (zone) => {
    onDeviceIn(zone, () => {
      const imported = importCsv(buildCsvExport(rows, schema, ON_DEVICE), schema);
      // Brings stored and imported values to a common form. Lists are compared by name, as the
      // file carries no ids, and a record with only a start counts the same as the plain start.
      const read = (properties: DatabaseRow['properties']) =>
        schema.map((one) => {
          const value = getPropertyValue(row('', properties), one);
          if (Array.isArray(value)) return value.map(({ name }) => name);
          if (!isRecord(value)) return value;
          return value.end ? [value.start, value.end] : value.start;
        });
      expect(imported.map(read)).toEqual(rows.map((one) => read(one.properties)));
    });
  });

  it('gives moments the hour that one reads, and brings them back in every zone', () => {
    // Shift has no zone of its own and so follows the device. Made is filled from the created_time
    // of the row and not from its properties.
    const columns = [property('Shift', 'date', { include_time: true }), property('Made', 'created_time')];
    // Stored value on the left, exported cell on the right. Berlin is one hour ahead in winter and
    // two in summer, so 23:30Z in March moves to 00:30 of the next day. The last two hold no
    // moment and must pass unchanged.
    const moments: Array<[PropertyValue, string]> = [
      ['2026-03-09T23:30:00.000Z', '2026-03-10T00:30:00+01:00'],
      [{ start: '2026-07-01T12:00:05.250Z' }, '2026-07-01T14:00:05.250+02:00'],
      // The clocks change in between.
      [
        { start: '2026-03-28T09:00:00.000Z', end: '2026-03-30T09:00:00.000Z' },
        '2026-03-28T10:00:00+01:00 → 2026-03-30T11:00:00+02:00',
      ],
      ['2026-03-10', '2026-03-10'],
      ['soon: 10:30', 'soon: 10:30'],
    ];
    const stored = moments.map(([Shift]) => ({ ...row('1', { Shift }), created_time: '2026-03-09T23:30:00+00:00' }));
    const file = onDeviceIn('Europe/Berlin', () => buildCsvExport(stored, columns, ON_DEVICE));
    const written = moments.map(([, text]) => `${text},2026-03-10T00:30:00+01:00`);
    expect(file.split('\r\n')).toEqual(['Shift,Made', ...written]);
    // Reading happens in another zone than writing, so a reader that ignored the written offset
    // would be hours off. The slice leaves out the day alone and the text that is no date, as
    // neither is a moment that could be compared.
    const read = onDeviceIn('America/New_York', () => importCsv(file, columns)).slice(0, 3);
    // A record with only a start comes back as a plain string. The range keeps its record form and
    // equals the stored value.
    const starts = ['2026-03-09T23:30:00.000Z', '2026-07-01T12:00:05.250Z', moments[2]?.[0]];
    expect(read.map(({ Shift }) => Shift)).toEqual(starts);
  });

  // Both helpers give a pair of the stored text and the field expected in the file, with an
  // apostrophe in front or without one.
  const guarded = (text: string) => [text, `'${text}`] as const;
  const free = (text: string) => [text, text] as const;
  // A sign in front is not enough to be guarded: "-5.25" and "- milk (2 l)" stay as they are,
  // while "-5-3" could be calculated and "- A1:B2" names cells. Texts such as "'=kept" get a
  // second apostrophe, since the import takes one away and would otherwise lose the user's own.
  it.each([
    ...['=HYPERLINK(A1)', ' =1+1', '@SUM(1+1)', '-2+3+cmd|x!A0', '+A1', '- A1:B2', '+$A$1', '-Notes!A1'].map(guarded),
    // Some spreadsheets allow a blank after the name.
    ...['-IMAGE ("http://a.example")', '+IMAGE (CHAR (104))'].map(guarded),
    ...['+1-555-123-4567', '+1-(800)-HELP', '-5-3', '+2/3', '- 5 %\n- 3', '--5', '-10:30'].map(guarded),
    // Files of earlier versions have one more before all that begins with a sign.
    ...["'=kept", "'- kept"].map(guarded),
    ...['+49 30 1234567', '-', '-5.25', '-5 %', '-1e-7', '-33.9, -151.2', '- 2-3 eggs'].map(free),
    ...['+49 (0)30 1234567', '+1 (555) 010-0100 x12', '- milk (2 l)', '- A4 paper', '-5 °C', '@home', "'tis"].map(free),
  ])('gives a spreadsheet no formula to run, and changes nothing else, in %s', (text, field) => {
    // The heading begins with "=" too, so it is guarded in the file and must still be matched to
    // its property on import. The negative number must stay a number.
    const columns = [property('=Note', 'text'), property('Size', 'number')];
    const properties = { '=Note': text, Size: -1.5 };
    const file = buildCsvExport([{ id: 'row', properties }], columns, ON_DEVICE);
    // Papa returns the fields as they stand in the file, with the apostrophe. The import further
    // down has to remove it again.
    expect(Papa.parse<string[]>(file).data).toEqual([
      ["'=Note", 'Size'],
      [field, '-1.5'],
    ]);
    const [read = {}] = importCsv(file, columns);
    expect(columns.map((column) => getPropertyValue({ id: 'row', properties: read }, column))).toEqual([text, -1.5]);
  });

  it('takes the apostrophes away that earlier versions wrote', () => {
    // Neither text would need an apostrophe today, as the phone number is among the free ones
    // above, yet the import still has to remove the one it finds.
    const { records } = parseCsvText("Name,Phone\n'- likes tea,'+49 30 1234567");
    expect(records).toEqual([{ Name: '- likes tea', Phone: '+49 30 1234567' }]);
  });

  it('is read alike by another parser', () => {
    const csv = buildCsvExport(rows, schema, ON_DEVICE);
    // "=1+1" is the only one of the texts that the export guards, so only it differs for a parser
    // that knows nothing of the apostrophe.
    const escaped = texts.map((text) => text.replace(/^=/, "'="));
    expect(Papa.parse<string[]>(csv).data.map(([name]) => name)).toEqual(['Name', ...escaped]);
    // The opposite direction: a file that Papa wrote, with no apostrophes added, must give the
    // same texts.
    expect(parseCsvText(Papa.unparse(texts.map((text) => ({ Name: text })))).records.map(({ Name }) => Name)).toEqual(
      texts,
    );
  });
});

describe('reading CSV files', () => {
  // Takes the first character as A and skips the blank after it: "5 6\r\n7" gives A "5" and B
  // "6\r\n7".
  const toRecord = (text: string) => ({ A: text.slice(0, 1), B: text.slice(2) });
  // The delimiter is not named anywhere and has to be found. In the case with tabs both lines hold
  // exactly one comma and one tab, so counting alone would not settle it.
  it.each([
    ['one column', 'Name\na\n\nb\n', [{ Name: 'a' }, { Name: 'b' }]],
    ['a byte order mark, semicolons and old line ends', '\ufeffA;B\r"x;y" ;2\r', [{ A: 'x;y', B: '2' }]],
    ['an empty last field', 'A,B\n1,', [{ A: '1', B: '' }]],
    ['nothing', '', []],
    ['semicolons with a comma in a heading', 'Price, net;Qty\n3;2', [{ 'Price, net': '3', Qty: '2' }]],
    ['tabs with commas in every line', 'Last, First\tAge\nDoe, Jo\t3', [{ 'Last, First': 'Doe, Jo', Age: '3' }]],
    ['an empty first line', '\nA;B\n1;2', [{ A: '1', B: '2' }]],
    ['mixed line ends', 'A,B\r\n1,"2"\n"3",4\r5,"6\r\n7"\r\n', ['1 2', '3 4', '5 6\r\n7'].map(toRecord)],
    ['lines of delimiters alone', 'A,B\n1,2\n,\n , \n', [{ A: '1', B: '2' }]],
    ['the later of two equal headers', 'A,A\n1,2', [{ A: '2' }]],
  ])('takes %s', (_, text, records) => {
    expect(parseCsvText(text).records).toEqual(records);
  });

  // The last case ends in the first half of a two-byte letter. One damaged letter must not make
  // the whole file count as Windows text, which would turn the heading into "GrÃ¶ÃŸe".
  it.each([
    ['utf-8', Buffer.from('\ufeffGröße')],
    ['UTF-16', Buffer.from('\ufeffGröße', 'utf16le')],
    ['UTF-16 with the high bytes first', Buffer.from('\ufeffGröße', 'utf16le').swap16()],
    ['the letters of Windows', Buffer.from('Größe', 'latin1')],
    ['UTF-8 with a damaged letter', Buffer.concat([Buffer.from('Größe\nGr'), Buffer.of(0xc3)])],
  ])('decodes %s', (_encoding, bytes) => {
    // The copy into a new Uint8Array matters: a small Buffer can be a view into a larger shared
    // pool, and its own buffer would then contain foreign bytes.
    expect(parseCsvFile(new Uint8Array(bytes).buffer).headers).toEqual(['Größe']);
  });

  it.each([
    ['A,B\n1,2,3', 'Too many fields in line 2: expected 2 fields but parsed 3'],
    ['A,B\n"two\nlines",2\n\n1', 'Too few fields in line 5'],
    ['A\n"open', 'A quoted text in line 2 has no end'],
    ['A\n"x"y', 'Misplaced quote in line 2'],
  ])('refuses the damaged file %j', (text, message) => {
    expect(() => parseCsvText(text)).toThrow(message);
  });

  it('maps columns by name and leaves out what cannot be written or read', () => {
    const schema = [
      property('Name', 'title'),
      property('N', 'number'),
      property('Due', 'date'),
      property('F', 'formula'),
      property('Ok', 'checkbox'),
    ];
    // "Name" and " name " both fit the title, which only one column can fill, so the second is
    // left out. F is computed and cannot be written. "soon" is no date and is reported with the
    // name of its row.
    const csv = 'Name, name ,N,Due,F,Other,Ok\nfirst,second,,soon,5,x,yes\n,,3,2024-02-01,,,';
    expect(buildCsvImportMapping(['Other'], schema)[0]).toMatchObject({ action: 'skip', target_property_id: null });
    const { headers, records } = parseCsvText(csv);
    const mapping = buildCsvImportMapping(headers, schema);
    expect(describeMerge(records, mapping, importCsv(csv, schema), schema)).toEqual([
      'Columns not imported:  name , F, Other',
      'Unreadable values left empty: 1 in Due (first)',
    ]);
    // Empty cells leave their property out, as with N in the first row and the name in the second.
    // Only the checkbox turns an empty cell into a value, which is false.
    expect(importCsv(csv, schema)).toEqual([
      { Name: [{ type: 'text', text: { content: 'first' }, plain_text: 'first' }], Ok: true },
      { N: 3, Due: '2024-02-01', Ok: false },
    ]);
  });
});

// An exact name goes before one that differs in letter case, whatever the order in the file:
// "AMOUNT" comes first but gets "amount", because "Amount" fits the other column exactly. A column
// named like a computed property is skipped and not diverted to its near namesake.
it.each<[string, string[], PropertyType, Array<string | null>]>([
  ['both are in the file', ['Amount', 'amount'], 'number', ['Amount', 'amount']],
  ['the second is computed', ['Amount', 'amount'], 'formula', ['Amount', null]],
  ['only the computed one is in the file', ['amount'], 'formula', [null]],
  ['two columns differ from a name in letter case', ['AMOUNT', 'Amount'], 'text', ['amount', 'Amount']],
])('tells "Amount" from "amount" when %s', (_when, headers, type, targets) => {
  const mapping = buildCsvImportMapping(headers, [property('Amount', 'number'), property('amount', type)]);
  expect(mapping.map((entry) => entry.target_property_id)).toEqual(targets);
});

// Each list of targets follows the order of the headers. A guess at the title needs at least one
// other match: "Order" becomes the name because "Paid" fits, but with nothing in common all
// columns stay unmapped.
it.each([
  ['the first column that fits nothing', ['Order', 'Client', 'Paid'], ['Name', null, 'Paid']],
  ['the column of that name', ['Order', 'name', 'Paid'], [null, 'Name', 'Paid']],
  ['none of a file that has nothing in common with the database', ['Order', 'Client'], [null, null]],
])('takes the names of imported rows from %s', (_source, headers, targets) => {
  const schema = [property('Name', 'title'), property('Paid', 'checkbox')];
  const mapping = withNameColumn(buildCsvImportMapping(headers, schema), schema);
  expect(mapping.map((entry) => entry.target_property_id)).toEqual(targets);
});

describe('exports', () => {
  const schema = [property('Na|me', 'title'), property('id', 'unique_id')];
  // The cell holds a sign for each escape: a pipe and a line break, which would end a Markdown
  // cell or row, and the characters that mean something in HTML.
  const rows = [row('1', { 'Na|me': 'a|b\nc <i>&"', id: { type: 'unique_id', prefix: 'T-', number: 1 } })];

  it('write formulas and rollups as their cells show them', () => {
    const columns = [
      property('Due', 'formula', { expression: 'x' }),
      property('Sum', 'formula', { expression: 'x' }),
      property('Share', 'rollup', { function: 'percent_checked' }),
      property('Go', 'rollup', { function: 'show_original' }),
    ];
    // Results of formulas and rollups lie in the computed part of a row, wrapped in a value, and
    // not among its properties. The sum is 0.30000000000000004 in floating point, so 0.3 in the
    // file shows that it was rounded.
    const computed = {
      Due: { value: { start: new Date(2024, 4, 2).toISOString() } },
      Sum: { value: 0.1 + 0.2 },
      Share: { value: 50 },
      Go: { value: ['Clicked', 'Open'] },
    };
    expect(buildCsvExport([{ ...row('1'), computed }], columns, ON_DEVICE)).toBe(
      'Due,Sum,Share,Go\r\n"May 2, 2024",0.3,50%,"Clicked, Open"',
    );
  });

  it('escape what the format gives a meaning', () => {
    // Outside of HTML the & and the quote need no escape and stay, while the angle brackets get a
    // backslash so that no tag arises.
    expect(buildMarkdownExport(rows, schema, ON_DEVICE)).toBe(
      '| Na\\|me | id |\n| --- | --- |\n| a\\|b<br>c \\<i\\>&" | T-1 |',
    );
    const html = buildHtmlExport(rows, schema, "<b>'x'</b>", ON_DEVICE);
    expect(html).toContain('<h1>&lt;b&gt;&#039;x&#039;&lt;/b&gt;</h1>');
    expect(html).toContain('&lt;i&gt;&amp;&quot;</td>');
  });

  it('show dates to people as the app does, with both ends', () => {
    // The zone is fixed in the property, so the expected hours hold on every machine although the
    // context is that of the device.
    const trip = property('Trip', 'date', { include_time: true, timezone: 'UTC' });
    const trips = [row('1', { Trip: { start: '2026-12-25T14:30:00.000Z', end: '2026-12-26T09:00:00.000Z' } })];
    const shown = 'December 25, 2026 2:30:00 PM → December 26, 2026 9:00:00 AM';
    expect(buildMarkdownExport(trips, [trip], ON_DEVICE)).toContain(`| ${shown} |`);
    expect(buildHtmlExport(trips, [trip], 'Trips', ON_DEVICE)).toContain(`<td>${shown}</td>`);
  });

  it('show money and shares as their cells do, and all decimals of plain numbers', () => {
    // A percent property stores the number as shown, so 21.6 gives "21.6%" and is not multiplied.
    // The second row has no values and must give empty cells, not zeros.
    const columns = [
      property('Price', 'number', { format: 'dollar', precision: 2 }),
      property('Share', 'number', { format: 'percent', precision: 1 }),
      property('Size', 'number'),
    ];
    const file = buildMarkdownExport(
      [row('1', { Price: 2976.1, Share: 21.6, Size: 12.5 }), row('2')],
      columns,
      ON_DEVICE,
    );
    expect(file).toContain('| $2,976.10 | 21.6% | 12.5 |\n|  |  |  |');
  });

  it('show computed values as their cells do', () => {
    const total = property('total', 'formula', { expression: '10 / 3' });
    const done = property('done', 'rollup', { function: 'percent_checked' });
    // The same kind of number is treated in two ways: the formula is cut to two decimals, while
    // the function that begins with "percent_" makes 50 a share.
    const computed = { total: { value: 10 / 3 }, done: { value: 50 } };
    expect(buildMarkdownExport([{ ...row('1'), computed }], [total, done], ON_DEVICE)).toContain('| 3.33 | 50% |');
  });

  it('write clicked buttons and people without a name in words, which a merge reads', () => {
    const columns = [property('Go', 'button'), property('Who', 'people')];
    // A click is exported as a word and a button without one as an empty cell. The time and the
    // count of clicks do not reach the file.
    const clicked = { type: 'button', clicked: true, clicked_at: '2026-12-25T14:30:00.000Z', click_count: 2 };
    const stored = [
      row('1', { Go: clicked, Who: [{ id: 'u1', email: 'ada@example.com' }, { name: 'Alan' }] }),
      row('2', { Go: { type: 'button', click_count: 0 }, Who: [{ id: 'u2', name: '', email: 'bo@example.com' }] }),
    ];
    const file = buildCsvExport(stored, columns, ON_DEVICE);
    expect(file).toBe('Go,Who\r\nClicked,"ada@example.com, Alan"\r\n,bo@example.com');
    expect(buildMarkdownExport(stored, columns, ON_DEVICE)).toContain('| Clicked | ada@example.com, Alan |');
    const merged = importCsv(file, columns);
    expect(merged).toEqual([{ Go: 'Clicked', Who: ['ada@example.com', 'Alan'] }, { Who: ['bo@example.com'] }]);
    // Imported values have another form than the stored ones, a word for the button and plain
    // texts for people. Exporting them again must still give the same file, so repeated round
    // trips change nothing more.
    expect(buildCsvExport([row('1', merged[0]), row('2', merged[1])], columns, ON_DEVICE)).toBe(file);
  });

  // A missing format gives the fixed name, while the unknown "xls" gives CSV under the name of the
  // database. "MD" shows that letter case does not matter.
  it.each([
    [undefined, 'database-export.csv', 'text/csv;charset=utf-8'],
    ['MD', 'My-data-new.md', 'text/markdown;charset=utf-8'],
    ['pdf', 'My-data-new.html', 'text/html;charset=utf-8'],
    ['xls', 'My-data-new.csv', 'text/csv;charset=utf-8'],
  ])('name a file of format %s', (format, filename, mimeType) => {
    const file = buildDatabaseExport({
      rows,
      properties: schema,
      format,
      databaseName: 'My data (new)',
      time: ON_DEVICE,
    });
    expect(file).toMatchObject({ filename, mimeType });
    // The heart is a symbol and is replaced, but the invisible selector behind it counts as a
    // mark. Without its own place in the pattern it would remain at the end of the name.
    const names = ['???', 'Übersicht März', '会議 ❤️'].map(sanitizeExportFileName);
    expect(names).toEqual(['database-export', 'Übersicht-März', '会議']);
  });
});

describe('form values', () => {
  it('become what each type stores', () => {
    const schema = [
      property('t', 'text'),
      property('n', 'number'),
      property('d', 'date'),
      property('m', 'multi_select'),
      property('p', 'place'),
      property('e', 'email'),
      property('c', 'checkbox'),
      property('u', 'unique_id'),
    ];
    // Left out of the result are "x", which is no number, the date with an empty start, and the
    // id, which a form cannot set. The checkbox is missing here and still becomes false. A single
    // choice becomes a list, and the text for a place becomes its address.
    const values = { t: 5, n: 'x', d: { start: '' }, m: 'one', p: 'Berlin', e: ' a@b.c ', u: 9 };
    expect(buildRowPropertiesFromValues(schema, values, ON_DEVICE)).toEqual({
      t: [{ type: 'text', text: { content: '5' }, plain_text: '5' }],
      m: ['one'],
      p: { type: 'place', name: '', address: 'Berlin', latitude: null, longitude: null, map_url: '' },
      e: 'a@b.c',
      c: false,
    });
    // Three outcomes matter: "maybe" is undefined, neither yes nor no, whereas an empty text is a
    // clear false and any object counts as true.
    const words = [' Yes', 'X', 'off', 0, 'maybe', {}, ''];
    expect(words.map(parseFormBoolean)).toEqual([true, true, false, false, undefined, true, false]);
    // The third word is spelled with a separate accent character, so it has to be recognised in
    // its decomposed form as well.
    expect(['WAHR', 'Ja', 'si\u0301', 'ИСТИНА'].map(parseFormBoolean)).toEqual([true, true, true, true]);
    expect(['FALSCH', 'Nein', 'não', 'EPÄTOSI'].map(parseFormBoolean)).toEqual([false, false, false, false]);
  });

  it('are taken from those who may submit', () => {
    // Accepting public submissions outweighs the closed flag where form_access is not set.
    expect(getFormAccessMode({ accepts_public_submissions: true, is_form_closed: true })).toBe('web');
    expect(getFormSubmitState({ form_access: 'closed' })).toEqual({ canSubmit: false, reason: 'closed' });
    // The same empty settings refuse a visitor with public access and admit others, so without
    // settings a form is open to the workspace alone.
    expect(getFormSubmitState({}, { isPublicAccess: true })).toEqual({
      canSubmit: false,
      reason: 'workspace_required',
    });
    expect(getFormSubmitState({})).toEqual({ canSubmit: true, reason: null });
  });
});

// None of these depends on a neighbour in the column. "0,125" must be a decimal, since no group of
// thousands begins with a lone zero, and "12,34,56" fails because its groups do not have three
// digits. Brackets and a minus behind the number both mean a negative amount, and "60%" stays 60.
it.each([
  ['2,234.50', 2234.5],
  ['$6', 6],
  ['60%', 60],
  ['-$1,234', -1234],
  ['\u22125 €', -5],
  ['0,125', 0.125],
  ["CHF 1'234.50", 1234.5],
  ['(1,250.00)', -1250],
  ['1,250.00-', -1250],
  ['1\u202f234\u202f567,5 €', 1_234_567.5],
  ['1e5', 1e5],
  ['12,34,56', undefined],
  ['1.2.2026', undefined],
  ['3 pcs', undefined],
])('reads %s in a CSV file as the number %s', (Size, number) => {
  const schema = [property('Size', 'number')];
  expect(mapCsvRecords([{ Size }], buildCsvImportMapping(['Size'], schema), schema, ON_DEVICE)[0]?.Size).toBe(number);
});

// "1.250" can mean 1250 or 1.25, and another value in the column decides. "3,5" can only have a
// decimal comma, so the points must group thousands, and the two points in "-1.250.000" show the
// same. Where nothing decides, the reading with a decimal point is taken and mentioned in a note.
it.each<[string, string[], unknown[], string[]?]>([
  ['decimals with a comma', ['1.250', '2.500 €', '3,5'], [1250, 2500, 3.5]],
  ['a number with both signs', ['12.000 ', '1,250', '99', '1.250,00'], [12_000, 1.25, 99, 1250]],
  ['millions', ['1.250', '-1.250.000'], [1250, -1_250_000]],
  ['decimals with a point', ['1.250', '1,250', '3.5', '3,5'], [1.25, 1250, 3.5, 3.5]],
  ['nothing', ['1.250', '8'], [1.25, 8], ['Numbers in Size, such as 1.250, were read with a decimal point']],
  ['nothing', ['1,250', '8'], [1250, 8]],
])('tells thousands in a CSV file from decimals by %s in their column', (_source, texts, numbers, notes = []) => {
  const schema = [property('Size', 'number')];
  const records = texts.map((Size) => ({ Size }));
  const mapping = buildCsvImportMapping(['Size'], schema);
  const rows = mapCsvRecords(records, mapping, schema, ON_DEVICE);
  expect(rows.map(({ Size }) => Size)).toEqual(numbers);
  expect(describeMerge(records, mapping, rows, schema)).toEqual(notes);
});

it('reads a number with two readings as the language writes it where nothing else in the file tells', () => {
  const schema = [property('Size', 'number')];
  const records = ['1.250', '1,250', '0.125'].map((Size) => ({ Size }));
  const mapping = buildCsvImportMapping(['Size'], schema);
  // Only the first two records are read here, and both are ambiguous, so the language decides.
  // German puts a point between thousands and a comma before decimals.
  const rows = mapCsvRecords(records.slice(0, 2), mapping, schema, { ...ON_DEVICE, locale: 'de-DE' });
  expect(rows.map(({ Size }) => Size)).toEqual([1250, 1.25]);
  expect(describeMerge(records.slice(0, 2), mapping, rows, schema, { locale: 'de-DE' })).toEqual([
    'Numbers in Size, such as 1.250, were read as thousands',
    'Numbers in Size, such as 1,250, were read with a decimal comma',
  ]);
  // With "0.125" added the file itself shows a decimal point, and that evidence outweighs the
  // language: "1.250" is now 1.25.
  expect(mapCsvRecords(records, mapping, schema, { ...ON_DEVICE, locale: 'de-DE' })[0]?.Size).toBe(1.25);
});

// "€2,000" is 2000 in both lists, although "12,5" in the second shows a decimal comma and makes
// "1,255" 1.255. One rule for the whole column would not give these results.
it.each([
  [
    ['€2,000', '1,250', '1.250'],
    [2000, 1250, 1250],
  ],
  [
    ['€2,000', '1,255', '12,5'],
    [2000, 1.255, 12.5],
  ],
])('reads %j in a CSV file with decimal commas for a column of prices', (texts, numbers) => {
  const schema = [property('Cost', 'number', { format: 'euro' })];
  const records = texts.map((Cost) => ({ Cost }));
  const mapping = buildCsvImportMapping(['Cost'], schema);
  const rows = mapCsvRecords(records, mapping, schema, { ...ON_DEVICE, locale: 'de-DE' });
  expect(rows.map(({ Cost }) => Cost)).toEqual(numbers);
});

// 1.255 is the only size with two readings, and German alone would make it 1255. The decimalSign
// found by parseCsvFile must therefore reach both calls below, or values and notes would
// contradict each other.
it.each(['en-US', 'de-DE'])('reads the numbers of an exported file as they were where the language is %s', (locale) => {
  const schema = [property('Name', 'title'), property('Size', 'number')];
  const sizes = [1.255, 8, 2000];
  const exported = buildCsvExport(
    sizes.map((Size) => row('', { Size })),
    schema,
    ON_DEVICE,
  );
  const { headers, records, decimalSign } = parseCsvFile(new TextEncoder().encode(`\ufeff${exported}`).buffer);
  const mapping = buildCsvImportMapping(headers, schema);
  const rows = mapCsvRecords(records, mapping, schema, { ...ON_DEVICE, locale, decimalSign });
  expect(rows.map(({ Size }) => Size)).toEqual(sizes);
  expect(describeMerge(records, mapping, rows, schema, { locale, decimalSign })).toEqual([]);
});

const asDecimal = (text: string) => `Numbers in Amount, such as ${text}, were read with a decimal comma`;
const asThousands = (text: string) => `Numbers in Amount, such as ${text}, were read as thousands`;
// Each case gives what decides, the language, the format of Amount, the lines, the numbers and the
// notes. A line with a semicolon also fills Other, so in "1,789;30.25" the second column shows a
// decimal point and Amount becomes 1789. Notes are expected only where no unambiguous number
// settled the reading.
it.each<[string, string, string, string[], number[], string[]?]>([
  ['nothing else', 'en-US', 'number', ['1,200', '1.250'], [1.2, 1250], [asDecimal('1,200'), asThousands('1.250')]],
  ['nothing else', 'de-DE', 'euro', ['1,789', '1,789 €'], [1.789, 1.789], [asDecimal('1,789')]],
  ['nothing else', 'en-US', 'euro', ['1,789', '45230'], [1.789, 45_230], [asDecimal('1,789')]],
  ['a column of dollars', 'en-US', 'dollar', ['1,200', '950'], [1200, 950], [asThousands('1,200')]],
  ['an English price', 'de-DE', 'number', ['$52,000', '($2,500)'], [52_000, -2500], [asThousands('$52,000')]],
  ['another column', 'en-US', 'number', ['€1,789;41,20'], [1.789]],
  ['an English price', 'de-DE', 'number', ['$52,000', '1,5'], [52_000, 1.5], [asThousands('$52,000')]],
  ['another price', 'en-US', 'euro', ['€1,789', '€1,65'], [1.789, 1.65]],
  ['another number', 'en-US', 'dollar', ['1,200', '1.250', '12,5'], [1.2, 1250, 12.5]],
  ['another column', 'de-DE', 'euro', ['1,789;30.25'], [1789]],
  ['another column', 'en-US', 'dollar', ['1,789;1.250,00'], [1.789]],
  ['a text that is no number', 'de-DE', 'number', ['1,250 or so', '5'], [5]],
])('tells thousands from decimals in a CSV file with semicolons by %s (%s, %s): %j', (...values) => {
  const [, locale, format, lines, numbers, notes = []] = values;
  const schema = [property('Amount', 'number', { format }), property('Other', 'number')];
  // Lines for Amount alone get a semicolon at the end, since a record with too few fields would be
  // refused.
  const file = ['Amount;Other', ...lines.map((line) => (line.includes(';') ? line : `${line};`))].join('\n');
  const { headers, records, decimalSign } = parseCsvFile(new TextEncoder().encode(file).buffer);
  const mapping = buildCsvImportMapping(headers, schema);
  const rows = mapCsvRecords(records, mapping, schema, { ...ON_DEVICE, locale, decimalSign });
  // An unreadable Amount is undefined and vanishes here, as flatMap dissolves the empty list, so
  // "1,250 or so" leaves only the 5.
  expect(rows.flatMap(({ Amount }) => Amount ?? [])).toEqual(numbers);
  const told = describeMerge(records, mapping, rows, schema, { locale, decimalSign });
  // Notes on unreadable values are set aside, because only the reading of numbers is checked here.
  expect(told.filter((note) => note.startsWith('Numbers'))).toEqual(notes);
});

it('tells thousands from decimals by the other columns of a CSV file where one shows nothing', () => {
  const schema = [property('Size', 'number'), property('Cost', 'number')];
  const mapping = buildCsvImportMapping(['Size', 'Cost'], schema);
  // Rows and notes come back in one list, so each exact comparison below also proves that no note
  // was given.
  const read = (...records: [string, string][]) => {
    const texts = records.map(([Size, Cost]) => ({ Size, Cost }));
    const rows = mapCsvRecords(texts, mapping, schema, ON_DEVICE);
    return [...rows.map(({ Size, Cost }) => [Size, Cost]), ...describeMerge(texts, mapping, rows, schema)];
  };
  // "3,5" in Cost settles Size as well: "1,250" is 1.25 and "1.250" is 1250. With "3.5" the same
  // "1,250" turns into 1250.
  expect(read(['1,250', '3,5'], ['1.250', '4'])).toEqual([
    [1.25, 3.5],
    [1250, 4],
  ]);
  expect(read(['1,250', '3.5'])).toEqual([[1250, 3.5]]);
});

// The computed Sum is not offered among the columns of the database, as an import cannot fill it.
// Long lists are shortened: of the 14 headers c0 to c13, twelve are named and two are counted.
it.each([
  ['', /^The file is empty/],
  ['Titre,Prix\nLait,2', /The file has: Titre, Prix\. The database has: Name, Price\. Rename/],
  ['Name,Price', /no rows below/],
  ['Price,Other\na lot,x', /can read in Price/],
  [Array.from({ length: 14 }, (_, index) => `c${index}`).join(), /c11 and 2 more\. The database/],
])('a merge of %j that gives no rows says what to do', (text, message) => {
  const schema = [property('Name', 'title'), property('Price', 'number'), property('Sum', 'formula')];
  const { headers, records } = parseCsvText(text);
  expect(explainNoRows(records, buildCsvImportMapping(headers, schema), schema)).toMatch(message);
});

describe('dates in a CSV file', () => {
  const read = (texts: string[], config: object = {}, locale = 'en-US') => {
    const schema = [property('Due', 'date', config)];
    const records = texts.map((Due) => ({ Due }));
    const mapping = buildCsvImportMapping(['Due'], schema);
    // The zone counts minutes the opposite way from an offset in a date: -60 is one hour ahead of
    // UTC, so 14:30 is read as 13:30Z.
    const context = { zone: -60, locale };
    const rows = mapCsvRecords(records, mapping, schema, context);
    return { first: rows[0]?.Due, notes: describeMerge(records, mapping, rows, schema, context) };
  };

  // A day in a property with time becomes midnight of the zone, hence 23:00Z of the day before,
  // and without time it stays a day. A written clock time is kept even if the property asks for
  // none, unless it is midnight. In the French date "mar." is the weekday and "mars" the month.
  it.each<[string, unknown, object?]>([
    ['2026-12-25 14:30', '2026-12-25T13:30:00.000Z', { include_time: true }],
    ['2026-12-25 14:30', '2026-12-25T14:30:00.000Z', { include_time: true, timezone: 'UTC' }],
    ['2026-12-25 14:30:05+02:00', '2026-12-25T12:30:05.000Z', { include_time: true }],
    ['December 25, 2026 2:30 PM', '2026-12-25T13:30:00.000Z'],
    ['12/25/2026', '2026-12-24T23:00:00.000Z', { include_time: true }],
    ['12/25/26 00:00:00', '2026-12-25'],
    ['25.12.2026', '2026-12-25'],
    ['25-Dec-26', '2026-12-25'],
    ['Freitag, 25. Dezember 2026', '2026-12-25'],
    ['mar. 3 mars 2026', '2026-03-03'],
    ['2026-12-25 → 2026-12-28', { start: '2026-12-25', end: '2026-12-28' }],
    ['12/25/2026 - 12/28/2026', { start: '2026-12-25', end: '2026-12-28' }],
    [
      '2026-12-25T13:30:00.123Z → 2026-12-25T15:00:00.000Z',
      { start: '2026-12-25T13:30:00.123Z', end: '2026-12-25T15:00:00.000Z' },
      { include_time: true },
    ],
  ])('are read from %s', (text, value, config) => {
    expect(read([text], config)).toEqual({ first: value, notes: [] });
  });

  const note = (order: string) => [`Dates in Due, such as 03/04/2026, were read as ${order}`];
  // "13/04/2026" can only begin with the day, which settles its neighbour without a note.
  // Otherwise the property or the language decides and the note says so. "05/05/2026" is the same
  // day in either order, so the note names the next value instead.
  it.each<[string, string[], string, string[], object?, string?]>([
    ['another value', ['03/04/2026', '13/04/2026'], '2026-04-03', []],
    ['the property', ['03/04/2026'], '2026-04-03', note('day/month/year'), { date_format: 'day_month_year' }],
    ['the language', ['03/04/2026'], '2026-04-03', note('day/month/year'), {}, 'en-GB'],
    ['the language', ['05/05/2026', '03/04/2026'], '2026-05-05', note('month/day/year')],
  ])('take the order of day and month from %s', (_source, texts, first, notes, config, locale) => {
    expect(read(texts, config, locale)).toEqual({ first, notes });
  });

  // A day that does not exist must not roll over into the next month, as February 30 would into
  // March. A range with one unreadable end is dropped whole. The note says "Untitled" because the
  // schema has no title to name the row by.
  it.each(['13/13/2026', '2024-02-30', '2024-02-30T00:00:00.000Z', '2024-13-01', '2026-12-25 → soon', 'soon'])(
    'stay empty for %s',
    (text) =>
      expect(read([text])).toEqual({ first: undefined, notes: ['Unreadable values left empty: 1 in Due (Untitled)'] }),
  );
});
