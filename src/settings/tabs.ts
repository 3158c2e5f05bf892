/*
 * Defines the settings page's tabs as one ordered list, which pairs each tab's id and texts with
 * the icon and component to draw. Two of the AI panels go through `lazyComponent`, while the other
 * panels are imported directly with this module. The list's type demands at least one entry, so
 * the first can serve as the default without a check for undefined. Adding a tab takes a single
 * entry here, whose position decides where it is shown.
 */
import {
  Brain,
  Clapperboard,
  KeyRound,
  ListChecks,
  type LucideIcon,
  PanelsTopLeft,
  ShieldCheck,
  Sparkles,
  UserRound,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { loadAISettingsPanel, loadMindraProfilesPanel } from '../ai';
import { lazyComponent } from '../kit/lazyComponent';

import { AccountSettings } from './account/AccountSettings';
import { ApiKeysPanel } from './apiKeys/ApiKeysPanel';
import { QuickTaskSettingsPanel } from './capture/QuickTaskSettingsPanel';
import { RecordingPageDefaultsPanel } from './capture/RecordingPageDefaultsPanel';
import { EditorLayoutSettings } from './EditorLayoutSettings';
import { ProfileSettingsPanel } from './profile/ProfileSettingsPanel';

/**
 * The loader resolves to the component itself, so it is wrapped as `default`, the shape of a
 * module with a default export.
 */
const AISettingsPanel = lazyComponent(async () => ({ default: await loadAISettingsPanel() }));
const MindraProfilesPanel = lazyComponent(async () => ({ default: await loadMindraProfilesPanel() }));

export interface SettingsTab {
  /** The value of `?tab=` that opens it. */
  id: string;
  label: string;
  description: string;
  /**
   * A component and not a drawn element, so whoever shows the tab chooses size and colour. The
   * capital lets it be destructured and used as a JSX tag, since React takes lower-case tags for
   * HTML elements.
   */
  Icon: LucideIcon;
  /** May be a lazy component. */
  Panel: ComponentType;
  /** Its form is filled from the user's settings record. */
  editsSettings?: boolean;
}

/** In display order. The first one opens when the address names none. */
export const SETTINGS_TABS: readonly [SettingsTab, ...SettingsTab[]] = [
  { id: 'profile', label: 'Profile', description: 'Identity and avatar', Icon: UserRound, Panel: ProfileSettingsPanel },
  { id: 'account', label: 'Account', description: 'Email and password', Icon: ShieldCheck, Panel: AccountSettings },
  {
    id: 'ai',
    label: 'AI Settings',
    description: 'Models and keys',
    Icon: Sparkles,
    Panel: AISettingsPanel,
    editsSettings: true,
  },
  { id: 'mindras', label: 'Mindras', description: 'AI profiles', Icon: Brain, Panel: MindraProfilesPanel },
  { id: 'api-keys', label: 'API Keys', description: 'External access', Icon: KeyRound, Panel: ApiKeysPanel },
  {
    id: 'editor-layout',
    label: 'Editor Layout',
    description: 'Page width',
    Icon: PanelsTopLeft,
    Panel: EditorLayoutSettings,
    editsSettings: true,
  },
  {
    id: 'quick-task',
    label: 'Quick Task',
    description: 'Target database',
    Icon: ListChecks,
    Panel: QuickTaskSettingsPanel,
    editsSettings: true,
  },
  {
    id: 'recording-pages',
    label: 'Recording Pages',
    description: 'Default page style',
    Icon: Clapperboard,
    Panel: RecordingPageDefaultsPanel,
    editsSettings: true,
  },
];
