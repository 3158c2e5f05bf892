/*
 * Offers the dashboard's shortcuts for recording, screen capture, chat and import. The shortcuts
 * either navigate inside the app or call an opener from another module, so this code holds no
 * state and does no capturing itself.
 */
import { FolderOpen, type LucideIcon, Mic, MonitorUp, Sparkles } from 'lucide-react';
import { openNewChat } from '../../ai';
import { openAudioRecorder, useImportDialog } from '../../capture';
import { navigateInApp } from '../../core/links/openLink';
import { Button } from '../../kit/Button';
import lists from '../lists.module.css';
import dashboard from './DashboardPage.module.css';
import styles from './QuickCapture.module.css';

/**
 * Draws one shortcut. The explicit button type keeps it from submitting a form it might be placed
 * in, since a plain button submits by default.
 */
function Tool({ Icon, title, text, run }: { Icon: LucideIcon; title: string; text: string; run: () => void }) {
  return (
    <button type="button" className={styles.tool} onClick={run}>
      <Icon aria-hidden size={18} />
      <span className={lists.text}>
        <strong>{title}</strong>
        <span>{text}</span>
      </span>
    </button>
  );
}

export function QuickCapture() {
  // The default applies only when the context supplies no openImportDialog, as can happen outside
  // ImportHost; the button then leads to the files screen instead of doing nothing.
  const { openImportDialog = () => navigateInApp('/files') } = useImportDialog();
  return (
    <div className={styles.area}>
      <section className={styles.panel} aria-labelledby="quick-capture">
        <p className={dashboard.kicker}>Quick capture</p>
        <h2 id="quick-capture">Capture what matters</h2>
        <p className={dashboard.muted}>Record an idea, conversation, or reminder while it is fresh.</p>
        <Button variant="outline" onClick={openAudioRecorder}>
          <Mic aria-hidden /> Start recording
        </Button>
      </section>
      <fieldset className={styles.tools} aria-label="More ways to capture and create">
        <Tool
          Icon={MonitorUp}
          title="Screen record"
          text="Capture a walkthrough"
          run={() => navigateInApp('/screen-record')}
        />
        <Tool Icon={Sparkles} title="New AI chat" text="Work with your memories" run={openNewChat} />
        <Tool Icon={FolderOpen} title="Browse files" text="Import existing material" run={openImportDialog} />
      </fieldset>
    </div>
  );
}
