/*
 * A row of icon buttons that start a recording, a quick task, an import or a screen recording.
 * Each press goes through Action, which first closes the sidebar on a phone and then runs the
 * button's own action.
 */
import { AudioLines, MonitorUp, Upload } from 'lucide-react';
import type { ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { openAudioRecorder, useImportDialog } from '../../capture';
import { navigateInApp } from '../../core/links/openLink';
import { dispatchOpenQuickTask } from '../../core/links/quickTask';
import { closeSidebarOnPhone } from '../frame/frameStore';
import styles from './QuickActions.module.css';

interface ActionProps {
  label: string;
  title?: string;
  run: (() => void) | undefined;
  children: ReactNode;
}

/**
 * `label` is what screen readers say and `title` the tooltip, which repeats the label unless
 * given: "Transcribe audio" is read out where the tooltip says "Transcribe".
 */
function Action({ label, title = label, run, children }: ActionProps) {
  // `flushSync` makes React finish the closing before `run` is called. With an ordinary update the
  // sidebar could still be on screen at that point.
  const press = () => {
    // What opens gives the focus back to where it is now: the text, once a phone's sidebar is gone.
    flushSync(closeSidebarOnPhone);
    // Without a `run` the press still closes a phone's sidebar and does nothing more.
    run?.();
  };
  return (
    <button
      type="button"
      className={styles.action}
      aria-label={label}
      title={title}
      // Whoever writes goes on there afterwards.
      onMouseDown={(event) => event.preventDefault()}
      onClick={press}
    >
      {children}
    </button>
  );
}

export function QuickActions() {
  const { openImportDialog } = useImportDialog();
  return (
    <div className={styles.actions}>
      <Action label="Transcribe audio" title="Transcribe" run={openAudioRecorder}>
        <AudioLines aria-hidden />
      </Action>
      <Action label="Quick Task" run={() => dispatchOpenQuickTask({})}>
        <img src="/talvomindra_tasks_logo.png" alt="" />
      </Action>
      <Action label="Import files" run={openImportDialog}>
        <Upload aria-hidden />
      </Action>
      <Action label="Screen Record" run={() => navigateInApp('/screen-record')}>
        <MonitorUp aria-hidden />
      </Action>
    </div>
  );
}
