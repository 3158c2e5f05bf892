import { useState } from 'react';
import { SettingsStatus } from './SettingsPanel';

interface Outcome {
  type: 'error' | 'success';
  text: string;
}

/** How a panel's last action went, and the status line that says so. */
export function useOutcome() {
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  return {
    line: outcome && <SettingsStatus type={outcome.type}>{outcome.text}</SettingsStatus>,
    clear: () => setOutcome(null),
    succeed: (text: string) => setOutcome({ type: 'success', text }),
    fail: (text: string) => setOutcome({ type: 'error', text }),
  };
}
