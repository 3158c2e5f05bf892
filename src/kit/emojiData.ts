import type { EmojiData } from 'frimousse';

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

/**
 * The picker's data, out of the files shipped with the application. A search lists its results by category, so the emoji
 * of exactly the wanted name gets a category of its own before the others.
 */
export async function loadEmojiData(search: string): Promise<EmojiData> {
  const wanted = search.trim().toLowerCase();
  const [{ default: emojis }, { default: messages }] = await Promise.all([
    import('emojibase-data/en/data.json'),
    import('emojibase-data/en/messages.json'),
  ]);
  return {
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
      const category = label.toLowerCase() === wanted ? BEST_MATCH : group;
      return [{ emoji, category, version, label: sentence(label), tags, skins: skinsOf(emoji, skins) }];
    }),
  };
}
