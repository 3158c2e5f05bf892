import { Refusal } from './refusal';

/** Far more than nested blocks need, and far less than overflows a stack here or in the database. */
const MAX_DEPTH = 200;
/** More than the blocks of the longest page have. */
export const MAX_JSON_VALUES = 1_000_000;
/** The longest page, and so the longest text that anybody sends. */
export const MAX_PAGE_BYTES = 16 * 2 ** 20;

export const pageTooLong = () =>
  new Refusal(413, 'page_too_large', 'This page is longer than 16 MB and cannot be saved as a whole.');

const [QUOTE, BACKSLASH, COMMA, U] = [...'"\\,u'].map((sign) => sign.charCodeAt(0));
const [OPEN_LIST, CLOSE_LIST, OPEN_RECORD, CLOSE_RECORD] = [...'[]{}'].map((sign) => sign.charCodeAt(0));
const LONGEST_ESCAPE = '\\u0000'.length;

/** Refuses JSON that would overflow a stack or hold up the server if somebody parsed it. The text may come in pieces. */
export class JsonShape {
  values = 0;
  #depth = 0;
  #inString = false;
  #stringLength = 0;
  /** An escape sequence that the last piece may have cut in two. */
  #rest = '';

  constructor(private readonly maxValues = MAX_JSON_VALUES) {}

  add(piece: string): void {
    const text = this.#rest + piece;
    this.#rest = '';
    let { values } = this;
    let [depth, inString, length] = [this.#depth, this.#inString, this.#stringLength];
    for (let index = 0; index < text.length; index++) {
      const code = text.charCodeAt(index);
      if (inString) {
        length += 1;
        if (code === QUOTE) inString = false;
        else if (code === BACKSLASH) {
          if (index + LONGEST_ESCAPE > text.length) {
            this.#rest = text.slice(index);
            length -= 1;
            break;
          }
          index += text.charCodeAt(index + 1) === U ? LONGEST_ESCAPE - 1 : 1;
        }
      } else if (code === QUOTE) {
        inString = true;
        length = 0;
      } else if (code === COMMA) values++;
      else if (code === OPEN_LIST || code === OPEN_RECORD) {
        values++;
        if (++depth > MAX_DEPTH) {
          throw new Refusal(400, 'too_deep', `The request is nested more than ${MAX_DEPTH} levels deep.`);
        }
      } else if (code === CLOSE_LIST || code === CLOSE_RECORD) depth--;
    }
    if (values > this.maxValues) {
      const limit = this.maxValues.toLocaleString('en-US');
      throw new Refusal(413, 'too_large', `This is too much to send at once: the limit is ${limit} values.`);
    }
    // The quotation mark at the end was counted too.
    if (length > MAX_PAGE_BYTES + 1) throw pageTooLong();
    this.values = values;
    [this.#depth, this.#inString, this.#stringLength] = [depth, inString, length];
  }
}

/** Refuses such text where it may be JSON, and leaves any other text alone. */
export function checkJsonShape(text: string): void {
  if (/^\s*[[{]/.test(text)) new JsonShape().add(text);
}
