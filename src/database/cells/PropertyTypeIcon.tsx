/*
 * Maps a property's type to its icon and draws it hidden from screen readers, so the type has to
 * be named by text nearby.
 */
import {
  AtSign,
  CalendarDays,
  CircleDot,
  Clock,
  Hash,
  History,
  IdCard,
  Link2,
  ListChecks,
  type LucideIcon,
  MapPin,
  MousePointerClick,
  MoveUpRight,
  Paperclip,
  Phone,
  Sigma,
  SquareCheck,
  SquareFunction,
  Tags,
  Text,
  Type,
  UserPen,
  UserRound,
  Users,
} from 'lucide-react';
import type { KnownPropertyType, PropertyType } from '../../shared/databaseTypes';
import { lookupTable } from '../../shared/objects';
import { normalizePropertyType } from '../engine/values/propertyTypes';

/**
 * Some types share an icon, as `text` and `rich_text` do, so an icon alone does not identify a
 * type.
 */
const ICONS = lookupTable<KnownPropertyType, LucideIcon>({
  title: Type,
  text: Text,
  rich_text: Text,
  number: Hash,
  checkbox: SquareCheck,
  button: MousePointerClick,
  unique_id: IdCard,
  place: MapPin,
  select: CircleDot,
  multi_select: Tags,
  status: ListChecks,
  date: CalendarDays,
  people: Users,
  files: Paperclip,
  url: Link2,
  email: AtSign,
  phone_number: Phone,
  formula: SquareFunction,
  relation: MoveUpRight,
  rollup: Sigma,
  created_time: Clock,
  created_by: UserRound,
  last_edited_time: History,
  last_edited_by: UserPen,
});

/**
 * The type is normalized before the lookup, and one without an entry gets the `Text` icon, so
 * there is always a component to render.
 */
const getPropertyTypeIcon = (type: PropertyType): LucideIcon => ICONS[normalizePropertyType(type)] ?? Text;

/** The icon of a property's type, in the color of the text beside it. */
export function PropertyTypeIcon({ type, size = 14 }: { type: PropertyType; size?: number }) {
  // Capitalized because JSX takes a lowercase tag for an HTML element.
  const Icon = getPropertyTypeIcon(type);
  return <Icon size={size} aria-hidden />;
}
