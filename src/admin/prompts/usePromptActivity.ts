import { useState } from 'react';
import { useOutcome } from '../../kit/useOutcome';
import { errorText } from '../../shared/errorText';

/** In the order in which the busy line names them. */
const ACTIONS = {
  save: { busy: 'Saving...', failed: 'Failed to save overrides' },
  publish: { busy: 'Publishing...', failed: 'Failed to publish presets' },
  compose: { busy: 'Composing...', failed: 'Failed to compose' },
};
type Action = keyof typeof ACTIONS;

/** What the prompts tab is doing, and how its last action went. */
export function usePromptActivity() {
  const [running, setRunning] = useState<readonly string[]>([]);
  const outcome = useOutcome();
  return {
    ...outcome,
    busyText: Object.entries(ACTIONS).find(([name]) => running.includes(name))?.[1].busy,
    isRunning: (action: Action) => running.includes(action),
    /** `work` gives the sentence for its success. */
    async run(action: Action, work: () => Promise<string>) {
      outcome.clear();
      setRunning((names) => [...names, action]);
      try {
        outcome.succeed(await work());
      } catch (error) {
        outcome.fail(errorText(error, ACTIONS[action].failed));
      } finally {
        setRunning((names) => names.filter((name) => name !== action));
      }
    },
  };
}

export type PromptActivity = ReturnType<typeof usePromptActivity>;
