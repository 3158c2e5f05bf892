/*
 * Shows the settings screen: the list of tabs and the panel of the open one. useActiveTab keeps
 * the open tab and the `tab` parameter of the address in step, in both directions. Panels that
 * edit settings stand behind StoredSettingsGate, so they do not mount before the settings have
 * been read. While changes are unsaved, the header says so and the guard against leaving the page
 * is on.
 */
import { Suspense, useState } from 'react';
import { useSearchParams } from 'react-router';
import { usePageMetadata } from '../core/app/pageMetadata';
import { useSettings } from '../core/settings/SettingsProvider';
import { useBeforeUnloadGuard } from '../data/autosave/useBeforeUnloadGuard';
import { cx } from '../kit/cx';
import { LoadingSpinner } from '../kit/LoadingSpinner';
import { ScreenHeader } from '../kit/ScreenHeader';
import { StoredSettingsGate } from './StoredSettingsGate';
import styles from './settings.module.css';
import { SETTINGS_TABS, type SettingsTab } from './tabs';

/**
 * A bare address opens this tab, so reordering SETTINGS_TABS changes the default.
 */
const [FIRST_TAB] = SETTINGS_TABS;

/** The tab that the address names. An address that names none leaves the open tab as it is. */
function useActiveTab(): [SettingsTab, (tab: SettingsTab) => void] {
  const [query, setQuery] = useSearchParams();
  // An unknown id gives undefined, just like a missing parameter.
  const named = SETTINGS_TABS.find(({ id }) => id === query.get('tab'));
  const [state, setState] = useState({ named, active: named ?? FIRST_TAB });
  // Setting state while rendering makes React render again at once, before the children. The
  // condition stops the loop, since on the next pass both values are equal. When the address loses
  // its `tab`, `named` is undefined and the open tab stays.
  if (named !== state.named) setState({ named, active: named ?? state.active });

  const choose = (tab: SettingsTab) => {
    // The tab has to be stored here, not just in the address. Choosing the first tab removes the
    // parameter, so the line above finds nothing named and keeps state.active, which by then must
    // be the first tab.
    setState({ named, active: tab });
    // A copy keeps the address's other parameters and leaves the current query object unchanged.
    const next = new URLSearchParams(query);
    if (tab === FIRST_TAB) next.delete('tab');
    else next.set('tab', tab.id);
    // Replacing the history entry lets Back leave the settings instead of stepping through the
    // tabs visited.
    setQuery(next, { replace: true });
  };
  return [state.active, choose];
}

export function SettingsPage() {
  const [active, choose] = useActiveTab();
  const { wasRead, unsaved } = useSettings();
  useBeforeUnloadGuard(unsaved !== null);
  usePageMetadata({ title: 'Settings' });
  // This only creates the element. The panel's code runs once it is rendered, which for a gated
  // panel is after the gate lets it through.
  const panel = <active.Panel />;
  return (
    <div className={styles.page}>
      <ScreenHeader
        kicker="Workspace preferences"
        title="Settings"
        description="Manage your account, AI providers and recording defaults."
      >
        {wasRead && (
          <span
            className={cx(styles.synced, unsaved && styles.waiting)}
            role="status"
            aria-label={unsaved ? undefined : 'Settings are synced'}
          >
            {unsaved ? 'Changes not saved yet' : 'Synced workspace'}
          </span>
        )}
      </ScreenHeader>
      <div className={styles.body}>
        <nav className={styles.tabs} aria-label="Settings sections">
          {SETTINGS_TABS.map((tab) => (
            <button
              key={tab.id}
              type="button"
              className={cx(styles.tab, tab === active && 'is-active')}
              aria-current={tab === active ? 'page' : undefined}
              onClick={() => choose(tab)}
            >
              <tab.Icon aria-hidden />
              <span>
                <strong>{tab.label}</strong> <small>{tab.description}</small>
              </span>
            </button>
          ))}
        </nav>
        <Suspense key={active.id} fallback={<LoadingSpinner />}>
          {active.editsSettings ? <StoredSettingsGate>{panel}</StoredSettingsGate> : panel}
        </Suspense>
      </div>
    </div>
  );
}
