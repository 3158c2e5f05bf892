// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { readDeviceChoice, saveDeviceChoice } from './savedModel';

it("a device's choice of model is only for the account that it was made for", () => {
  const choice = { defaultModel: 'gpt-5.1', selectedLLM: 'openai' };
  saveDeviceChoice(choice, 'anna');
  expect(readDeviceChoice('anna')).toEqual(choice);
  expect(readDeviceChoice('ben')).toEqual({});
});

it('a model that an older version stored as a record is still chosen', () => {
  localStorage.setItem(
    'defaultModel',
    JSON.stringify({ value: 'gemini-pro', provider: 'gemini', label: 'Gemini Pro' }),
  );
  expect(readDeviceChoice('anna')).toMatchObject({ defaultModel: 'gemini-pro' });
});
