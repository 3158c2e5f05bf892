/*
 * Turns the query parameters of a table request into a tree of fields, conditions and orders, and
 * throws a TableFailure where a text breaks the grammar or a limit. Structured texts are wrapped
 * in a Reader, a cursor that the recursive functions share and push forward, so the order of their
 * calls is the grammar itself. Nesting is checked before each step down, totals once after the
 * last parameter. Names come out as plain text; nothing here compares them with a real table.
 */
import { checkJsonShape, JsonShape } from '../../http/jsonShape';
import { TableFailure } from './failure';

/** A column, or a value inside a JSON column: `properties->metadata->>is_template`. */
export interface Path {
  column: string;
  keys: { key: string; asText: boolean }[];
}

export type Field =
  | { kind: 'all' }
  | { kind: 'column'; path: Path; name: string | null; cast: string | null }
  | { kind: 'linked'; table: string; name: string | null; hint: string | null; required: boolean; fields: Field[] };

/**
 * A test with `in` fills list and leaves value empty; the other operators fill value and leave
 * list empty.
 */
export type Condition =
  | { kind: 'group'; any: boolean; negated: boolean; conditions: Condition[] }
  | { kind: 'test'; path: Path; operator: Operator; negated: boolean; value: string; list: string[] };

export interface Order {
  path: Path;
  /** The linked table whose column decides. */
  linked: string | null;
  descending: boolean;
  nulls: 'first' | 'last' | null;
}

export interface Request {
  fields: Field[];
  conditions: Condition[];
  orders: Order[];
  limit: number | null;
  offset: number;
  /** The same for linked tables, by the name under which they were selected. */
  linked: Map<string, Request>;
}

const OPERATORS = ['eq', 'neq', 'gt', 'gte', 'lt', 'lte', 'like', 'ilike', 'is', 'in', 'cs', 'cd'] as const;
export type Operator = (typeof OPERATORS)[number];
export const isPattern = (operator: Operator) => operator === 'like' || operator === 'ilike';

const malformed = (text: string, expected: string) =>
  new TableFailure(400, 'PGRST100', `failed to parse "${text}"`, `expected ${expected}`);

/** Far beyond what a client asks for. The work of planning and running a statement grows much faster than its text. */
const LIMITS = {
  depth: 8,
  'nested tables': 2,
  'linked tables': 6,
  columns: 100,
  conditions: 50,
  // Looking for a pattern or for JSON in a value of megabytes cannot be interrupted.
  patterns: 5,
  'JSON values in conditions': 100,
  orders: 16,
  'JSON keys': 10,
};

function checkLimit(kind: keyof typeof LIMITS, count: number): void {
  if (count <= LIMITS[kind]) return;
  throw new TableFailure(400, 'PGRST100', 'The request is too complex', `${kind}: at most ${LIMITS[kind]}`);
}

/**
 * A backslash is taken together with the character after it, so an escaped quote does not end the
 * text; the s flag lets line breaks in.
 */
const QUOTED = /(?:[^"\\]|\\.)*/s;
/** In a list, clients leave quotes inside an item as they are: only one before a comma or the bracket ends it. */
const QUOTED_ITEM = /(?:[^"\\]|\\.|"(?![,)]))*/s;

/** Reads a text from left to right. */
class Reader {
  #at = 0;
  constructor(readonly text: string) {}

  get ended(): boolean {
    return this.#at >= this.text.length;
  }

  take(token: string): boolean {
    if (!this.text.startsWith(token, this.#at)) return false;
    this.#at += token.length;
    return true;
  }

  expect(token: string): void {
    if (!this.take(token)) throw malformed(this.text, `"${token}" at position ${this.#at + 1}`);
  }

  /** Everything that the pattern matches here; possibly nothing. */
  match(pattern: RegExp): string {
    // Sticky makes the pattern match at the current position or not at all, instead of searching
    // ahead. The copy adds the y flag itself, so a pattern that already has it would throw.
    const sticky = new RegExp(pattern.source, `${pattern.flags}y`);
    sticky.lastIndex = this.#at;
    const found = sticky.exec(this.text)?.[0] ?? '';
    this.#at += found.length;
    return found;
  }

  sees(pattern: RegExp): boolean {
    const sticky = new RegExp(pattern.source, `${pattern.flags}y`);
    sticky.lastIndex = this.#at;
    return sticky.test(this.text);
  }

  /** A text in quotes, with backslashes before quotes and backslashes in it; null when none begins here. */
  quoted(text = QUOTED): string | null {
    if (!this.take('"')) return null;
    const inside = this.match(text);
    this.expect('"');
    return inside.replace(/\\(.)/gs, '$1');
  }

  name(): string {
    // An unquoted name stops before an arrow, but a lone hyphen stays part of it. Trimming allows
    // the blank after a comma, as in `id, made:created_at`.
    const name = this.quoted() ?? this.match(/(?:(?!->|::)[^,()."!:])+/).trim();
    if (name === '') throw malformed(this.text, `a name at position ${this.#at + 1}`);
    return name;
  }

  path(): Path {
    const path: Path = { column: this.name(), keys: [] };
    // Both properties move the cursor, so asText has to stand before key: after `->` a further `>`
    // is taken first, and only then the name.
    while (this.take('->')) path.keys.push({ asText: this.take('>'), key: this.name() });
    checkLimit('JSON keys', path.keys.length);
    return path;
  }

  rest(): string {
    const rest = this.text.slice(this.#at);
    this.#at = this.text.length;
    return rest;
  }
}

function readFields(reader: Reader, depth = 0): Field[] {
  // Depth 0 is the table itself, so with a limit of 2 a link inside a link passes and a third
  // level is refused before it is read.
  checkLimit('nested tables', depth);
  const fields: Field[] = [];
  do {
    if (reader.take('*')) fields.push({ kind: 'all' });
    else fields.push(readField(reader, depth));
  } while (reader.take(','));
  return fields;
}

function readField(reader: Reader, depth: number): Field {
  // Whether the first word is a new name or the column is known only after it: `made:created_at`
  // reads made, meets one colon and reads again, whereas `id::text` keeps id and leaves both
  // colons for the cast.
  let path = reader.path();
  let name: string | null = null;
  // One colon renames, two cast.
  if (path.keys.length === 0 && reader.match(/:(?!:)/)) {
    name = path.column;
    path = reader.path();
  }
  let hint: string | null = null;
  let required = false;
  while (reader.take('!')) {
    const word = reader.name();
    if (word === 'inner') required = true;
    else if (word !== 'left') hint = word;
  }
  if (reader.take('(')) {
    // Empty brackets are used up by take, and readFields gives at least one field, so a non-empty
    // result means that the closing bracket is still due.
    const fields = reader.take(')') ? [] : readFields(reader, depth + 1);
    if (fields.length > 0) reader.expect(')');
    return { kind: 'linked', table: path.column, name, hint, required, fields };
  }
  return { kind: 'column', path, name, cast: reader.take('::') ? reader.name() : null };
}

const isOperator = (word: string): word is Operator => OPERATORS.some((operator) => operator === word);

function readOperator(reader: Reader): { operator: Operator; negated: boolean } {
  const negated = reader.take('not.');
  const word = reader.match(/[a-z]+/);
  if (!isOperator(word)) throw malformed(reader.text, `one of the operators ${OPERATORS.join(', ')}`);
  reader.expect('.');
  return { operator: word, negated };
}

function readList(reader: Reader): string[] {
  reader.expect('(');
  const list: string[] = [];
  if (reader.take(')')) return list;
  // From `("Plan, "A" (new)",home)` this gets two items: the quotes around A are followed by a
  // letter and a blank, so only the one before the comma ends the first.
  do list.push(reader.quoted(QUOTED_ITEM) ?? reader.match(/[^,)]*/));
  while (reader.take(','));
  reader.expect(')');
  return list;
}

/** A JSON record or list inside a group of conditions, up to the bracket that closes it. */
function readBraces(reader: Reader): string {
  let text = '';
  let depth = 0;
  do {
    // Strings are taken whole, so a bracket inside one does not change the depth. An unclosed
    // string matches none of the three forms, nor does the end of the text, and both lead to the
    // failure below.
    const piece = reader.match(/"(?:[^"\\]|\\.)*"|[^{}[\]"]+|[{}[\]]/s);
    if (piece === '') throw malformed(reader.text, 'a closing bracket');
    if (piece === '{' || piece === '[') depth += 1;
    if (piece === '}' || piece === ']') depth -= 1;
    text += piece;
  } while (depth > 0);
  return text;
}

function readGroup(reader: Reader, any: boolean, negated: boolean, depth = 1): Condition {
  // Counting starts at 1 for the outermost group and the check precedes the reading, so the ninth
  // level is refused before the recursion goes on.
  checkLimit('depth', depth);
  const conditions: Condition[] = [];
  reader.expect('(');
  do conditions.push(readCondition(reader, depth));
  while (reader.take(','));
  reader.expect(')');
  return { kind: 'group', any, negated, conditions };
}

function readCondition(reader: Reader, depth: number): Condition {
  // The bracket is only looked at, not taken, since readGroup expects it; a column called `or`
  // followed by a dot is read as a column.
  const group = reader.match(/(?:not\.)?(?:and|or)(?=\()/);
  if (group) return readGroup(reader, group.endsWith('or'), group.startsWith('not.'), depth + 1);
  const path = reader.path();
  reader.expect('.');
  const { operator, negated } = readOperator(reader);
  if (operator === 'in') return { kind: 'test', path, operator, negated, value: '', list: readList(reader) };
  // Inside a group a bare value ends at a comma or bracket. JSON is tried first because it holds
  // commas of its own.
  const value = reader.sees(/[{[]/) ? readBraces(reader) : (reader.quoted() ?? reader.match(/[^,)]*/));
  return { kind: 'test', path, operator, negated, value, list: [] };
}

/** A top-level condition: the column path is the parameter's name, the test its value. */
function readTest(key: string, text: string): Condition {
  const keyReader = new Reader(key);
  const path = keyReader.path();
  if (!keyReader.ended) throw malformed(key, 'a column');
  const reader = new Reader(text);
  const { operator, negated } = readOperator(reader);
  if (operator === 'in') return { kind: 'test', path, operator, negated, value: '', list: readList(reader) };
  return { kind: 'test', path, operator, negated, value: reader.rest(), list: [] };
}

function readOrders(text: string): Order[] {
  const reader = new Reader(text);
  const orders: Order[] = [];
  do {
    let path = reader.path();
    let linked: string | null = null;
    // `page(properties->>title)` first reads page as if it were a column; the bracket shows that
    // it was the linked name.
    if (reader.take('(')) {
      linked = path.column;
      path = reader.path();
      reader.expect(')');
    }
    const order: Order = { path, linked, descending: false, nulls: null };
    while (reader.take('.')) {
      const word = reader.name();
      if (word === 'desc') order.descending = true;
      else if (word === 'nullsfirst') order.nulls = 'first';
      else if (word === 'nullslast') order.nulls = 'last';
      else if (word !== 'asc') throw malformed(text, 'asc, desc, nullsfirst or nullslast');
    }
    orders.push(order);
  } while (reader.take(','));
  if (!reader.ended) throw malformed(text, 'a comma');
  return orders;
}

function readCount(key: string, text: string): number {
  if (!/^\d{1,9}$/.test(text)) throw malformed(`${key}=${text}`, 'a whole number');
  return Number(text);
}

/**
 * A function rather than a constant, since readRequest changes the arrays and the map of a request
 * in place.
 */
const emptyRequest = (): Request => ({
  fields: [{ kind: 'all' }],
  conditions: [],
  orders: [],
  limit: null,
  offset: 0,
  linked: new Map(),
});

/**
 * A linked table stands in the result before its own fields and counts as a column too:
 * `page:blocks(id, properties)` gives three entries.
 */
const allFields = (fields: Field[]): Field[] =>
  fields.flatMap((field) => [field, ...(field.kind === 'linked' ? allFields(field.fields) : [])]);
export const allTests = (conditions: Condition[]): (Condition & { kind: 'test' })[] =>
  conditions.flatMap((condition) => (condition.kind === 'group' ? allTests(condition.conditions) : condition));

function checkSize(whole: Request): void {
  const requests = [whole, ...whole.linked.values()];
  const fields = allFields(whole.fields);
  const tests = requests.flatMap(({ conditions }) => allTests(conditions));
  checkLimit('columns', fields.length);
  checkLimit('linked tables', fields.filter(({ kind }) => kind === 'linked').length);
  checkLimit('conditions', tests.length);
  checkLimit('orders', requests.flatMap(({ orders }) => orders).length);
  checkLimit('patterns', tests.filter(({ operator }) => isPattern(operator)).length);
  // One object gathers the JSON of the containment tests, so the limit holds for their sum and not
  // for each test.
  const json = new JsonShape();
  for (const { operator, value, list } of tests) {
    if (operator === 'cs' || operator === 'cd') json.add(value);
    else for (const text of [value, ...list]) checkJsonShape(text);
  }
  checkLimit('JSON values in conditions', json.values);
}

/** Keys that say what to do with the rows rather than which rows are meant. */
const SETTINGS = new Set(['columns', 'on_conflict']);

/** What the query part of an address asks for; each key may come several times, and then all of them hold. */
export function readRequest(query: URLSearchParams): Request {
  const whole = emptyRequest();
  for (const [key, text] of query) {
    if (SETTINGS.has(key)) continue;
    // `page.properties->>title` splits into page and the path. A dot after an arrow or a quote
    // does not split, since the first part may hold neither `>` nor a quote.
    const [, link, rest = key] = /^([^.>"]+)\.(.+)$/s.exec(key) ?? [];
    let request = whole;
    let name = key;
    // `not.and` and `not.or` look like a link called not, so that word is kept out.
    if (link && link !== 'not') {
      request = whole.linked.get(link) ?? emptyRequest();
      whole.linked.set(link, request);
      name = rest;
    }
    // Conditions add up over repeated keys, while a later select, order, limit or offset replaces
    // the earlier one.
    if (name === 'select') {
      const reader = new Reader(text);
      request.fields = text.trim() === '' ? [{ kind: 'all' }] : readFields(reader);
      if (!reader.ended) throw malformed(text, 'a comma');
    } else if (name === 'order') request.orders = readOrders(text);
    else if (name === 'limit') request.limit = readCount(name, text);
    else if (name === 'offset') request.offset = readCount(name, text);
    else if (/^(not\.)?(and|or)$/.test(name)) {
      const reader = new Reader(text);
      request.conditions.push(readGroup(reader, name.endsWith('or'), name.startsWith('not.')));
      if (!reader.ended) throw malformed(text, 'one group');
    } else request.conditions.push(readTest(name, text));
  }
  checkSize(whole);
  return whole;
}
