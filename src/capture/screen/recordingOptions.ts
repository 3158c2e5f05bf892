import { z } from 'zod';

const percent = z.number().min(0).max(100);
const pixels = z.number().min(1).max(4096);

/** What the recorder works with. A stored or imported value of the wrong kind falls back to its default. */
const workingSchema = z.object({
  includeScreen: z.boolean().catch(true),
  includeWebcam: z.boolean().catch(false),
  includeSystemAudio: z.boolean().catch(false),
  includeMicrophone: z.boolean().catch(true),
  /** The camera's top-left corner, in percent of the frame. */
  webcamPosition: z.object({ x: percent, y: percent }).catch({ x: 75, y: 75 }),
  /** In pixels of the captured screen. */
  webcamSize: z.object({ width: pixels, height: pixels }).catch({ width: 200, height: 150 }),
  quality: z.enum(['low', 'medium', 'high']).catch('high'),
  format: z.enum(['webm', 'mp4']).catch('webm'),
});

const storedSchema = workingSchema.extend({
  webcamBorderStyle: z.enum(['rounded', 'square', 'circle']).catch('rounded'),
  webcamBorderRadius: z.number().nonnegative().catch(8),
  webcamSnapToGrid: z.boolean().catch(true),
  webcamSnapDistance: z.number().positive().catch(5),
  showPreviewInfo: z.boolean().catch(true),
  autoStartPreview: z.boolean().catch(true),
});

export type WorkingOptions = z.infer<typeof workingSchema>;
export type RecordingOptions = z.infer<typeof storedSchema>;

export const toWorkingOptions = (settings: object): WorkingOptions => workingSchema.parse(settings);
export const toRecordingOptions = (settings: object): RecordingOptions => storedSchema.parse(settings);
