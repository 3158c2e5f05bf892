/*
 * Checks the way from a provider's reply to the options of the picker, and the conclusions drawn
 * from provider and model names. Only apiRequest is mocked, so the catalog, the reading of lists
 * and the picker functions run together as they are.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { apiRequest } from '../../core/backend/apiRequest';
import { normalizeProvider } from '../../shared/aiProviders';
import { clearModelOptionsCache, fetchAllModels } from './modelCatalog';
import { modelOption, readModelList } from './modelEntries';
import { buildPickerOptions, filterPickerOptions, findSelectedModel } from './pickerOptions';
import { getProviderForModel, isImageModel, isVideoModel } from './providers';

// Vitest hoists this call above the imports, so the catalog already receives the mock.
vi.mock('../../core/backend/apiRequest');
const request = vi.mocked(apiRequest);

beforeEach(() => {
  // Both resets are needed: this one drops replies and counted calls, the next one drops lists
  // that would otherwise answer a later test without a request.
  request.mockReset();
  clearModelOptionsCache();
});

it.each([
  [' Google Gemini ', 'gemini'],
  ['OpenAI_Codex', 'openai-codex'],
  ['X AI', 'xai'],
  ['x.ai', 'xai'],
  ['Claude 3', 'claude-3'],
  ['constructor', 'constructor'],
  ['', null],
])('reads the provider name "%s" as %s', (name, id) => expect(normalizeProvider(name)).toBe(id));

// 'gpt-image-1' is a built-in model of dalle, while 'gpt-image-2' is in no table and falls to the
// /gpt-/ pattern of openai.
it.each([
  ['anthropic/claude-3.5-sonnet', 'openrouter', 'text'],
  ['stability/sdxl', 'openrouter', 'image'],
  ['models/gemini-pro', 'gemini', 'text'],
  ['veo-3.0-generate-001', 'gemini', 'video'],
  ['gpt-image-1', 'dalle', 'image'],
  ['gpt-image-2', 'openai', 'image'],
  ['sora-2', 'openai', 'video'],
  ['gpt-5-codex', 'openai-codex', 'text'],
  ['mixtral-8x7b', 'groq', 'text'],
  ['my-model', null, 'text'],
])('%s belongs to %s and makes %s', (model, provider, kind) => {
  expect(getProviderForModel(model)).toBe(provider);
  // For 'my-model' the provider is null, and both checks must then say false.
  expect([isImageModel(provider, model), isVideoModel(provider, model)]).toEqual([kind === 'image', kind === 'video']);
});

// In the first row three entries leave one label, since the second repeats an id and the third has
// none.
it.each([
  ['openrouter', ['anthropic/claude-3.5-sonnet', { id: 'anthropic/claude-3.5-sonnet' }, {}], ['Claude 3.5 Sonnet']],
  ['claude', [{ id: 'claude-3-5-sonnet-20240620' }], ['3 5 Sonnet 20240620']],
  ['openai', [{ id: 'sora-2' }, { id: 'dall-e-3', name: 'Three' }], ['sora-2 (video)', 'Three (image)']],
  [
    'gemini',
    [{ value: 'a-vision', label: 'A Vision' }, 'b-preview-image', 'veo'],
    ['A Vision', 'b-preview-image', 'veo (video)'],
  ],
  ['xai', ['grok-2-image'], ['2 Image (image)']],
] as const)('labels the models of %s', (provider, models, labels) => {
  expect(readModelList(provider, { models }).map(({ label }) => label)).toEqual(labels);
});

it('asks once for callers that come together, hands out copies, and asks again when forced', async () => {
  request.mockResolvedValue({ models: ['claude-x'] });
  const [first, second] = await Promise.all([fetchAllModels(['claude', 'dalle']), fetchAllModels(['claude'])]);
  Object.assign(first.models[0] ?? {}, { label: 'Changed' });
  // The 4 models are the one in Claude's reply and the 3 built-in ones of dalle, which cost no
  // request. The label 'X' in the second result shows that changing the first did not reach it.
  expect([second.models[0]?.label, first.models.length, request.mock.calls.length]).toEqual(['X', 4, 1]);
  await fetchAllModels(['claude'], { force: true });
  expect(request).toHaveBeenCalledTimes(2);
});

it('tells a list that failed from one that is empty, and offers built-in models for both', async () => {
  // The single rejection meets the first provider, xai; the other two get an empty list.
  request.mockRejectedValueOnce(new Error('Down')).mockResolvedValue({ models: [] });
  const { models, failures } = await fetchAllModels(['xai', 'openai', 'groq']);
  expect(failures).toEqual([{ provider: 'xai', message: 'Down' }]);
  // Two built-in models for xai and eight for openai. Groq has none and adds nothing.
  expect(models.map(({ provider }) => provider)).toEqual([...Array(2).fill('xai'), ...Array(8).fill('openai')]);
});

it('offers each model once for its provider, without video models, and finds the selected one', () => {
  const options = buildPickerOptions([
    modelOption('openai', 'gpt-5.5', 'Five'),
    modelOption('openai-codex', 'gpt-5.5', 'Five'),
    modelOption('openai', 'gpt-5.5', 'Again'),
    modelOption('openai', 'sora-2', 'Film'),
    modelOption('openai', 'o3', 'Three'),
  ]);
  // 'o3' was given last but stands before the Codex model, because it joins the group that openai
  // opened.
  expect(options.map(({ id }) => id)).toEqual(['openai-gpt-5.5', 'openai-o3', 'openai-codex-gpt-5.5']);
  expect(findSelectedModel(options, 'gpt-5.5', 'OpenAI Codex')?.provider).toBe('openai-codex');
  expect(findSelectedModel(options, 'gpt-5.5')?.provider).toBe('openai');
  // A blank query keeps all three, 'CODEX' is found only in a provider label, and 'gpt ' fails
  // because its space counts.
  expect(['  ', 'CODEX', 'gpt '].map((query) => filterPickerOptions(options, query).length)).toEqual([3, 1, 0]);
});
