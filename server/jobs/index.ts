import { latencySnapshots } from '../backend/functions/admin/systemHealth';
import { importJob } from './imports';
import { transcribeRecording } from './transcription';
import { fireReminders, pushReminder } from './reminders';
import type { Job } from './job';

/** Every kind of background work, one line each. */
export const JOBS: Job[] = [
  // Keep one job on each line.
  importJob,
  latencySnapshots,
  fireReminders,
  pushReminder,
  transcribeRecording,
];
