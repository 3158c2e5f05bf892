import { useState } from 'react';
import { SettingsStatus } from './SettingsPanel';

interface Outcome {
  type: 'error' | 'success';
  text: string;
}

/** The action that failed may stand far from the line, at the end of a long list. */
const reveal = (line: HTMLElement | null) => void line?.scrollIntoView?.({ block: 'nearest' });

/** How a panel's last action went, and the status line that says so. */
export function useOutcome() {
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  return {
    line: outcome && (
      <SettingsStatus type={outcome.type} ref={outcome.type === 'error' ? reveal : undefined}>
        {outcome.text}
      </SettingsStatus>
    ),
    clear: () => setOutcome(null),
    succeed: (text: string) => setOutcome({ type: 'success', text }),
    fail: (text: string) => setOutcome({ type: 'error', text }),
  };
}
