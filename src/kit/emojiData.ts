import type { EmojiData } from 'frimousse';
import { loadWhenOnline } from './lazyComponent';

/** Emoji of later versions show as empty boxes on systems of the last years. */
const NEWEST_VERSION = 15.1;
const COMPONENTS = 2;
const BEST_MATCH = -1;

const sentence = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

type Skins = EmojiData['emojis'][number]['skins'];

/** An emoji in each skin tone. Those of two people can have two, which the picker does not offer. */
function skinsOf(emoji: string, variants: readonly { emoji: string; tone?: unknown }[] | undefined): Skins {
  if (!variants) return undefined;
  const inTone = (tone: number) => variants.find((variant) => variant.tone === tone)?.emoji ?? emoji;
  return { light: inTone(1), 'medium-light': inTone(2), medium: inTone(3), 'medium-dark': inTone(4), dark: inTone(5) };
}

let loaded: EmojiData | undefined;

/** The picker's data, out of the files shipped with the application. */
async function loadAll(): Promise<EmojiData> {
  const [{ default: emojis }, { default: messages }] = await loadWhenOnline(() =>
    Promise.all([import('emojibase-data/en/data.json'), import('emojibase-data/en/messages.json')]),
  );
  loaded ??= {
    locale: 'en',
    skinTones: { light: '🏻', 'medium-light': '🏼', medium: '🏽', 'medium-dark': '🏾', dark: '🏿' },
    categories: [
      { index: BEST_MATCH, label: 'Best match' },
      ...messages.groups
        .filter((group) => group.order !== COMPONENTS)
        .map((group) => ({ index: group.order, label: sentence(group.message) })),
    ],
    emojis: emojis.flatMap(({ emoji, group, label, tags = [], version, skins }) => {
      if (group === undefined || group === COMPONENTS || version > NEWEST_VERSION) return [];
      return [{ emoji, category: group, version, label: sentence(label), tags, skins: skinsOf(emoji, skins) }];
    }),
  };
  return loaded;
}

type Emoji = EmojiData['emojis'][number];

/** How well an emoji's name, or else its other words, answer a search. */
function rateMatch({ label, tags }: Emoji, search: string): number {
  const rate = (text: string) => {
    const words = text.toLowerCase();
    return words === search ? 3 : words.startsWith(search) ? 2 : words.includes(search) ? 1 : 0;
  };
  return rate(label) * 10 || Math.max(0, ...tags.map(rate));
}

/** The emoji that leads the results of a search, and that Enter chooses. */
export async function findBestMatch(search: string): Promise<Emoji | undefined> {
  const sought = search.trim().toLowerCase();
  const { emojis } = await loadAll();
  if (sought === '') return undefined;
  let [best, bestRate]: [Emoji | undefined, number] = [undefined, 0];
  for (const emoji of emojis) {
    const rate = rateMatch(emoji, sought);
    if (rate > bestRate) [best, bestRate] = [emoji, rate];
  }
  return best;
}

/** A search lists its results by category, so the best match gets a category of its own before the others. */
export async function loadEmojiData(bestMatch?: string): Promise<EmojiData> {
  const data = await loadAll();
  if (!bestMatch) return data;
  const emojis = data.emojis.map((entry) => (entry.emoji === bestMatch ? { ...entry, category: BEST_MATCH } : entry));
  return { ...data, emojis };
}
