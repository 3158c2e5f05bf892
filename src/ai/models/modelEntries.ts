// How each provider's entries in the server's model list become options.
import type { ModelOption } from '../../core/models';
import { asRecord, nonEmptyText } from '../../shared/json';
import { modelOption } from './builtInModels';
import { isImageModel, isVideoModel } from './modelKinds';
import type { ProviderId } from './providers';

export type ListedProvider = Exclude<ProviderId, 'dalle' | 'sora' | 'veo'>;

interface Entry {
  value: string;
  name: string;
  type: string | null;
}

type Describe = (entry: Entry) => { label: string; type: string };

const titleCase = (id: string) => id.replaceAll('-', ' ').replace(/\b\w/g, (letter) => letter.toUpperCase());
const withKind = (label: string, type: string) => ({ label: type === 'text' ? label : `${label} (${type})`, type });

const kindOf = (provider: ProviderId, id: string) =>
  isVideoModel(provider, id) ? 'video' : isImageModel(provider, id) ? 'image' : null;

const labeledById =
  (shorten: (id: string) => string): Describe =>
  ({ value }) =>
    withKind(titleCase(shorten(value)), /image|vision|diffusion|dalle|stable|sd|mj/i.test(value) ? 'image' : 'text');

const DESCRIBE: Record<ListedProvider, Describe> = {
  openai: ({ value, name, type }) => {
    const kind = kindOf('openai', value);
    return kind ? withKind(name, kind) : { label: name, type: type ?? 'text' };
  },
  'openai-codex': ({ name, type }) => ({ label: name, type: type ?? 'text' }),
  gemini: ({ value, name, type }) => {
    const kind = type ?? kindOf('gemini', value) ?? 'text';
    const isInName = (kind === 'video' ? /video/i : /image|vision/i).test(name);
    return isInName ? { label: name, type: kind } : withKind(name, kind);
  },
  claude: labeledById((id) => id.replace('claude-', '')),
  mistral: labeledById((id) => id.replace('mistral-', '')),
  openrouter: labeledById((id) => id.slice(id.lastIndexOf('/') + 1)),
  groq: labeledById((id) => id),
  xai: ({ name }) =>
    withKind(titleCase(name.replace('grok-', '')), /image|vision|diffusion|generation/i.test(name) ? 'image' : 'text'),
};

export const isListedProvider = (name: string): name is ListedProvider => Object.hasOwn(DESCRIBE, name);

/** The other providers' lists must stand under `models`. */
const SENDS_BARE_LIST: readonly ListedProvider[] = ['openai', 'openai-codex', 'gemini', 'openrouter', 'groq'];

function readEntry(provider: ListedProvider, entry: unknown): Entry {
  const { id, value, name, label, type } = asRecord(typeof entry === 'string' ? { id: entry } : entry);
  const [ids, names] =
    provider === 'gemini'
      ? [
          [value, id],
          [label, name],
        ]
      : [
          [id, value],
          [name, label],
        ];
  const modelId = [...ids, name].map(nonEmptyText).find(Boolean) ?? '';
  return { value: modelId, name: names.map(nonEmptyText).find(Boolean) ?? modelId, type: nonEmptyText(type) };
}

/** The options in a reply, without entries that lack an id or repeat one. */
export function readModelList(provider: ListedProvider, reply: unknown): ModelOption[] {
  const list = Array.isArray(reply) && SENDS_BARE_LIST.includes(provider) ? reply : asRecord(reply).models;
  const options = new Map<string, ModelOption>();
  for (const entry of Array.isArray(list) ? list.map((entry) => readEntry(provider, entry)) : []) {
    if (!entry.value || options.has(entry.value)) continue;
    const { label, type } = DESCRIBE[provider](entry);
    options.set(entry.value, modelOption(provider, entry.value, label, type));
  }
  return [...options.values()];
}
