import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import { MEGABYTE } from '../../http/body';
import { hasCredential } from '../ai/models';

export const TRANSCRIBE_JOB = 'transcribe-recording';
/** Both providers take 25 MB in one request. */
export const TRANSCRIPTION_LIMIT = 23 * MEGABYTE;

/** The provider that transcribes for this user; null without a key for any. */
export async function transcriptionProvider(context: ServerContext, caller: Caller): Promise<'openai' | 'groq' | null> {
  for (const provider of ['openai', 'groq'] as const)
    if (await hasCredential(context, caller, provider)) return provider;
  return null;
}

/** Providers read the format from the file's name. */
export const audioFileName = (mimeType: string) => (mimeType.includes('mp4') ? 'audio.m4a' : 'audio.webm');
