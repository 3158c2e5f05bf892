/*
 * Turns stored template records into flat cards, and narrows a list of them by search text and
 * category. For wording and cover, a showcase entry found by title comes first, then the record's
 * own metadata or cover, then a fixed text, an empty list or null.
 */
import type { TemplateRecord } from '../data/templates/TemplateService';
import { asRecord, nonEmptyText } from '../shared/json';
import { extractTitleFromProperties } from '../shared/titles';
import { TEMPLATE_SHOWCASE } from './showcase';

/** What the gallery shows of a template. */
export interface TemplateCardData {
  id: string;
  type: string;
  title: string;
  /** An emoji or a picture's address. */
  icon: string;
  cover: string | null;
  description: string;
  category: string;
  tags: string[];
  starterNotes: string[];
  highlights: string[];
  isDefault: boolean;
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((entry) => typeof entry === 'string') : [];

/**
 * Only an image cover is unwrapped to its value; otherwise the cover itself goes to nonEmptyText,
 * which lets a plain string serve as the address.
 */
function coverPicture(cover: unknown): string | null {
  const { type, value } = asRecord(cover);
  return nonEmptyText(type === 'image' ? value : cover);
}

export function toTemplateCard({ id, type, properties }: TemplateRecord): TemplateCardData {
  const title = extractTitleFromProperties(properties);
  const metadata = asRecord(properties.metadata);
  const showcase = TEMPLATE_SHOWCASE.get(title);
  return {
    id,
    type,
    title,
    icon: nonEmptyText(properties.icon) ?? '📄',
    cover: showcase?.cover ?? coverPicture(properties.cover),
    description:
      showcase?.heroBody ?? nonEmptyText(metadata.description) ?? 'A ready-to-use template to get you started quickly.',
    category: showcase?.category ?? nonEmptyText(metadata.category) ?? 'General',
    tags: showcase?.tags ?? texts(metadata.tags),
    starterNotes: showcase?.starterData ?? texts(metadata.starter_data),
    highlights: showcase?.highlights ?? texts(metadata.preview_blocks),
    isDefault: metadata.is_default === true,
  };
}

/**
 * Both tests must pass, and both ignore case: 'WEEK' finds a card tagged 'week'. An empty search
 * is contained in every title, so it keeps the whole category, and only the exact word 'All' lifts
 * the category test.
 */
export function filterTemplateCards(cards: readonly TemplateCardData[], search: string, category: string) {
  const wanted = search.toLowerCase();
  return cards.filter(
    (card) =>
      [card.title, card.description, ...card.tags].some((text) => text.toLowerCase().includes(wanted)) &&
      (category === 'All' || card.category.toLowerCase() === category.toLowerCase()),
  );
}
