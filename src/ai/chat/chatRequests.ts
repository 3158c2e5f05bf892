// What is sent for a message, a regenerated answer and a title.
import { DEFAULT_AI_MODEL } from '../../core/config';
import { normalizeProvider } from '../../shared/aiProviders';
import { getProviderForModel, isImageModel, isVideoModel } from '../models/providers';
import type { ModelChoice } from '../models/savedModel';
import { type ChatMessage, spokenText } from './chatRecords';
import type { Prompt } from './streamAiResponse';

export interface ChatModel {
  provider: string;
  model: string;
  kind: 'text' | 'image' | 'video';
}

/** Where a request for the chosen model goes; null when no provider is known for it. */
export function resolveChatModel({ selectedLLM, defaultModel: model }: ModelChoice): ChatModel | null {
  const provider = normalizeProvider(selectedLLM) || getProviderForModel(model);
  if (!provider || !model) return null;
  if (isVideoModel(provider, model)) return { provider, model, kind: 'video' };
  // A router's "openai/gpt-image-1" is not a name that OpenAI knows, so it stays with the router.
  const isRouted = provider === 'openrouter';
  if (model.includes('gpt-image')) return { provider: isRouted ? provider : 'openai', model, kind: 'image' };
  if (model.includes('dall-e')) return { provider: isRouted ? provider : 'dalle', model, kind: 'image' };
  return { provider, model, kind: isImageModel(provider, model) ? 'image' : 'text' };
}

export const readsImages = (model: string): boolean => /vision|gpt-4|claude-3|gemini/.test(model);

export function buildPrompt(text: string, images: readonly string[]): Prompt {
  if (images.length === 0) return text;
  return { text: text || "What's in this image?", images: images.map((data) => ({ type: 'image', data })) };
}

/** The models to ask for a title, in order. A server of one's own at OpenAI's address lacks the small one. */
export function titleModels({ provider, model }: ChatModel): string[] {
  if (provider === 'openai') return [...new Set(['gpt-4o-mini', model])];
  return [provider === 'openrouter' ? DEFAULT_AI_MODEL : model];
}

/** Null when nothing was said that a title could be made from. */
export function titlePrompt(messages: readonly ChatMessage[]): string | null {
  const lines = messages
    .slice(0, 4)
    .map((message) => ({ ...message, text: spokenText(message) }))
    .filter(({ text }) => text && text.length < 1000 && !text.includes('![') && !text.includes('data:image'))
    .map(({ sender, text }) => `${sender}: ${text}`);
  if (lines.length === 0) return null;
  return `Generate an extremely concise title (maximum 3-4 words) that captures the main topic of this conversation. Do not use punctuation or quotes. Here's the conversation:\n\n${lines.join('\n')}`;
}

export const cleanTitle = (answer: string): string =>
  answer
    .replace(/['",.!?:;]|\*\*/g, '')
    .trim()
    .split(/\s+/)
    .slice(0, 4)
    .join(' ')
    .slice(0, 200);

export function regeneratedTitle(title: string): string {
  const suffix = ' (regenerated)';
  return (title || 'Chat').slice(0, 200 - suffix.length) + suffix;
}
