// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { modelOption } from './modelEntries';
import { pickFallbackModel, readDeviceChoice, saveDeviceChoice } from './savedModel';

it("a device's choice of model is only for the account that it was made for", () => {
  const choice = { defaultModel: 'gpt-5.1', selectedLLM: 'openai' };
  saveDeviceChoice(choice, 'anna');
  expect(readDeviceChoice('anna')).toEqual(choice);
  // Another account reads an empty record, not null.
  expect(readDeviceChoice('ben')).toEqual({});
});

it('a model that an older version stored as a record is still chosen', () => {
  // Written straight to localStorage, because saveDeviceChoice takes a plain model id and not such
  // a record.
  localStorage.setItem(
    'defaultModel',
    JSON.stringify({ value: 'gemini-pro', provider: 'gemini', label: 'Gemini Pro' }),
  );
  expect(readDeviceChoice('anna')).toMatchObject({ defaultModel: 'gemini-pro' });
});

// An undefined `model` means that the saved choice stays. A stopgap on gpt-5.1 gives way only when
// some provider is live and openai is not; without the flag it stays even then.
it.each([
  { saved: 'openrouter/auto', live: [], model: 'gpt-5.1' },
  { saved: 'openrouter/auto', live: ['claude'], model: 'opus' },
  { saved: 'gpt-5.1', isStopgap: true, live: [], model: undefined },
  { saved: 'gpt-5.1', isStopgap: true, live: ['claude'], model: 'opus' },
  { saved: 'gpt-5.1', isStopgap: true, live: ['claude', 'openai'], model: undefined },
  { saved: 'gpt-5.1', isStopgap: false, live: ['claude'], model: undefined },
])('with keys for $live, $saved (a stopgap: $isStopgap) gives way to $model', ({ saved, isStopgap, live, model }) => {
  // The order matters for the first row: with nothing live, the fallback is the first model here,
  // gpt-5.1.
  const models = [modelOption('openai', 'gpt-5.1', 'GPT-5.1'), modelOption('claude', 'opus', 'Opus')];
  const choice = { defaultModel: saved, selectedLLM: saved === 'gpt-5.1' ? 'openai' : 'openrouter' };
  // No failures are passed, so an absent model cannot be put down to a list that failed to load.
  expect(pickFallbackModel(choice, { models, failures: [], live }, isStopgap)?.value).toBe(model);
});
