/*
 * Lets a person type or speak one sentence and turns it into a task, with a preview first unless
 * the settings skip it. Text, activity, preview and error live in the store of a form object that
 * is made for each mount; the component draws that state and hands edits, submits and the
 * microphone button back to it. Mounting opens the form, and unmounting runs the function that
 * opening returned. After a creation the notice comes first, then the report to the parent, then
 * the closing if the dialog is still open.
 */
import { Mic, Square } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { QUICK_TASK_PATH } from '../../core/links/quickTask';
import { useNotification } from '../../core/notices/NotificationProvider';
import { useSettings } from '../../core/settings/SettingsProvider';
import { Button } from '../../kit/Button';
import { cx } from '../../kit/cx';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { takeTypedAhead } from '../../kit/hand/typedAhead';
import { Spinner } from '../../kit/Spinner';
import { Textarea } from '../../kit/Textarea';
import { getSpeechRecognition } from '../../platform/speech';
import type { QuickTaskCreation, QuickTaskPreview } from '../../shared/quickTask';
import capture from '../capture.module.css';
import { isStillExpected } from '../microphone/isStillExpected';
import styles from './QuickTaskDialog.module.css';
import { createQuickTaskForm } from './quickTaskForm';
import { describeCreation, formatQuickTaskDue, formatQuickTaskRepeat } from './quickTaskTexts';

/** To read what was assumed takes longer. */
const LONG_NOTICE_MS = 15_000;
/**
 * Found out once, when the module loads. Without speech recognition the microphone button is not
 * drawn at all.
 */
const SPEECH_RECOGNITION_AVAILABLE = getSpeechRecognition() !== null;

interface QuickTaskDialogProps {
  /**
   * The time of the request in milliseconds, which may lie well before the mount if the code had
   * to load first. It decides whether listening may begin by itself.
   */
  askedAt: number;
  /** Leads back to where the person was; false when that is not there. */
  giveFocusBack?: () => boolean;
  onClose: () => void;
  /**
   * The flag is false when the reply came after the dialog had closed.
   */
  onTaskCreated: (creation: QuickTaskCreation, isStillOpen: boolean) => void;
  initialText?: string;
  /**
   * A wish that can lapse: with an askedAt twelve seconds ago the dialog opens without listening.
   */
  autoStartListening?: boolean;
  autoPreview?: boolean;
}

/**
 * Draws what was understood before the task is created. Rows without a value are left out, except
 * the due date, which has a row in every case.
 */
function Preview({ understood: { preview, target_database, targetDatabase } }: { understood: QuickTaskPreview }) {
  if (!preview) return null;
  // The reply may name the target in either spelling, and the one with the underscore wins if both
  // are there.
  const target = target_database ?? targetDatabase;
  const repeat = formatQuickTaskRepeat(preview.due);
  const meta = cx('quick-task-dialog__preview-meta', capture.muted);
  return (
    <div className={cx('quick-task-dialog__preview', capture.card, styles.preview)}>
      <strong className="quick-task-dialog__preview-title">{preview.title}</strong>
      {preview.notes && <p>{preview.notes}</p>}
      <p className={meta}>Due: {formatQuickTaskDue(preview.due)}</p>
      {repeat && <p className={meta}>Repeats: {repeat}</p>}
      {preview.priority && <p className={meta}>Priority: {preview.priority}</p>}
      {preview.ambiguities?.length ? (
        <p className={cx('quick-task-dialog__preview-warning', styles.warning)}>{preview.ambiguities.join(' ')}</p>
      ) : null}
      {target?.title && <p className={meta}>Saves to: {target.title}</p>}
    </div>
  );
}

/** Open while it is mounted. Each opening starts afresh, or with the sentence that was left in the one before. */
export function QuickTaskDialog(props: QuickTaskDialogProps) {
  // An omitted text becomes empty, and beginWriting relies on that to tell a link's sentence from
  // one that was left.
  const { askedAt, giveFocusBack, onClose, initialText = '', autoStartListening = false, autoPreview = false } = props;
  const { settings } = useSettings();
  const { showNotification } = useNotification();
  const skipPreview = Boolean(settings.quickTaskSkipPreview);
  // The form is made at the first render and keeps its callbacks from then. They read through this
  // ref, which every render renews, or they would go on using the first props and settings.
  const latest = useRef({ props, settings });
  latest.current = { props, settings };

  // The initialiser runs for the mount, not for later renders, so a changed initialText has no
  // effect on an open dialog. A new opening needs a new key.
  const [form] = useState(() =>
    createQuickTaskForm(
      { text: initialText, listen: autoStartListening && isStillExpected(askedAt), autoPreview },
      {
        // A function and not a value, because the settings may load or change while the dialog is
        // open. An empty database id is passed on as null.
        settings: () => ({
          skipPreview: Boolean(latest.current.settings.quickTaskSkipPreview),
          databaseId: latest.current.settings.quickTaskDatabaseId || null,
        }),
        onCreated(creation, isStillOpen) {
          // Whoever skips the preview has not seen how the sentence was understood. The notice
          // then has to tell it, and stays for fifteen seconds.
          const isUnseen = Boolean(latest.current.settings.quickTaskSkipPreview);
          showNotification({
            type: 'success',
            message: describeCreation(creation, !isUnseen),
            duration: isUnseen ? LONG_NOTICE_MS : undefined,
          });
          // The parent hears of the task before the dialog closes. A late reply does not call
          // onClose, since another opening may be on the screen by then.
          latest.current.props.onTaskCreated(creation, isStillOpen);
          if (isStillOpen) latest.current.props.onClose();
        },
      },
    ),
  );
  // The function that form.open returns becomes the cleanup of the effect, so unmounting closes
  // the form.
  useEffect(form.open, []);
  const { text, activity, understood, error } = useStore(form.store);
  // Listening does not count as busy, so a person can send the sentence while still speaking.
  const isBusy = activity === 'previewing' || activity === 'creating';
  const isListening = activity === 'listening';
  // Names what the next submit does. Once a preview is shown, or if it is skipped, that is the
  // creation.
  const idleLabel = skipPreview || understood?.preview ? 'Create task' : 'Preview task';
  const busyLabel = activity === 'creating' ? 'Creating...' : 'Understanding...';

  const footer = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A preview or an error makes the content longer and can push the buttons out of sight. With
    // nearest, nothing moves if they are visible already.
    if (understood || error) footer.current?.scrollIntoView({ block: 'nearest' });
  }, [understood, error]);

  const sentence = useRef<HTMLTextAreaElement>(null);
  const beginWriting = () => {
    const field = sentence.current;
    // Takes the keys that were typed before this dialog was there. Line breaks become spaces,
    // since the task is one sentence.
    const typed = takeTypedAhead(QUICK_TASK_PATH).replaceAll('\n', ' ');
    // Blank input is dropped, or it would wipe out a sentence that was left. Otherwise Buy and
    // milk on two lines become Buy milk; a space at the end stays, so that typing can go on.
    if (typed.trim() !== '') form.edit((initialText + typed).trimStart());
    field?.focus();
    // Typing replaces the sentence that an earlier opening left. One that a link brought is there to be completed.
    field?.setSelectionRange(initialText === '' ? 0 : field.value.length, field.value.length);
    return false;
  };
  const cancel = () => {
    // Has to come before onClose. Closing alone keeps the sentence for the next opening, which is
    // wanted when the dialog is dismissed in another way, but not on Cancel.
    form.discard();
    onClose();
  };
  const submitOnEnter = (event: KeyboardEvent) => {
    // Shift with Enter still makes a line break. Plain Enter submits, and the line below keeps its
    // line break out of the text.
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    void form.submit();
  };

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="quick-task-dialog" initialFocus={beginWriting} finalFocus={() => !giveFocusBack?.()}>
        <DialogHeader>
          <div className={cx('quick-task-dialog__title-row', styles.titleRow)}>
            <img className="quick-task-dialog__logo" src="/talvomindra_tasks_logo.png" alt="" width={24} height={24} />
            <DialogTitle>Quick Task</DialogTitle>
          </div>
          <DialogDescription>
            Speak or type a task in plain English. TalvoMindra will turn it into a task with due dates and reminders.
          </DialogDescription>
        </DialogHeader>
        <form
          className={cx('quick-task-dialog__form', capture.stack)}
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void form.submit();
          }}
        >
          <div className={cx('quick-task-dialog__input-row', styles.inputRow)}>
            <Textarea
              ref={sentence}
              rows={4}
              aria-label="Task description"
              placeholder="Example: Remind me to pick up the kids at Sam's house tomorrow at 4:30"
              value={text}
              // A disabled field would lose the focus, and with it the second Enter that creates the task.
              readOnly={isBusy}
              aria-disabled={isBusy}
              onChange={(event) => form.edit(event.target.value)}
              onKeyDown={submitOnEnter}
            />
            {SPEECH_RECOGNITION_AVAILABLE && (
              <Button
                className="quick-task-dialog__mic-button"
                variant={isListening ? 'destructive' : 'outline'}
                size="icon"
                aria-label={isListening ? 'Stop listening' : 'Start voice input'}
                disabled={isBusy}
                onClick={form.toggleListening}
              >
                {isListening ? <Square aria-hidden /> : <Mic aria-hidden />}
              </Button>
            )}
          </div>
          <div aria-live="polite" className={styles.live}>
            {understood && !skipPreview && <Preview understood={understood} />}
          </div>
          {error && (
            <p role="alert" className={cx('quick-task-dialog__error', capture.error)}>
              {error}
            </p>
          )}
          <DialogFooter ref={footer} className={cx('quick-task-dialog__footer', styles.footer)}>
            <Button variant="outline" disabled={isBusy} onClick={cancel}>
              Cancel
            </Button>
            <Button type="submit" busy={isBusy} disabled={!text.trim()}>
              {isBusy && <Spinner size="sm" className="quick-task-dialog__spinner" />}
              {isBusy ? busyLabel : idleLabel}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
