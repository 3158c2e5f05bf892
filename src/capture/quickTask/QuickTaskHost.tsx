/*
 * Holds the current opening of Quick Task and shows a created task in the rest of the app. A visit
 * to the address is turned into the window event, so both ways in share one path. The event
 * handler remembers the focus and starts to catch typing while the dialog's code may still be
 * loading.
 */
import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { usePreload } from '../../core/app/AppPart';
import {
  dispatchOpenQuickTask,
  onOpenQuickTask,
  parseQuickTaskUrl,
  QUICK_TASK_PATH,
  type QuickTaskLaunch,
} from '../../core/links/quickTask';
import { useSettings } from '../../core/settings/SettingsProvider';
import { dispatchRowInserted } from '../../data/live/rowSyncEvents';
import { clearDatabaseSnapshot } from '../../database/engine/rows/rowSync';
import { rememberFocus } from '../../kit/hand/focusHandover';
import { catchTyping } from '../../kit/hand/typedAhead';
import { lazyComponent } from '../../kit/lazyComponent';
import { OverlayPart } from '../../kit/OverlayPart';
import { buildPagePath } from '../../shared/pagePaths';
import type { QuickTaskCreation } from '../../shared/quickTask';

const QuickTaskDialog = lazyComponent(async () => ({
  default: (await import('./QuickTaskDialog')).QuickTaskDialog,
}));
const PRELOADED = [QuickTaskDialog];

interface Opening {
  /**
   * Grows when an event arrives during an open dialog, from 1 to 2 for example, so that the dialog
   * mounts afresh with the new launch.
   */
  key: number;
  askedAt: number;
  launch: Partial<QuickTaskLaunch>;
  giveFocusBack: () => boolean;
  stopCatching?: () => void;
}

/** Opens Quick Task on the window event and at its address. */
export function QuickTaskHost({ onRefresh }: { onRefresh: () => void }) {
  const [opening, setOpening] = useState<Opening | null>(null);
  const { isLoaded } = useSettings();
  const { pathname, search } = useLocation();
  const navigate = useNavigate();
  usePreload(PRELOADED);

  useEffect(
    () =>
      onOpenQuickTask((launch) => {
        // Taken before the typing is caught, so that it refers to the place where the person was.
        const giveFocusBack = rememberFocus();
        const stopCatching =
          launch.listen || launch.autoPreview
            ? undefined
            : catchTyping(QUICK_TASK_PATH, { label: 'Text of the new task' });
        // An opening that replaces another keeps the earlier way back, since the focus now lies in
        // the dialog that goes away.
        setOpening((before) => ({
          key: (before?.key ?? 0) + 1,
          askedAt: Date.now(),
          launch,
          stopCatching,
          giveFocusBack: before?.giveFocusBack ?? giveFocusBack,
        }));
      }),
    [],
  );

  // Stands after the effect that subscribes. On a direct visit both run at the first mount, and
  // the event needs its listener by then.
  useEffect(() => {
    if (pathname.replace(/\/$/, '') !== QUICK_TASK_PATH) return;
    dispatchOpenQuickTask(parseQuickTaskUrl(pathname + search) ?? {});
    // Replaces the address, or the Back button would return to it and open the dialog again.
    navigate('/dashboard', { replace: true });
  }, [pathname, search, navigate]);

  const showTask = ({ database, task }: QuickTaskCreation, isStillOpen: boolean) => {
    clearDatabaseSnapshot(database?.id);
    dispatchRowInserted(database?.id, task);
    onRefresh();
    // A late reply does not navigate, because the person has moved on.
    if (database?.id && isStillOpen) navigate(buildPagePath(database.id));
  };

  const close = () => {
    // Also needed when the opening is cancelled before the dialog appears, or keys would still be
    // caught for it.
    opening?.stopCatching?.();
    setOpening(null);
  };

  // A link that submits by itself waits for the settings, or its task would go to the wrong database.
  if (!opening || (opening.launch.autoPreview && !isLoaded)) return null;
  return (
    <OverlayPart onCancel={close}>
      <QuickTaskDialog
        key={opening.key}
        askedAt={opening.askedAt}
        giveFocusBack={opening.giveFocusBack}
        initialText={opening.launch.text}
        autoStartListening={opening.launch.listen}
        autoPreview={opening.launch.autoPreview}
        onTaskCreated={showTask}
        onClose={close}
      />
    </OverlayPart>
  );
}
