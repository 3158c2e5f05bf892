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
  Link,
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

const ICONS: Readonly<Record<string, LucideIcon>> = {
  text: Type,
  'heading-1': Heading1,
  'heading-2': Heading2,
  'heading-3': Heading3,
  'bulleted-list': List,
  'numbered-list': ListOrdered,
  'to-do': SquareCheck,
  toggle: SquareChevronRight,
  code: Code,
  callout: Lightbulb,
  divider: Minus,
  image: Image,
  file: Paperclip,
  embed: PanelTop,
  database: Table2,
  database_page: Table2,
  templates: LayoutTemplate,
  'page-link': FileText,
  'synced-block': RefreshCw,
};

/** The picture of a slash command, by its id. */
export function CommandIcon({ id, size = 18 }: { id: string; size?: number }) {
  const Icon = ICONS[id] ?? (id.startsWith('ai-') ? Bot : Link);
  return <Icon aria-hidden size={size} strokeWidth={1.75} />;
}
