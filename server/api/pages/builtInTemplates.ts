/*
 * Holds ready-made page templates as plain text and turns one of them into editor blocks. Each
 * line of a template's text becomes one block: the mark at its start picks the type from
 * LINE_TYPES and is cut off, and the remainder becomes the block's text. The templates are
 * constant data that every call reads, while the blocks are built anew each time.
 */
import { generateUuid } from '../../../src/shared/ids';
import type { EditorBlock } from '../../../src/shared/records';

/**
 * Everything but `text` describes the template; builtInBlocks reads `text` alone. A new category
 * has to be added to the union here before a template can use it.
 */
interface BuiltInTemplate {
  id: string;
  title: string;
  icon: string;
  category: 'Productivity' | 'Students' | 'Finance' | 'Content' | 'Business' | 'Health';
  description: string;
  tags: string[];
  /** The page, a block a line: "# " and "## " head it, "- " and "1. " list, "[] " is to be done, "> " quotes. */
  text: string;
}

/**
 * The texts begin right behind the backtick and flush left for a reason: a line break there would
 * add an empty paragraph, and an indented mark would not be recognised. The Weekly Planner has 13
 * lines and so gives 13 blocks.
 */
export const BUILT_IN_TEMPLATES: readonly BuiltInTemplate[] = [
  {
    id: 'template-weekly-planner',
    title: 'Weekly Planner',
    icon: '🗓️',
    category: 'Productivity',
    description: 'Three priorities, a plan for each day and a look back on Friday.',
    tags: ['planning', 'week', 'tasks'],
    text: `# This week matters because
## Three priorities
[] First
[] Second
[] Third
## Monday to Friday
- Monday:
- Tuesday:
- Wednesday:
- Thursday:
- Friday:
## Looking back
> What went well, and what moves to next week?`,
  },
  {
    id: 'template-project-plan',
    title: 'Project Plan',
    icon: '🧭',
    category: 'Productivity',
    description: 'The goal of a project, its steps and what could get in the way.',
    tags: ['project', 'goals', 'risks'],
    text: `## Goal
## Done means
[] Result one
[] Result two
## Steps
1. Find out
2. Try out
3. Finish
## Risks
- `,
  },
  {
    id: 'template-class-notes',
    title: 'Class Notes',
    icon: '🎓',
    category: 'Students',
    description: 'Notes, questions and a summary for one lesson.',
    tags: ['study', 'notes', 'lesson'],
    text: `## Topic
## Notes
-
## Questions
-
## Summary in my own words
> `,
  },
  {
    id: 'template-study-plan',
    title: 'Study Plan',
    icon: '📚',
    category: 'Students',
    description: 'Topics of an exam in the order in which you learn them.',
    tags: ['exam', 'study', 'schedule'],
    text: `## Exam and date
## Topics
[] Topic one
[] Topic two
[] Topic three
## Repeat
- After one day:
- After one week:`,
  },
  {
    id: 'template-monthly-budget',
    title: 'Monthly Budget',
    icon: '💶',
    category: 'Finance',
    description: 'Income, fixed costs and what is left to spend or to save.',
    tags: ['money', 'month', 'saving'],
    text: `## Income
- Salary:
## Fixed costs
- Rent:
- Insurance:
- Subscriptions:
## Everything else
- Food:
- Going out:
## Saved this month`,
  },
  {
    id: 'template-content-calendar',
    title: 'Content Calendar',
    icon: '📣',
    category: 'Content',
    description: 'Ideas, drafts and dates of what you publish.',
    tags: ['writing', 'publishing', 'ideas'],
    text: `## Ideas
-
## In the works
[] Draft
[] Pictures
[] Review
## To be published
- Date, place, title`,
  },
  {
    id: 'template-meeting-notes',
    title: 'Meeting Notes',
    icon: '🤝',
    category: 'Business',
    description: 'Who met, what was decided and who does what next.',
    tags: ['meeting', 'decisions', 'actions'],
    text: `## Date and people
## On the agenda
1.
## Decisions
-
## Next steps
[] Who does what until when`,
  },
  {
    id: 'template-client-overview',
    title: 'Client Overview',
    icon: '💼',
    category: 'Business',
    description: 'One page for everything about a client.',
    tags: ['client', 'contacts', 'work'],
    text: `## Contacts
-
## What they need
## Agreed
-
## Open
[] `,
  },
  {
    id: 'template-habit-tracker',
    title: 'Habit Tracker',
    icon: '🌱',
    category: 'Health',
    description: 'A few small habits and a week to tick them off.',
    tags: ['habits', 'routine', 'week'],
    text: `## Why I do this
## Every day
[] Move for 30 minutes
[] Drink enough water
[] Be in bed on time
## How the week felt
> `,
  },
  {
    id: 'template-daily-journal',
    title: 'Daily Journal',
    icon: '📝',
    category: 'Health',
    description: 'Three questions for the end of a day.',
    tags: ['journal', 'gratitude', 'reflection'],
    text: `## What was good today?
## What was on my mind?
## What do I look forward to?`,
  },
];

/**
 * No mark is the beginning of another, so their order does not matter: "## Goal" does not start
 * with "# ", as its second character is "#". Numbers go up to 3; a line "4. Next" would become a
 * paragraph that keeps its "4. ".
 */
const LINE_TYPES: ReadonlyArray<[mark: string, type: string]> = [
  ['# ', 'heading-1'],
  ['## ', 'heading-2'],
  ['- ', 'bulleted-list'],
  ['1. ', 'numbered-list'],
  ['2. ', 'numbered-list'],
  ['3. ', 'numbered-list'],
  ['[] ', 'to_do'],
  ['> ', 'quote'],
];

/** The template's blocks, under new ids at every call. */
export function builtInBlocks({ text }: BuiltInTemplate): EditorBlock[] {
  return text.split('\n').map((line) => {
    // The added space lets a bare "-" or "1." match its mark, so an empty list item needs no
    // trailing space in the text. An empty line matches nothing and becomes an empty paragraph.
    const [mark, type] = LINE_TYPES.find(([start]) => `${line} `.startsWith(start)) ?? ['', 'paragraph'];
    // Built inside the loop, so that no two blocks share one properties object.
    const properties = type === 'to_do' ? { checked: false } : {};
    // "[] First" loses three characters and leaves "First". A bare "-" is shorter than its mark,
    // and slice then gives an empty text.
    return { id: generateUuid(), type, children: [{ text: line.slice(mark.length) }], properties };
  });
}
