import { mergePageChildrenIntoContent } from '../../src/shared/pageRecords';
import type { PageRecord } from '../../src/shared/records';
import { runsToText } from '../../src/shared/textRuns';
import type { Person } from '../fixtures';

/** A letter for the window in which it was typed, a number, and an end by which a torn word is recognized. */
const WORD = /[a-z]\d+z/g;

/** Where words are typed: a field of a page or row, as in `text`, `title` or `note`. */
export interface Place {
  id: string;
  field: string;
  label: string;
}

const wordsOf = (text: string): string[] => text.match(WORD) ?? [];

/** What the server holds of a page or row, by field. */
export async function readStored(person: Person, id: string): Promise<Record<string, string>> {
  const loaded = await person.api<PageRecord>(`/v1/pages/${id}?include=children`);
  const { content, title, metadata } = mergePageChildrenIntoContent(loaded, loaded.children);
  const blocks: { children?: unknown }[] = JSON.parse(content || '[]');
  const values = Object.entries(metadata ?? {}).filter(([, value]) => typeof value === 'string');
  return { ...Object.fromEntries(values), title, text: blocks.map(({ children }) => runsToText(children)).join('\n') };
}

/** Which words must stand in one place, and in which order. */
class WordsOfPlace {
  readonly words = new Set<string>();
  /** Words of which only the beginning may have got there. */
  readonly cut: string[] = [];
  /** The order in which somebody saw the words after typing one of them. */
  readonly orders: string[][] = [];

  constructor(readonly place: Place) {}

  judge(text: string): string[] {
    const found = wordsOf(text);
    const count = (word: string) => found.filter((other) => other === word).length;
    const problems = [...this.words].flatMap((word) => {
      if (count(word) === 1) return [];
      return [count(word) === 0 ? `${word} is lost` : `${word} stands ${count(word)} times`];
    });
    const strangers = new Set(found.filter((word) => !this.words.has(word) && !this.cut.includes(word)));
    for (const word of strangers) problems.push(`${word} does not belong there`);
    const rest = text.replace(WORD, '').replace(/[\s\uFEFF]+/g, '');
    if (rest !== '' && !this.cut.some((word) => word.startsWith(rest))) problems.push(`"${rest}" is left over`);
    for (const order of problems.length > 0 ? [] : this.orders) {
      const wanted = order.filter((word) => this.words.has(word));
      const actual = found.filter((word) => wanted.includes(word));
      if (actual.join() !== wanted.join()) return [`${actual.join(' ')} should stand as ${wanted.join(' ')}`];
    }
    return problems;
  }
}

/** Everything that was typed on a day, and where it must stand. */
export class TypedWords {
  readonly #places = new Map<string, WordsOfPlace>();

  #find(place: Place): WordsOfPlace {
    const key = `${place.id} ${place.field}`;
    const found = this.#places.get(key) ?? new WordsOfPlace(place);
    this.#places.set(key, found);
    return found;
  }

  /** Takes over what stands in a place before the day begins. */
  begin(place: Place, text: string): void {
    for (const word of wordsOf(text)) this.#find(place).words.add(word);
  }

  add(place: Place, word: string, shown: string): void {
    const { words, orders } = this.#find(place);
    words.add(word);
    orders.push(wordsOf(shown));
  }

  cut(place: Place, word: string): void {
    this.#find(place).cut.push(word);
  }

  remove(place: Place, word: string): void {
    this.#find(place).words.delete(word);
  }

  /** What is wrong in a place that reads like this. */
  judge(place: Place, text: string): string[] {
    return this.#find(place)
      .judge(text)
      .map((problem) => `${place.label}: ${problem}`);
  }

  get places(): Place[] {
    return [...this.#places.values()].map(({ place }) => place);
  }
}
