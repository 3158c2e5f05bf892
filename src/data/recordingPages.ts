/*
 * Lists, looks up and trashes recordings, which are rows of the `blocks` table, and signs links to
 * their audio files. Reads begin with `recordingQueries`, which hands out unsent queries; the
 * callers add their own filters, send them side by side and merge the replies. Deleting looks the
 * row up first to check its owner, and then just flags it.
 */
import { BackendClient } from '../core/backend/BackendClient';
import { logger } from '../shared/logger';
import type { BlockRecord } from '../shared/records';

export type RecordingPage = Pick<
  BlockRecord,
  'id' | 'type' | 'database_id' | 'parent_id' | 'created_by' | 'created_at' | 'updated_at' | 'properties'
>;

/**
 * Caps each query and then the merged list: two places may give 5 + 5 rows, of which 5 remain.
 */
const RECENT_RECORDINGS_LIMIT = 5;
const DAY_SECONDS = 24 * 60 * 60;

/** Only looks: listing recordings must not create the home database in a new workspace. */
async function findHomeId(): Promise<string | undefined> {
  const { data, error } = await BackendClient.from<{ id: string }>('blocks')
    .select('id')
    .eq('type', 'database')
    .contains('properties', { metadata: { is_talvodocs_home: true } })
    .order('created_at')
    .limit(1);
  // Thrown on, since a failed lookup would otherwise look like a workspace without a home
  // database.
  if (error) throw error;
  return data?.[0]?.id;
}

/** One query for each place where recordings lie: the top level, and the home database when there is one. */
async function recordingQueries() {
  const homeId = await findHomeId();
  const select = () =>
    BackendClient.from<RecordingPage>('blocks').select(
      'id, type, database_id, parent_id, created_by, created_at, updated_at, properties',
    );
  const rootPages = select().eq('type', 'page').is('parent_id', null);
  // The array also keeps the queries unsent: an async function that returned a bare awaitable
  // query would run it before the caller could add filters.
  return homeId ? [rootPages, select().eq('type', 'database_row').eq('database_id', homeId)] : [rootPages];
}

/** When a recording was made, in milliseconds; null when it does not say. */
export function getRecordingTimestamp({ created_at, properties }: RecordingPage): number | null {
  const times = [created_at, properties?.recordedAt].map((time) =>
    typeof time === 'string' ? Date.parse(time) : Number.NaN,
  );
  // `created_at` comes first, so `recordedAt` counts only when that is missing or cannot be
  // parsed.
  return times.find(Number.isFinite) ?? null;
}

/** The user's newest recordings. */
export async function fetchRecordings(userId: string | undefined): Promise<RecordingPage[]> {
  if (!userId) return [];
  const replies = await Promise.all(
    (await recordingQueries()).map((query) =>
      query
        .eq('created_by', userId)
        .or('archived.eq.false,archived.is.null')
        .or('in_trash.eq.false,in_trash.is.null')
        .not('properties->audioFilePath', 'is', null)
        .order('created_at', { ascending: false })
        .limit(RECENT_RECORDINGS_LIMIT),
    ),
  );
  // One failed place fails the whole list, so a partial result never passes for a complete one.
  for (const { error } of replies) if (error) throw error;
  // Each reply is sorted only within itself, so the merged rows are sorted again; those without a
  // time count as 0 and go last.
  return replies
    .flatMap(({ data }) => data ?? [])
    .sort((one, other) => (getRecordingTimestamp(other) ?? 0) - (getRecordingTimestamp(one) ?? 0))
    .slice(0, RECENT_RECORDINGS_LIMIT);
}

/**
 * Finds a recording in the trash as well, because no filter but the id is added.
 */
export async function fetchRecordingById(recordingId: string): Promise<RecordingPage | null> {
  if (!recordingId) return null;
  const replies = await Promise.all(
    (await recordingQueries()).map((query) => query.eq('id', recordingId).maybeSingle()),
  );
  for (const { data, error } of replies) {
    if (error) throw error;
    if (data) return data;
  }
  return null;
}

/** Moves a recording to the trash. */
export async function deleteRecording(recordingId: string, userId: string): Promise<true> {
  try {
    if (!recordingId || !userId) throw new Error('Recording ID and User ID are required');
    const recording = await fetchRecordingById(recordingId);
    if (!recording) throw new Error('Recording not found');
    if (recording.created_by !== userId) throw new Error('Unauthorized: You can only delete your own recordings');
    // The row and its file stay; `in_trash` is what takes it out of `fetchRecordings`.
    const { error } = await BackendClient.from('blocks')
      .update({ in_trash: true, updated_at: new Date().toISOString(), last_edited_by: userId })
      .eq('id', recordingId);
    if (error) throw new Error(`Failed to delete recording: ${error.message}`);
    return true;
  } catch (error) {
    logger.error('Error deleting recording:', error);
    throw error;
  }
}

export async function generateSignedUrl(filePath: string, seconds = DAY_SECONDS): Promise<string> {
  if (!filePath) throw new Error('File path is required');
  const { data, error } = await BackendClient.storage.from('recordings').createSignedUrl(filePath, seconds);
  if (error) throw new Error(`Failed to generate signed URL: ${error.message}`);
  return data.signedUrl;
}
