import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { bucketName } from '../../src/shared/buckets';
import { errorText } from '../../src/shared/errorText';
import type { EditorBlock, JsonRecord } from '../../src/shared/records';
import { transcribe } from '../api/ai/models';
import { plainBlock } from '../api/capture/paragraphs';
import { placeTranscript } from '../api/capture/placeTranscript';
import type repackMedia from '../api/capture/repackMedia.worker';
import {
  audioFileName,
  TRANSCRIBE_JOB,
  TRANSCRIPTION_LIMIT,
  transcriptionProvider,
} from '../api/capture/transcriptionProvider';
import { ApiFailure } from '../api/frame';
import { findPage } from '../api/pages/blockRecords';
import { readBlocks } from '../api/pages/pageCopies';
import { writeText } from '../api/pages/savePage';
import { fileOf, findObject } from '../backend/storage/objects';
import type { ServerContext } from '../context';
import type { Caller, Sql } from '../database/database';
import { runInWorker } from '../workers/runInWorker';
import type { Job } from './job';

const SPLIT_TIMEOUT_MS = 10 * 60_000;
/** Providers refuse less than this, which the last part of a split can be. */
const SHORTEST_PART_SECONDS = 0.1;

const payloadSchema = z.object({ pageId: z.string(), userId: z.string(), email: z.string().nullable() });

async function findPending(sql: Sql, pageId: string) {
  const [recording] = await sql.query<{ file_path: string; transcript: string | null }>(
    `select file_path, transcript from talvo_mindra.recordings where page_id = $1 and transcription_status = 'pending' for update`,
    [pageId],
  );
  return recording;
}

async function transcribeFile(
  context: ServerContext,
  caller: Caller,
  filePath: string,
  signal: AbortSignal,
): Promise<string> {
  const provider = await transcriptionProvider(context, caller);
  if (!provider) throw new ApiFailure(400, 'No OpenAI or Groq key is saved any more.');
  const source = fileOf(context, await findObject(context, caller, bucketName('recordings'), filePath));
  const uploads = join(context.dataDir, 'uploads');
  await mkdir(uploads, { recursive: true, mode: 0o700 });
  const folder = await mkdtemp(join(uploads, 'transcription-'));
  try {
    const task = { kind: 'audioParts', source, target: join(folder, 'part'), maxBytes: TRANSCRIPTION_LIMIT } as const;
    const parts = await runInWorker<typeof repackMedia>('repackMedia', [task], {
      userId: caller.userId,
      timeoutMs: SPLIT_TIMEOUT_MS,
      signal,
    });
    const texts: string[] = [];
    for (const { path, mimeType } of parts.filter(({ seconds }) => seconds > SHORTEST_PART_SECONDS)) {
      const audio = await readFile(path);
      texts.push(
        await transcribe(context, caller, { provider, audio, mimeType, fileName: audioFileName(mimeType), signal }),
      );
    }
    return texts.join(' ').trim();
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Ends a transcription once. The page is read and written under a lock, so that a save in between is not overwritten. */
function finish(
  context: ServerContext,
  payload: JsonRecord,
  outcome: { transcript: string } | { error: string },
): Promise<void> {
  const { pageId, ...caller } = payloadSchema.parse(payload);
  return context.database.asUser(caller, async (sql) => {
    const recording = await findPending(sql, pageId);
    if (!recording) return;
    await sql.query('select from talvo_mindra.blocks where id = $1 for update', [pageId]);
    const blocks = await readBlocks(sql, await findPage(sql, pageId));
    const write = (content: EditorBlock[]) => writeText(sql, pageId, content, { caller, now: context.now() });
    const hasFailed = 'error' in outcome;
    if (hasFailed)
      await write([...blocks, plainBlock(`This recording could not be transcribed. ${outcome.error}`, 'quote')]);
    else if (outcome.transcript) await write(placeTranscript(blocks, recording.transcript ?? '', outcome.transcript));
    await sql.query(
      `update talvo_mindra.recordings set transcription_status = $2, transcription_error = $3, updated_at = now() where page_id = $1`,
      [pageId, hasFailed ? 'failed' : 'completed', hasFailed ? outcome.error : null],
    );
  });
}

export const transcribeRecording: Job = {
  name: TRANSCRIBE_JOB,
  concurrency: 2,
  takesTurns: true,
  async run(context, { payload, signal }) {
    const { pageId, ...caller } = payloadSchema.parse(payload);
    const recording = await context.database.asUser(caller, (sql) => findPending(sql, pageId));
    if (recording)
      await finish(context, payload, {
        transcript: await transcribeFile(context, caller, recording.file_path, signal),
      });
  },
  onFailure: (context, payload, error) =>
    finish(context, payload, {
      error: error instanceof ApiFailure ? errorText(error, '') : 'Its sound could not be read.',
    }),
};
