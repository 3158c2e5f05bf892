/*
 * Holds two sources, both keyed by title, for drawing a template. TEMPLATE_SHOWCASE gives a cover
 * and wording that toTemplateCard prefers to what the template's record stores, while LOOKS feeds
 * the maps behind templateGradient and templateIcon. The two lists are independent: a title may be
 * in LOOKS alone, and one that is not in LOOKS still gets a grey gradient and a plain file icon.
 */
import {
  BookOpen,
  Briefcase,
  CalendarDays,
  Compass,
  FileText,
  GraduationCap,
  Handshake,
  type LucideIcon,
  Megaphone,
  NotebookPen,
  Sprout,
  Wallet,
} from 'lucide-react';

/* How the cards of the built-in templates look, by exact title. */

export interface TemplateShowcaseEntry {
  cover: string;
  heroBody: string;
  category: string;
  tags: string[];
  starterData: string[];
  highlights: string[];
}

/**
 * Shapes are drawn on a 320 by 120 canvas and take the ground colour from the group around them
 * unless they set their own fill. Base64 keeps the # of the colours and the quotes from breaking
 * the address. As btoa throws on characters beyond Latin-1, the markup has to stay within them.
 */
function picture(sky: string, ground: string, shapes: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 120"><rect width="320" height="120" fill="${sky}"/><g fill="${ground}">${shapes}</g></svg>`;
  return `data:image/svg+xml;base64,${btoa(svg)}`;
}

/**
 * The path starts at the lower left, rises to y 84, curves through 150,78 to 320,50 and drops 70
 * to the bottom edge at 120, so the hills span the full width.
 */
const HILLS = picture(
  '#5b7fd6',
  '#3b5bb0',
  '<path d="M0 120V84q70-44 150-6t170-28v70z"/><circle cx="264" cy="28" r="14"/>',
);
const STEPS = picture('#3f9c80', '#2b7a62', '<path d="M150 120V92h40V68h40V44h40V20h50v100z"/>');
const RINGS = picture('#c98449', '#a96632', '<circle cx="270" cy="96" r="70"/><circle cx="170" cy="8" r="26"/>');

export const TEMPLATE_SHOWCASE: ReadonlyMap<string, TemplateShowcaseEntry> = new Map([
  [
    'Weekly Planner',
    {
      cover: HILLS,
      heroBody: 'Three priorities, a plan for each day and a look back on Friday.',
      category: 'Productivity',
      tags: ['planning', 'week', 'tasks'],
      starterData: ['3 priorities', '5 weekdays', '1 review'],
      highlights: ['Priorities to tick off', 'A line for each day', 'A closing question'],
    },
  ],
  [
    'Project Plan',
    {
      cover: HILLS,
      heroBody: 'The goal of a project, its steps and what could get in the way.',
      category: 'Productivity',
      tags: ['project', 'goals', 'planning'],
      starterData: ['Goal', 'Steps', 'Risks'],
      highlights: ['Starts with the goal', 'Names the risks early', 'Fits on one page'],
    },
  ],
  [
    'Class Notes',
    {
      cover: RINGS,
      heroBody: 'Notes, questions and a summary for one lesson.',
      category: 'Students',
      tags: ['school', 'notes', 'lesson'],
      starterData: ['Notes', 'Questions', 'Summary'],
      highlights: ['One page for each lesson', 'Open questions kept apart', 'A summary to revise from'],
    },
  ],
  [
    'Monthly Budget',
    {
      cover: STEPS,
      heroBody: 'Income, fixed costs and what is left to spend or to save.',
      category: 'Finance',
      tags: ['money', 'budget', 'month'],
      starterData: ['Income', 'Fixed costs', 'Savings'],
      highlights: ['A month at a glance', 'Fixed costs listed once', 'Room for savings'],
    },
  ],
  [
    'Meeting Notes',
    {
      cover: HILLS,
      heroBody: 'Who met, what was decided and who does what next.',
      category: 'Business',
      tags: ['meeting', 'notes', 'decisions'],
      starterData: ['Attendees', 'Decisions', 'Next steps'],
      highlights: ['Decisions in one place', 'Next steps to tick off', 'Quick to fill in'],
    },
  ],
]);

/**
 * The colour name becomes part of a CSS variable: 'blue' reads --editor-color-blue-background, so
 * a new name needs a variable of that form.
 */
const gradient = (color: string) =>
  `linear-gradient(135deg, var(--editor-color-${color}-background), var(--surface-sunken))`;

/**
 * Should a title appear twice, the later row wins in both maps. Study Plan has a row here but no
 * showcase entry, so its wording comes from its record.
 */
const LOOKS: ReadonlyArray<[title: string, color: string, icon: LucideIcon]> = [
  ['Weekly Planner', 'blue', CalendarDays],
  ['Project Plan', 'blue', Compass],
  ['Class Notes', 'orange', GraduationCap],
  ['Study Plan', 'yellow', BookOpen],
  ['Monthly Budget', 'teal', Wallet],
  ['Content Calendar', 'pink', Megaphone],
  ['Meeting Notes', 'purple', Handshake],
  ['Client Overview', 'brown', Briefcase],
  ['Habit Tracker', 'teal', Sprout],
  ['Daily Journal', 'purple', NotebookPen],
];

const TEMPLATE_GRADIENTS = new Map(LOOKS.map(([title, color]) => [title, gradient(color)]));
const TEMPLATE_ICONS = new Map(LOOKS.map(([title, , icon]) => [title, icon]));

export const templateGradient = (title: string): string => TEMPLATE_GRADIENTS.get(title) ?? gradient('gray');
export const templateIcon = (title: string): LucideIcon => TEMPLATE_ICONS.get(title) ?? FileText;
