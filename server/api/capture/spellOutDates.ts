import { dayKeyOf, MS_PER_DAY, wallDay } from '../../../src/database/engine/dates/calendar';

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const ORDINALS = ['first', 'second', 'third', 'fourth'];
const WEEKDAY_OF_MONTH = new RegExp(
  `\\b(?:every|each|on the) (${ORDINALS.join('|')}|last) (${WEEKDAYS.join('|')}) of (?:the|every|each) month\\b`,
  'i',
);

/** The next day, today included, that is the first, second ... or last such weekday of its month. */
function nextWeekdayOfMonth(ordinal: string, weekday: string, today: number): number {
  for (let day = today; ; day += MS_PER_DAY) {
    const date = new Date(day);
    const isLast = day + 7 * MS_PER_DAY > wallDay(date.getUTCFullYear(), date.getUTCMonth() + 2, 0);
    const fits = ordinal === 'last' ? isLast : ORDINALS[Math.floor((date.getUTCDate() - 1) / 7)] === ordinal;
    if (fits && WEEKDAYS[date.getUTCDay()] === weekday) return day;
  }
}

/** Rewrites everyday phrases that the date parser does not know into ones that it does. */
export function spellOutDates(text: string, today: number, guesses: string[]): string {
  const guess = (spelled: string, explanation: string) => {
    guesses.push(explanation);
    return spelled;
  };
  return text
    .replace(/\bhalf past (\d\d?)/i, '$1:30')
    .replace(/\b(?:a )?quarter past (\d\d?)/i, '$1:15')
    .replace(/\b(?:a )?quarter to (\d\d?)(?![\d:]| ?[ap]\.?m\b)/i, (_, hour) => `${Number(hour) - 1 || 12}:45`)
    .replace(/(?<=\b(?:by|before|due|at) )(?:the )?(?:eod|end of (?:the )?day)\b/i, () =>
      guess('5pm', 'The end of the day was taken as 5:00 PM.'),
    )
    .replace(/(?<=\b(?:by|before|due|at) )(?:the )?(?:eow|end of (?:the |this )?week)\b/i, () =>
      guess('Friday', 'The end of the week was taken as Friday.'),
    )
    .replace(WEEKDAY_OF_MONTH, (_, ordinal: string, weekday: string) =>
      guess(
        `on ${dayKeyOf(nextWeekdayOfMonth(ordinal.toLowerCase(), weekday.toLowerCase(), today))}`,
        `A task cannot repeat on the ${ordinal} ${weekday} of a month, so only the next one is set.`,
      ),
    );
}
