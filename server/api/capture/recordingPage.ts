/*
 * Turns an announced recording into a page of the home database, once per file path. The schema
 * cleans the incoming fields, and the caller adds the file's size, its URL, the transcript's
 * paragraphs and whether it is to be transcribed. Under a lock on the path, a known file gives
 * back its stored page; a new one gets a page, then a row that ties path to page, then, if wanted,
 * a transcription job.
 */
import { z } from 'zod';
import { generateUuid } from '../../../src/shared/ids';
import { applyRecordingPageDefaults } from '../../../src/shared/recordingPageDefaults';
import type { BlockRecord, EditorBlock } from '../../../src/shared/records';
import { storableText, storedJson } from '../../../src/shared/storableJson';
import { type Caller, lock, type Sql } from '../../database/database';
import { enqueueJob } from '../../jobs/job';
import { findPage } from '../pages/blockRecords';
import { ensureHome } from '../pages/home';
import { createPage } from '../pages/pages';
import { plainBlock } from './paragraphs';
import { readUserSettings } from './storedSettings';
import { TRANSCRIBE_JOB } from './transcriptionProvider';

/** More than anybody says in a day. Others wait while a text is stored. */
const LONGEST_TRANSCRIPT = 1_500_000;

/**
 * Only a missing or empty file name or path rejects the input. Other bad values fall back: a
 * duration of -5 becomes 0, and an unreadable recordedAt becomes undefined, which is later
 * replaced by the current time.
 */
export const recordingSchema = z.object({
  mode: z.enum(['audio', 'screen']).catch('audio'),
  fileName: z.string().min(1),
  filePath: z.string().min(1),
  duration: z.number().nonnegative().catch(0),
  mimeType: z.string().catch(''),
  recordingOptions: z.record(z.string(), z.unknown()).catch({}),
  transcript: z
    .string()
    .catch('')
    .transform((text) => text.slice(0, LONGEST_TRANSCRIPT)),
  source: z.string().catch('web_app'),
  recordedAt: z.iso.datetime({ offset: true }).optional().catch(undefined),
  recordedAtTimeZone: z.string().catch('UTC'),
  recordedAtLabel: z.string().catch(''),
});

export type Recording = z.infer<typeof recordingSchema> & {
  fileSize: number;
  url: string;
  transcribes: boolean;
  /** The transcript's. */
  paragraphs: string[];
};

export const TRANSCRIPT_HEADING = 'Transcript';

function contentOf({ mode, url, fileName, filePath, duration, fileSize, paragraphs }: Recording): EditorBlock[] {
  const player: EditorBlock = {
    id: generateUuid(),
    type: mode === 'audio' ? 'audio' : 'video',
    children: [{ text: '' }],
    url,
    fileName,
    filePath,
    metadata: { isPrivate: true, duration, fileSize },
  };
  // Without paragraphs there is no heading either, just an empty text block below the player.
  return paragraphs.length > 0
    ? [player, plainBlock(TRANSCRIPT_HEADING, 'heading-2'), ...paragraphs.map((text) => plainBlock(text))]
    : [player, plainBlock('')];
}

/** The page of a recording, as a row of the home database. The same file announced again gives the same page. */
export async function ensureRecordingPage(
  sql: Sql,
  recording: Recording,
  caller: Caller,
  now: Date,
): Promise<{ page: BlockRecord; transcriptionInitiated: boolean }> {
  const { mode, fileName, filePath, fileSize, duration, mimeType, source, recordedAtTimeZone, transcribes } = recording;
  // Must come before the lookup. Otherwise two simultaneous announcements of one file could both
  // find no row and each create a page.
  await lock(sql, `recording:${filePath}`);
  const [known] = await sql.query<{ page_id: string; status: string }>(
    'select page_id, transcription_status as status from talvo_mindra.recordings where file_path = $1',
    [filePath],
  );
  // A repeated announcement changes nothing and queues no second job. Any status but 'none' means
  // that transcription was asked for the first time, whatever the new request says.
  if (known) return { page: await findPage(sql, known.page_id), transcriptionInitiated: known.status !== 'none' };

  // One value serves the page's properties, the stored row and, when no label came, the title.
  const recordedAt = recording.recordedAt ?? now.toISOString();
  const facts = { audioFilePath: filePath, fileName, duration, recordedAt, recordedAtTimeZone, metadata: { source } };
  const fields = {
    type: 'database_row',
    database_id: (await ensureHome(sql, caller.userId)).database.id,
    title: `${mode === 'audio' ? 'Audio' : 'Screen'} recording ${recording.recordedAtLabel || recordedAt}`,
    properties: applyRecordingPageDefaults(facts, await readUserSettings(sql), mode),
    content: contentOf(recording),
    from_default_template: true,
  };
  const page = await createPage(sql, fields, caller, now);
  // The row needs the new page's id, so it follows createPage. Its status is what a later
  // announcement reads to report whether transcription was initiated.
  await sql.query(
    `insert into talvo_mindra.recordings (file_path, page_id, mode, file_name, file_size, mime_type, duration, options,
       transcript, transcription_status, recorded_at) values ($1, $2, $3, $4, $5, $6, $7, $8::jsonb, $9, $10, $11)`,
    [
      filePath,
      page.id,
      mode,
      fileName,
      fileSize,
      mimeType,
      duration,
      storedJson(recording.recordingOptions),
      storableText(recording.transcript),
      transcribes ? 'pending' : 'none',
      recordedAt,
    ],
  );
  const payload = { pageId: page.id, userId: caller.userId, email: caller.email };
  if (transcribes) await enqueueJob(sql, TRANSCRIBE_JOB, { key: page.id, payload });
  return { page, transcriptionInitiated: transcribes };
}
