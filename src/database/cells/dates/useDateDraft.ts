import { dequal } from 'dequal';
import { useState } from 'react';
import type { DateConfig, DateValue } from '../../../shared/databaseTypes';
import { normalizeDateConfig } from '../../engine/dates/dates';
import { type DateDraft, draftOf, followValue, toDateValue } from './dateDraft';

/**
 * The editor's state beside the value that it was given. It follows the value, and reports each change as a whole value.
 */
export function useDateDraft(value: unknown, storedConfig: unknown, onChange: (value: DateValue | '') => void) {
  const [state, setState] = useState(() => {
    const config = normalizeDateConfig(storedConfig);
    return { value, config, draft: draftOf(value, config), origin: value, reported: undefined as unknown };
  });
  let { config, draft, origin } = state;

  // Callers create a new object on each render, so compare the content.
  const givenConfig: DateConfig = normalizeDateConfig(storedConfig);
  if (!dequal(state.value, value) || !dequal(config, givenConfig)) {
    config = givenConfig;
    draft = followValue(draft, value, config);
    // The days that were picked on the way must leave no trace, so each change starts from what was there at first.
    if (!value || !dequal(value, state.reported)) origin = value;
    setState({ ...state, value, config, draft, origin });
  }

  const change = (changed: DateDraft) => {
    const reported = toDateValue(changed, origin, config);
    setState((now) => ({ ...now, draft: changed, reported }));
    onChange(reported);
  };
  return { config, draft, change };
}
