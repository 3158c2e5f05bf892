/*
 * Lets the user pick or drop a Notion export and shows how its upload fares. The upload itself
 * lives in useImportUpload; its state selects the status text, the look of the drop zone and
 * whether the error and file sections appear. Dropped and browsed files take the same path through
 * choose. Once the import has started, the hook's onStarted callback closes the dialog, so the
 * later steps listed here are an outlook and not live progress.
 */
import { CircleAlert, CircleCheck, FileArchive, Upload } from 'lucide-react';
import { type DragEvent, useRef, useState } from 'react';
import {
  CompatButton,
  cx,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
  Progress,
  Spinner,
} from '../../kit';
import { formatFileSize } from '../../shared/fileSize';
import styles from './ImportDialog.module.css';
import { type ImportUpload, useImportUpload } from './useImportUpload';

/**
 * Only the first step follows the upload state. The others are drawn as queued throughout, because
 * the dialog closes before they begin.
 */
const IMPORT_STEPS = [
  { title: 'Upload archive', description: 'Stage the ZIP and verify it is a Notion export.' },
  { title: 'Analyze structure', description: 'Read pages, databases, views, media, and links.' },
  { title: 'Rebuild workspace', description: 'Create TalvoDocs pages, rows, properties, and views.' },
  { title: 'Review results', description: 'Refresh your workspace and continue tracking progress.' },
];

/**
 * Looked up by the upload's state, so a new state there needs an entry here.
 */
const STATES = {
  error: {
    icon: <CircleAlert aria-hidden />,
    label: 'Import needs attention',
    message: 'The upload stopped before TalvoMindra could start rebuilding your workspace.',
  },
  active: {
    icon: <Spinner size="sm" />,
    label: 'Starting import',
    message: 'Uploading and validating the archive. Large Notion exports can take a moment.',
  },
  ready: {
    icon: <CircleCheck aria-hidden />,
    label: 'File selected',
    message: 'TalvoMindra is preparing the archive and will open a live progress notification.',
  },
  idle: {
    icon: <FileArchive aria-hidden />,
    label: 'Ready for a Notion ZIP',
    message: 'Choose a Notion export and TalvoMindra will rebuild pages, databases, media, and views.',
  },
};

/**
 * Has two faces: a progress display while an upload is active, and otherwise a target with a
 * browse button. The active one offers no button, so a second file cannot be browsed for during an
 * upload.
 */
function DropZone({
  upload,
  isOver,
  onChoose,
}: {
  upload: ImportUpload;
  /**
   * True while a file is dragged over the dialog, which may be outside the zone itself.
   */
  isOver: boolean;
  onChoose: (files: File[]) => void;
}) {
  // The real file input is hidden, and the visible button opens it by a click through this ref.
  const picker = useRef<HTMLInputElement>(null);
  if (upload.state === 'active') {
    // The share sent runs from 0 to 1. Rounding down keeps 0.996 at 99, so 100 appears only when
    // everything has left; the bar then gets null in place of a number.
    const percent = Math.floor(upload.sent * 100);
    return (
      <div className={styles.zone}>
        <strong>Validating archive</strong>
        <span className={styles.name}>{upload.file.name}</span>
        {/* Once all is sent, nobody knows how long the check takes. */}
        <Progress
          className={styles.progress}
          aria-label="Import upload in progress"
          value={percent < 100 ? percent : null}
        />
        <p>Next, the live status notification will track created pages and database rows.</p>
      </div>
    );
  }
  return (
    <div className={cx(styles.zone, isOver && styles.over)}>
      <Upload aria-hidden />
      <strong>{isOver ? 'Drop the Notion ZIP to start' : 'Drop your Notion export ZIP'}</strong>
      <p>Notion export ZIP (.zip). Audio stays in recordings.</p>
      <CompatButton variant="primary" onClick={() => picker.current?.click()}>
        Browse Files
      </CompatButton>
      <input
        ref={picker}
        type="file"
        hidden
        accept="application/zip,application/x-zip-compressed,.zip"
        onChange={({ target }) => {
          // Copied into an array before the input is reset, because clearing the value empties the
          // list of files too. If there is no list, an empty array is passed on.
          onChoose([...(target.files ?? [])]);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
    </div>
  );
}

export interface ImportDialogProps {
  isOpen: boolean;
  onClose: () => void;
  user: { id: string } | null;
  /**
   * Passed through to the upload hook, not called by the dialog itself.
   */
  onImportComplete: () => void;
}

export function ImportDialog({ isOpen, onClose, user, onImportComplete }: ImportDialogProps) {
  // Without a user the hook gets an undefined id. Passing onClose as onStarted is what closes the
  // dialog by itself; a failed upload leaves it open with the error.
  const { upload, choose } = useImportUpload(user?.id, { onStarted: onClose, onImportComplete });
  const [isOver, setOver] = useState(false);
  const { icon, label, message } = STATES[upload.state];
  // A file that misses the zone by a little would make the browser leave the app.
  const follow = (event: DragEvent, isInside: boolean) => {
    // Preventing the default of a dragover is also what allows a drop here at all; without it the
    // drop event would not fire.
    event.preventDefault();
    // A leave also bubbles up when the pointer crosses from one child to another. The next
    // dragover, which keeps firing while the file is held, sets the highlight again.
    setOver(isInside);
  };

  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent
        className={styles.dialog}
        onDragOver={(event) => follow(event, true)}
        onDragLeave={(event) => follow(event, false)}
        onDrop={(event) => {
          // A drop is not followed by a dragleave, so the highlight has to be cleared here.
          follow(event, false);
          // The list of dropped files is emptied once the event is over, hence the copy.
          choose([...event.dataTransfer.files]);
        }}
      >
        <DialogHeader>
          <DialogTitle>Import Content</DialogTitle>
          <DialogDescription>
            Bring a Notion export into TalvoMindra with pages, databases, media, and views rebuilt together.
          </DialogDescription>
        </DialogHeader>
        <div className={styles.status} data-state={upload.state} aria-live="polite">
          {icon}
          <div>
            <strong>{label}</strong>
            <p>{message}</p>
          </div>
        </div>
        <DropZone upload={upload} isOver={isOver} onChoose={choose} />
        {upload.state === 'error' && (
          <div className={styles.alert} role="alert">
            <strong>What happened</strong>
            <p>{upload.error}</p>
          </div>
        )}
        {upload.state !== 'idle' && (
          <div className={styles.file}>
            <span>Selected file</span>
            <strong className={styles.name}>{upload.file.webkitRelativePath || upload.file.name}</strong>
            <span>{formatFileSize(upload.file.size)}</span>
          </div>
        )}
        <section aria-labelledby="import-process">
          <div className={styles.heading}>
            <h3 id="import-process">Import process</h3>
            <span>{upload.state === 'active' ? 'Starting now' : `${IMPORT_STEPS.length} steps`}</span>
          </div>
          <ol className={styles.steps}>
            {IMPORT_STEPS.map(({ title, description }, index) => (
              <li key={title} data-state={index === 0 && upload.state !== 'idle' ? upload.state : 'queued'}>
                <strong>{title}</strong>
                <p>{description}</p>
              </li>
            ))}
          </ol>
        </section>
      </DialogContent>
    </Dialog>
  );
}
