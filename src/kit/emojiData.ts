import type { EmojiData } from 'frimousse';

/** Emoji of later versions show as empty boxes on systems of the last years. */
const NEWEST_VERSION = 15.1;
const COMPONENTS = 2;

const sentence = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** The picker's data, out of the files shipped with the application. */
export async function loadEmojiData(): Promise<EmojiData> {
  const [{ default: emojis }, { default: messages }] = await Promise.all([
    import('emojibase-data/en/data.json'),
    import('emojibase-data/en/messages.json'),
  ]);
  return {
    locale: 'en',
    skinTones: { light: '🏻', 'medium-light': '🏼', medium: '🏽', 'medium-dark': '🏾', dark: '🏿' },
    categories: messages.groups
      .filter((group) => group.order !== COMPONENTS)
      .map((group) => ({ index: group.order, label: sentence(group.message) })),
    emojis: emojis.flatMap(({ emoji, group, label, tags = [], version }) =>
      group === undefined || group === COMPONENTS || version > NEWEST_VERSION
        ? []
        : [{ emoji, category: group, version, label: sentence(label), tags }],
    ),
  };
}
