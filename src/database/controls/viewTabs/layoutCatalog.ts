/*
 * Describes the view layouts with name, icon and description, and groups them into lists for
 * adding, duplicating and switching views. The lists share the same entries, differing in order
 * and in which layouts they hold.
 */
import type { ViewType } from '../../../shared/databaseTypes';

export interface LayoutChoice {
  type: ViewType;
  name: string;
  icon: string;
  description: string;
}

/**
 * Without a description the name supplies one: 'Board' gives "Board view".
 */
const choice = (type: ViewType, name: string, icon: string, description = `${name} view`): LayoutChoice => ({
  type,
  name,
  icon,
  description,
});

const TABLE = choice('table', 'Table', '📋', 'Classic table view');
const BOARD = choice('board', 'Board', '📌');
const GALLERY = choice('gallery', 'Gallery', '🖼️');
const LIST = choice('list', 'List', '📝');
const FEED = choice('feed', 'Feed', '📰');
const TIMELINE = choice('timeline', 'Timeline', '📅');
const CALENDAR = choice('calendar', 'Calendar', '🗓️');
const DASHBOARD = choice('dashboard', 'Dashboard', '📊');
const FORM = choice('form', 'Form', '🧾');
const MAP = choice('map', 'Map', '📍');

/**
 * The spreads make copies with another icon, so the shared calendar and form entries keep theirs
 * in the other lists.
 */
export const ADD_VIEW_LAYOUTS: readonly LayoutChoice[] = [
  TABLE,
  BOARD,
  GALLERY,
  LIST,
  FEED,
  { ...CALENDAR, icon: '📅' },
  choice('timeline', 'Gantt / Timeline', '📊', 'Gantt-style timeline view for date ranges and dependencies'),
  choice('chart', 'Chart', '📈'),
  DASHBOARD,
  MAP,
  { ...FORM, icon: '📝' },
];

/**
 * Chart and form are not among these, though both can be added as new views.
 */
export const DUPLICATE_AS_LAYOUTS = [TABLE, BOARD, TIMELINE, CALENDAR, GALLERY, LIST, FEED, DASHBOARD, MAP];

/** The layouts that an existing view can switch to. */
export const SWITCH_LAYOUTS: readonly LayoutChoice[] = [
  TABLE,
  BOARD,
  TIMELINE,
  CALENDAR,
  GALLERY,
  DASHBOARD,
  MAP,
  LIST,
  FEED,
  FORM,
];
