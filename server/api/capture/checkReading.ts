import type { TaskReading } from './taskReading';
import { IN_TITLE } from './unreadPhrases';

const repeatOf = ({ repeat }: TaskReading) => {
  if (!repeat || repeat.preset === 'none') return null;
  const lacksDays = repeat.preset === 'weekly_on_days' && !repeat.days_of_week?.length;
  return lacksDays ? { ...repeat, preset: 'weekly' as const } : repeat;
};

const bare = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

/**
 * A model's reading with the repeat that it left out although the sentence names one, which small models often do. Null
 * when it only hands the sentence back.
 */
export function checkReading(answer: TaskReading, byRules: TaskReading, text: string): TaskReading | null {
  const understood = repeatOf(answer);
  if (!answer.due && !understood && byRules.due && bare(answer.title) === bare(text)) return null;
  const repeat = understood ?? byRules.repeat;
  // What the rules had to assume for the same date was assumed by the model, too.
  const isSilent = answer.ambiguities.length === 0 && answer.due === byRules.due;
  const told = isSilent ? byRules.ambiguities.filter((text) => !text.includes(IN_TITLE)) : answer.ambiguities;
  if (!repeat) return { ...answer, repeat, ambiguities: told };
  const ambiguities = understood
    ? told
    : [...told.slice(0, 9), 'The AI model left out the repeat, so simple rules read it.'];
  // Without a first day nothing would repeat.
  return { ...answer, repeat, due: answer.due ?? byRules.due, ambiguities };
}
