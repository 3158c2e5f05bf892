import { useState } from 'react';
import { localStore } from '../../../core/safeStorage';

const DATABASE_VIEW_TABS_KEY_PREFIX = 'talvodocs:database-view-tabs:';

export const VIEW_TAB_DISPLAY_MODES = ['tabs', 'dropdown'] as const;
export type TabDisplayMode = (typeof VIEW_TAB_DISPLAY_MODES)[number];

/** Whether a database shows its views as tabs or in a dropdown; kept on this device. */
export function useTabDisplayMode(databaseId: string) {
  const key = DATABASE_VIEW_TABS_KEY_PREFIX + databaseId;
  const [mode, setMode] = useState<TabDisplayMode>(
    () => VIEW_TAB_DISPLAY_MODES.find((known) => known === localStore.getText(key)) ?? 'tabs',
  );
  const changeMode = (next: TabDisplayMode) => {
    localStore.setText(key, next);
    setMode(next);
  };
  return [mode, changeMode] as const;
}
