import { isPlainRecord, type JsonRecord } from './json';

/** `base`, one text for each route and the list of presets. Values of any other kind survive unchanged. */
export type PromptOverrides = JsonRecord;

export const PRESETS_KEY = 'outlook.rewriteDraft.presets';

export interface PromptPreset {
  key: string;
  label: string;
  instruction: string;
  constraints?: unknown;
  default?: boolean;
}

export interface ComposedPrompt {
  name: string;
  version: number;
  systemPrompt: string;
}

export const textOrEmpty = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The presets of a set, in order. An imported file may lack their fields or bring others, which stay. */
export function presetsOf(overrides: PromptOverrides): PromptPreset[] {
  const list = overrides[PRESETS_KEY];
  return (Array.isArray(list) ? list : []).filter(isPlainRecord).map((preset) => ({
    ...preset,
    key: textOrEmpty(preset.key),
    label: textOrEmpty(preset.label),
    instruction: textOrEmpty(preset.instruction),
  }));
}
