/*
 * Takes a recording from the browser into storage and then onto a page. A client can ask how much
 * room there is, send audio for a preview transcript, send the media itself, and at last report
 * the upload, which makes the page. The handlers keep no state between requests: the storage path
 * ties the media to the later report. That report looks the stored object up, so the media must
 * have been saved first.
 */
import { readFile } from 'node:fs/promises';
import { Hono } from 'hono';
import { bucketName } from '../../../src/shared/buckets';
import { uploadLimit } from '../../backend/storage/limits';
import { findObject, saveObject } from '../../backend/storage/objects';
import type { ServerContext } from '../../context';
import { type UploadedFile, withUpload } from '../../http/uploads';
import { measureStored } from '../../storedSizes';
import { runBounded } from '../../workers/runBounded';
import { runInWorker } from '../../workers/runInWorker';
import { transcribe } from '../ai/models';
import { signedAddress, withApiFailure } from '../files/storage';
import { type ApiEnv, ApiFailure } from '../frame';
import { toPage } from '../pages/blockRecords';
import { parseBody } from '../parseBody';
import { toParagraphs } from './paragraphs';
import { ensureRecordingPage, recordingSchema } from './recordingPage';
import type repackMedia from './repackMedia.worker';
import { audioFileName, TRANSCRIPTION_LIMIT, transcriptionProvider } from './transcriptionProvider';

const BUCKET = bucketName('recordings');
const SIGNED_SECONDS = 24 * 60 * 60;
const REPACK_LIMITS = { timeoutMs: 3 * 60_000, youngMemoryMb: 6 };

/** The file with a length and an index. One that cannot be repacked is kept as it came: it still plays. */
async function makeSeekable({ log }: ServerContext, userId: string, file: UploadedFile): Promise<UploadedFile> {
  try {
    const task = { kind: 'seekable', source: file.path, target: `${file.path}-seekable` } as const;
    const [copy] = await runInWorker<typeof repackMedia>('repackMedia', [task], { userId, ...REPACK_LIMITS });
    // The worker returns an empty list for a format other than WebM, and zero seconds when it
    // copied no packet. In both cases the upload itself is kept.
    return copy?.seconds ? { ...file, path: copy.path } : file;
  } catch (error) {
    log.error('A recording is stored without an index', error);
    return file;
  }
}

/** Recordings of the microphone and the screen: their media, their live transcript, and their pages. */
export function recordings(context: ServerContext): Hono<ApiEnv> {
  const api = new Hono<ApiEnv>();

  /** How large a recording may become that begins now. While it is stored with an index, it takes its room twice. */
  api.get('/recordings/room', async (c) => {
    await measureStored(context);
    // Rounded down to whole bytes and never negative: a room of 1001 bytes gives 500, and one of
    // -10 gives 0.
    return c.json({ bytes: Math.max(0, Math.floor(context.disk.roomFor(c.get('caller').userId) / 2)) });
  });

  api.post('/recordings/media', (c) =>
    withUpload(c, context, uploadLimit(BUCKET), async ({ files: [file], fields }) => {
      const [caller, path] = [c.get('caller'), fields.get('filePath')];
      // An empty file is refused here, before a worker is started for it.
      if (!file?.size || !path) throw new ApiFailure(400, 'The recording and its path are required.', 'invalid_upload');
      // The form field is tried before the type of the file part. The pattern takes a bare type
      // only: "video/webm" passes, "video/webm;codecs=vp9" does not. If neither passes, the media
      // is stored as application/octet-stream.
      const type = [fields.get('contentType'), file.type].find((given) =>
        /^(?:audio|video)\/[\w.+-]+$/.test(given ?? ''),
      );
      const media = {
        content: await makeSeekable(context, caller.userId, file),
        type: type ?? 'application/octet-stream',
      };
      // A retry sends the same path again.
      await withApiFailure(
        saveObject(context, caller, BUCKET, path, { ...media, cacheControl: 'no-cache', replace: true }),
      );
      return c.json({ filePath: path, signedUrl: await signedAddress(c, context, BUCKET, path, SIGNED_SECONDS) });
    }),
  );

  api.post('/recordings/transcribe-preview', (c) =>
    withUpload(c, context, TRANSCRIPTION_LIMIT, async ({ files: [file] }) => {
      const caller = c.get('caller');
      const provider = await transcriptionProvider(context, caller);
      // This is an answer, not an error. With an empty transcript, `available: false` means that
      // there is no provider, and `true` that the file had no content.
      if (!provider || !file?.size) return c.json({ transcript: '', available: provider !== null });
      const audio = { audio: await readFile(file.path), mimeType: file.type, fileName: audioFileName(file.type) };
      // The signal of the request goes along, so the transcription can be told when the client
      // gives up.
      return c.json({
        transcript: await transcribe(context, caller, { provider, ...audio, signal: c.req.raw.signal }),
      });
    }),
  );

  api.post('/recordings/uploaded', async (c) => {
    const caller = c.get('caller');
    const data = await parseBody(c, recordingSchema);
    // The size is taken from the stored object. It is set after `...data` below, so a value of
    // that name in the body could not replace it.
    const { metadata } = await withApiFailure(findObject(context, caller, BUCKET, data.filePath));
    const recording = {
      ...data,
      fileSize: metadata.size,
      // Not the signed address, which runs out and would open the file for whoever gets a copy of the page.
      url: `${context.addresses.originOf(c.req.url)}/api/platform/storage/recordings/view?path=${encodeURIComponent(data.filePath)}`,
      transcribes: (await transcriptionProvider(context, caller)) !== null,
      paragraphs: await runBounded(caller.userId, 'toParagraphs', toParagraphs, data.transcript),
    };
    // The provider and the paragraphs are settled before this call, so the callback has only the
    // page to write.
    const { page, transcriptionInitiated } = await context.database.asUser(caller, (sql) =>
      ensureRecordingPage(sql, recording, caller, context.now()),
    );
    return c.json({ page: toPage(page), transcriptionInitiated }, 201);
  });

  return api;
}
