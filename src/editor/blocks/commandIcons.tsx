/*
 * Draws the icon of a slash command, with one shared icon for the AI operations and a table for
 * the other commands.
 */
import {
  Bot,
  Code,
  FileText,
  Heading1,
  Heading2,
  Heading3,
  Image,
  LayoutTemplate,
  Lightbulb,
  List,
  ListOrdered,
  type LucideIcon,
  Minus,
  PanelTop,
  Paperclip,
  RefreshCw,
  SquareCheck,
  SquareChevronRight,
  Table2,
  Type,
} from 'lucide-react';
import { isPageAiOperation, type PageAiOperation } from '../../shared/pageAiOperations';
import type { SlashCommandItem } from '../model/slashCommands';

/**
 * The key type covers each command id that is not an AI operation, so a new command without an
 * icon fails to compile.
 */
const ICONS: Readonly<Record<Exclude<SlashCommandItem['id'], PageAiOperation>, LucideIcon>> = {
  paragraph: Type,
  'heading-1': Heading1,
  'heading-2': Heading2,
  'heading-3': Heading3,
  'bulleted-list': List,
  'numbered-list': ListOrdered,
  to_do: SquareCheck,
  toggle: SquareChevronRight,
  code: Code,
  callout: Lightbulb,
  divider: Minus,
  image: Image,
  file: Paperclip,
  embed: PanelTop,
  database: Table2,
  create_page: Table2,
  template_gallery: LayoutTemplate,
  page_link: FileText,
  synced_block: RefreshCw,
};

/** The picture of a slash command. */
export function CommandIcon({ id, size = 18 }: { id: SlashCommandItem['id']; size?: number }) {
  // The AI check comes first because those ids have no entry in the table, and React cannot render
  // an undefined component.
  const Icon = isPageAiOperation(id) ? Bot : ICONS[id];
  return <Icon aria-hidden size={size} strokeWidth={1.75} />;
}
