import { rowCopying, rowFilling } from '../api/databases/databaseCopies';
import { optionRemoval } from '../api/databases/removedOptions';
import { mentionCopying } from '../api/pages/copyMentions';
import { finishDeletionJob } from '../api/pages/deleteBlocks';
import { subpageMoving } from '../api/pages/moveSubpages';
import { copyWriting } from '../api/pages/savePage';
import { columnReminding } from '../api/reminders/columnReminders';
import { searchIndexJob } from '../api/search/searchIndex';
import { latencySnapshots } from '../backend/functions/admin/systemHealth';
import { runAutomations } from './automations/runAutomations';
import { forgetChanges } from './forgetChanges';
import { importJob } from './imports';
import type { Job } from './job';
import { fireReminders, pushReminder } from './reminders';
import { transcribeRecording } from './transcription';

/** Every kind of background work, one line each. */
export const JOBS: Job[] = [
  // Keep one job on each line.
  finishDeletionJob,
  rowCopying,
  rowFilling,
  optionRemoval,
  mentionCopying,
  copyWriting,
  subpageMoving,
  columnReminding,
  searchIndexJob,
  importJob,
  latencySnapshots,
  forgetChanges,
  fireReminders,
  pushReminder,
  transcribeRecording,
  runAutomations,
];
