import { navigateInApp } from '../../core/links/openLink';

/** What a notice offers when a provider's key or a setting is missing. */
export const OPEN_AI_SETTINGS = { label: 'AI Settings', onClick: () => navigateInApp('/settings?tab=ai') };
