/*
 * Defines the shape and defaults of a user's settings, and how partial changes are laid over them.
 * layOver combines raw records without filling gaps, so it also serves to join changes that still
 * wait to be stored. mergeSettings takes the same step and then normalizes the layout and the two
 * groups, which makes the result complete. Both build new objects and leave their arguments as
 * they are.
 */
import { asRecord, type JsonRecord } from '../../shared/json';
import {
  RECORDING_PAGE_DEFAULTS,
  type RecordingKind,
  type RecordingPageDefault,
  type RecordingPageDefaults,
  resolveRecordingPageDefaults,
} from '../../shared/recordingPageDefaults';
import {
  DEFAULT_AI_MODEL,
  DEFAULT_AI_PROVIDER,
  DEFAULT_QUICK_TASK_MODEL,
  DEFAULT_QUICK_TASK_PROVIDER,
} from '../config';

export const EDITOR_LAYOUTS = ['comfortable', 'wide', 'full'] as const;
export type EditorLayout = (typeof EDITOR_LAYOUTS)[number];
export const DEFAULT_EDITOR_LAYOUT: EditorLayout = 'comfortable';

/**
 * A value outside the list, such as 'narrow', becomes 'comfortable'.
 */
export function normalizeEditorLayout(value: unknown): EditorLayout {
  return EDITOR_LAYOUTS.find((layout) => layout === value) ?? DEFAULT_EDITOR_LAYOUT;
}

export interface ConversationSettings {
  isEnabled: boolean;
  selectedVoice: string | null;
  stability: number;
  similarity: number;
  style: string;
}

/** One record for each user, the same on all of their devices. Keys that are not named here stay in it. */
export interface UserSettings {
  selectedLLM: string;
  defaultModel: string;
  mainChatSessionId: string | null;
  selectedModels: string[];
  readAloud: boolean;
  ttsProvider: string;
  selectedVoice: string;
  editorPageWidth: EditorLayout;
  recordingPageDefaults: RecordingPageDefaults;
  conversationSettings: ConversationSettings;
  quickTaskDatabaseId: string | null;
  talvoDocsHomeDatabaseId: string | null;
  quickTaskSkipPreview: boolean;
  quickTaskProvider: string;
  quickTaskModel: string;
  theme?: string;
  temperature?: number;
  provider?: string;
  model?: string;
  [key: string]: unknown;
}

/** What was changed, and nothing else: another device may be changing the rest. */
export type SettingsPatch = Omit<Partial<UserSettings>, 'conversationSettings' | 'recordingPageDefaults'> & {
  /**
   * Partial inside the group too, so a change of stability need not carry a similarity that may be
   * out of date.
   */
  conversationSettings?: Partial<ConversationSettings>;
  recordingPageDefaults?: Partial<Record<RecordingKind, Partial<RecordingPageDefault>>>;
};

export const DEFAULT_SETTINGS: UserSettings = {
  selectedLLM: DEFAULT_AI_PROVIDER,
  defaultModel: DEFAULT_AI_MODEL,
  mainChatSessionId: null,
  selectedModels: [DEFAULT_AI_MODEL],
  readAloud: false,
  ttsProvider: 'elevenlabs',
  selectedVoice: '21m00Tcm4TlvDq8ikWAM',
  editorPageWidth: DEFAULT_EDITOR_LAYOUT,
  recordingPageDefaults: RECORDING_PAGE_DEFAULTS,
  conversationSettings: {
    isEnabled: false,
    selectedVoice: null,
    stability: 0.5,
    similarity: 0.75,
    style: 'balanced',
  },
  quickTaskDatabaseId: null,
  talvoDocsHomeDatabaseId: null,
  quickTaskSkipPreview: false,
  quickTaskProvider: DEFAULT_QUICK_TASK_PROVIDER,
  quickTaskModel: DEFAULT_QUICK_TASK_MODEL,
};

/**
 * A tree of key names. A key listed at some level is merged in turn; the values below an empty
 * object are replaced whole, as a cover is.
 */
interface Parts {
  [key: string]: Parts;
}

/** The parts of the record whose settings are changed one by one. */
const PARTS: Parts = { conversationSettings: {}, recordingPageDefaults: { screen: {}, audio: {} } };

/** A record, or earlier changes, with changes over it. */
export function layOver(record: JsonRecord, changes: JsonRecord, parts = PARTS): JsonRecord {
  // Only groups that the changes contain are merged; the others come from the record. With {
  // cover: null } stored for audio and { icon: '🎧' } changed, audio ends up with both keys.
  const laid = Object.entries(parts)
    .filter(([part]) => part in changes)
    .map(([part, inner]) => [part, layOver(asRecord(record[part]), asRecord(changes[part]), inner)]);
  // The merged groups must come last: the spread of the changes has just put their partial groups
  // in place of the record's.
  return { ...record, ...changes, ...Object.fromEntries(laid) };
}

/** The settings with the changes over them, complete. */
export function mergeSettings(settings: UserSettings, changes: SettingsPatch): UserSettings {
  // Merging comes before normalizing, so a group given in part is completed from the current
  // settings first, and from the defaults only where those lack a value.
  const merged = layOver(settings, changes);
  return {
    ...settings,
    ...merged,
    editorPageWidth: normalizeEditorLayout(merged.editorPageWidth),
    recordingPageDefaults: resolveRecordingPageDefaults(merged.recordingPageDefaults),
    conversationSettings: { ...DEFAULT_SETTINGS.conversationSettings, ...asRecord(merged.conversationSettings) },
  };
}
