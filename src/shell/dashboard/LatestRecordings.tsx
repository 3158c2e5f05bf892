/*
 * Shows the recordings handed in by the dashboard, or a prompt to record when the list is empty.
 * Each row can play, download or trash its recording; playing simply navigates to the recording's
 * page. This code keeps no list of its own, so after a deletion it calls onTrashed and relies on
 * the parent to supply fresh data.
 */
import { Clock, FileAudio } from 'lucide-react';
import { openAudioRecorder } from '../../capture';
import { navigateInApp, openExternalUrl } from '../../core/links/openLink';
import {
  deleteRecording,
  generateSignedUrl,
  getRecordingTimestamp,
  type RecordingPage,
} from '../../data/recordingPages';
import { Button } from '../../kit/Button';
import { DropdownMenuItem } from '../../kit/DropdownMenu';
import { StatePanel } from '../../kit/States';
import { formatRecorderClock } from '../../shared/clockText';
import { errorText } from '../../shared/errorText';
import { firstText } from '../../shared/json';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import { relativeTime } from '../../shared/relativeTime';
import { extractTitle } from '../../shared/titles';
import { notify } from '../pages/workspaceNotices';
import { DashboardItem } from './DashboardItem';
import styles from './DashboardPage.module.css';

/**
 * Reports both a missing path and a failed request as notices, so the menu item can call it
 * without a catch.
 */
async function downloadDashboardRecording({ properties }: RecordingPage): Promise<void> {
  // audioFilePath takes precedence; filePath is used when the first gives no text.
  const filePath = firstText(properties.audioFilePath, properties.filePath);
  if (!filePath) return notify('This recording does not have a downloadable file path.');
  try {
    // The suffix begins with "&", so the signed URL must already contain a query string. The URL
    // is requested at the moment of the click and not stored with the row.
    await openExternalUrl(`${await generateSignedUrl(filePath)}&download=`);
  } catch (error) {
    logger.error('Failed to download recording:', error);
    notify(errorText(error, 'Failed to prepare recording download.'));
  }
}

interface LatestRecordingsProps {
  recordings: readonly RecordingPage[];
  userId: string;
  onTrashed: () => void;
}

function Recording({
  recording,
  userId,
  onTrashed,
}: Omit<LatestRecordingsProps, 'recordings'> & { recording: RecordingPage }) {
  const { id, properties } = recording;
  // The recording's own title comes first, then its file name, then the fixed text.
  const title = firstText(extractTitle(recording), properties.fileName) ?? 'Untitled recording';
  // onTrashed runs only after deleteRecording has succeeded, so a failed deletion leaves the row
  // in place and shows a notice instead.
  const moveToTrash = async () => {
    try {
      await deleteRecording(id, userId);
      notify('Recording moved to trash.', 'success');
      onTrashed();
    } catch (error) {
      notify(errorText(error, 'Failed to delete recording.'));
    }
  };
  // Number accepts a duration stored as text, so "75" reaches the clock formatter as 75. A
  // timestamp without a relative time reads "Date unavailable".
  return (
    <DashboardItem
      pageId={id}
      title={title}
      symbol={<FileAudio aria-hidden size={18} className={styles.symbol} />}
      facts={() => (
        <>
          <Clock aria-hidden size={12} /> {formatRecorderClock(Number(properties.duration))} /{' '}
          {relativeTime(getRecordingTimestamp(recording)) ?? 'Date unavailable'}
        </>
      )}
    >
      <DropdownMenuItem onClick={() => navigateInApp(buildPagePath(id))}>Play</DropdownMenuItem>
      <DropdownMenuItem onClick={() => downloadDashboardRecording(recording)}>Download</DropdownMenuItem>
      <DropdownMenuItem destructive onClick={moveToTrash}>
        Move to trash
      </DropdownMenuItem>
    </DashboardItem>
  );
}

/**
 * The rest object carries userId and onTrashed unchanged to each row.
 */
export function LatestRecordings({ recordings, ...actions }: LatestRecordingsProps) {
  return (
    <section aria-labelledby="latest-recordings">
      <div className={styles.heading}>
        <div>
          <p className={styles.kicker}>Audio</p>
          <h2 id="latest-recordings">Latest recordings</h2>
        </div>
      </div>
      {recordings.length > 0 ? (
        <ul className={styles.list}>
          {recordings.map((recording) => (
            <Recording key={recording.id} recording={recording} {...actions} />
          ))}
        </ul>
      ) : (
        <StatePanel
          state="empty"
          heading="h3"
          title="No recordings yet"
          text="Your latest audio captures will stay ready here."
        >
          <Button variant="outline" size="sm" onClick={openAudioRecorder}>
            Record something
          </Button>
        </StatePanel>
      )}
    </section>
  );
}
