import { isPlainRecord, type JsonRecord } from '../../../src/shared/json';
import { type PromptOverrides, presetsOf, textOrEmpty } from '../../../src/shared/promptOverrides';

const DEFAULT_BASE = 'You are a careful writing assistant. Use only what the message says, and invent no facts.';

interface PromptRoute {
  /** The default for a route whose prompt the operators have not written. */
  task: string;
  details(params: JsonRecord, overrides: PromptOverrides): string[];
}

const labeled = (label: string, value: unknown) => (textOrEmpty(value).trim() ? `${label}: ${value}` : '');

/** Records merge key by key; any other value replaces the preset's. */
function constraintsLine(ofPreset: unknown, ofRequest: unknown): string {
  const merged =
    isPlainRecord(ofPreset) && isPlainRecord(ofRequest) ? { ...ofPreset, ...ofRequest } : (ofRequest ?? ofPreset);
  const text = JSON.stringify(merged ?? {});
  return text === '{}' ? '' : `Constraints: ${text}`;
}

const ROUTES = new Map<string, PromptRoute>(
  Object.entries({
    'outlook.summarize': {
      task: 'Summarize the email: its purpose, its decisions, and who has to do what by when.',
      details: ({ summaryType }) => [labeled('Summary type', summaryType)],
    },
    'outlook.rapidReplies': {
      task: 'Suggest short, distinct replies to the email that can be sent as they are.',
      details: ({ replyCount, subject }) => [
        typeof replyCount === 'number' && replyCount >= 1 ? `Number of replies: ${Math.floor(replyCount)}` : '',
        labeled('Subject', subject),
      ],
    },
    'outlook.rewriteDraft': {
      task: 'Rewrite the draft. Keep its meaning and its language, and answer with the new draft only.',
      details({ preset: key, customInstruction, constraints }, overrides) {
        const preset = presetsOf(overrides).find((one) => (key ? one.key === key : one.default));
        return [
          preset?.instruction ?? '',
          textOrEmpty(customInstruction),
          constraintsLine(preset?.constraints, constraints),
        ];
      },
    },
    'outlook.composeEmail': {
      task: 'Write an email from the instructions, and answer with its body only.',
      details: ({ includeSignoff }) => [includeSignoff === true ? 'End with a sign-off.' : 'Do not add a sign-off.'],
    },
  } satisfies Record<string, PromptRoute>),
);

/** The base prompt, the route's task and what the parameters ask for. Null for a route that nobody has described. */
export function composePrompt(routeName: string, params: JsonRecord, overrides: PromptOverrides): string | null {
  const route = ROUTES.get(routeName);
  const task = textOrEmpty(overrides[routeName]).trim() || route?.task;
  if (!task) return null;
  const base = textOrEmpty(overrides.base).trim() || DEFAULT_BASE;
  return [base, task, ...(route?.details(params, overrides) ?? [])].filter((part) => part.trim()).join('\n\n');
}
