import { type Cell, distinctNames, type Table, type TableRow } from '../databases/table';
import { attribute, childElements, type Element, find, findAll, hasClass, idOf, isElement, textOf } from './dom';

/** The types that the icons over the columns stand for, under the names that a row's page uses. */
const ICON_TYPES = new Map(
  Object.entries({
    typesText: 'text',
    typesNumber: 'number',
    typesSelect: 'select',
    typesMultipleSelect: 'multi_select',
    typesStatus: 'status',
    typesDate: 'date',
    typesCheckbox: 'checkbox',
    typesUrl: 'url',
    typesEmail: 'email',
    typesPhoneNumber: 'phone_number',
    typesPerson: 'person',
    typesCreatedBy: 'created_by',
    typesLastEditedBy: 'last_edited_by',
    typesCreatedAt: 'created_time',
    typesLastEditedAt: 'last_edited_time',
    typesFile: 'file',
    typesRelation: 'relation',
  }),
);

/** A person without a picture has the first letter of the name in its place. */
const nameOf = (person: Element) =>
  textOf(person)
    .slice(textOf(find(person, '.icon')).length)
    .replace(/^@/, '')
    .trim();

function readCell(cell: Element, folder: string): Cell {
  // A rollup can list several.
  const boxes = findAll(cell, '.checkbox').map((box) => (hasClass(box, 'checkbox-on') ? 'Yes' : 'No'));
  if (boxes.length > 0) return { text: boxes.join(', '), folder };
  const options = [...findAll(cell, '.selected-value'), ...findAll(cell, '.status-value')].map((option) => ({
    name: textOf(option).trim(),
    color: /select-value-color-([a-z]+)/.exec(attribute(option, 'class'))?.[1] ?? 'default',
  }));
  if (options.length > 0) return { text: options.map(({ name }) => name).join(', '), options, folder };
  const text = textOf(cell).trim();
  const users = findAll(cell, '.user');
  const isOnlyPeople =
    users.length > 0 && users.map(textOf).join('').replace(/[\s,]/g, '') === text.replace(/[\s,]/g, '');
  if (isOnlyPeople) return { text: users.map(nameOf).join(', '), people: users.map(nameOf), folder };
  const links = findAll(cell, 'a').map((link) => ({ href: attribute(link, 'href'), text: textOf(link).trim() }));
  return { text: find(cell, 'time') ? text.replace(/^@/, '') : text, ...(links.length > 0 && { links }), folder };
}

const titleOf = (cell: Element | undefined) =>
  textOf(cell)
    .slice(textOf(find(cell, 'span.icon')).length)
    .trim();

/** The id of a view in a page's text. One that has none is known by its first row. */
export function inlineViewId(view: Element): string {
  const firstRow = findAll(view, 'tr').map(idOf).find(Boolean);
  return idOf(view) || (firstRow ? `view:${firstRow}` : '');
}

export function textBesideTables(page: Element | undefined): string {
  const beside = (element: Element | undefined): string[] =>
    (element?.childNodes ?? []).flatMap((node) => {
      if (isElement(node) && hasClass(node, 'collection-content')) return [];
      return isElement(node) && find(node, '.collection-content') ? beside(node) : textOf(node).trim() || [];
    });
  return beside(find(page, '.page-body')).join('\n');
}

/** A `table.collection-content`: every kind of view arrives as one. */
export function readCollectionTable(table: Element, folder: string): Table {
  const heads = findAll(find(table, 'thead'), 'th');
  const names = distinctNames(heads.map(titleOf));
  const lines = findAll(find(table, 'tbody'), 'tr');
  const iconOf = (head: Element | undefined) => attribute(find(head, 'svg'), 'class');
  const titleAt = Math.max(
    0,
    childElements(lines[0]).findIndex((cell) => attribute(cell, 'class') === 'cell-title'),
    heads.findIndex((head) => iconOf(head) === 'typesTitle'),
  );
  const others = names.flatMap((name, at) => (at === titleAt ? [] : [{ name, at }]));
  const rows = lines.map((line): TableRow => {
    const cells = childElements(line);
    const values = others.flatMap(({ name, at }) => (cells[at] ? [[name, readCell(cells[at], folder)] as const] : []));
    return { id: idOf(line) || null, title: titleOf(cells[titleAt]), cells: new Map(values) };
  });
  const columns = new Map(others.map(({ name, at }) => [name, ICON_TYPES.get(iconOf(heads[at]))]));
  return { titleName: names[titleAt] ?? 'Name', columns, rows };
}

/** The values under the title of a row's page, also those that its database's view hides. */
export function readRowProperties(
  page: Element | undefined,
  folder: string,
): Pick<Table, 'columns'> & Pick<TableRow, 'cells'> {
  const lines = findAll(find(find(page, 'header'), 'table.properties'), 'tr');
  const names = distinctNames(lines.map((line) => titleOf(find(line, 'th'))));
  const columns: Table['columns'] = new Map();
  const cells: TableRow['cells'] = new Map();
  for (const [at, line] of lines.entries()) {
    const [name, value] = [names[at], find(line, 'td')];
    if (!name || !value) continue;
    columns.set(name, /property-row-(\w+)/.exec(attribute(line, 'class'))?.[1]);
    cells.set(name, readCell(value, folder));
  }
  return { columns, cells };
}
