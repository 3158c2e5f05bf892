/*
 * Lets the user choose a format and whether subpages come along, shows the resulting file name,
 * and hands both choices to the caller's export function. While the returned promise is pending,
 * all controls and ways to close are disabled. Success closes the dialog; a failure keeps it open
 * with the message and the choices intact.
 */
import { FileCode, FileDown, FileSpreadsheet, FileText } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../kit/Dialog';
import { Spinner } from '../../kit/Spinner';
import { StatusBadge } from '../../kit/StatusBadge';
import { errorText } from '../../shared/errorText';
import type { PageRecord } from '../../shared/records';
import { extractTitle } from '../../shared/titles';
import {
  buildExportFileName,
  EXPORT_FAILED,
  findExportFormat,
  getExportFormatsForType,
  PAGE_EXPORT_FORMATS,
  type PageExportOptions,
} from './exportFormats';
import styles from './PageExportDialog.module.css';

/**
 * Keyed by format id, so a new format needs an entry here to have an icon.
 */
const ICONS = { md: <FileText />, html: <FileCode />, pdf: <FileDown />, csv: <FileSpreadsheet /> };

interface PageExportDialogProps {
  isOpen: boolean;
  onClose: () => void;
  page: PageRecord;
  subpageCount: number;
  /**
   * The promise must settle, since the dialog cannot be closed before that. It must reject on
   * failure, because resolving closes the dialog as a success.
   */
  onConfirmExport: (formatId: string, options: PageExportOptions) => Promise<void>;
}

/** It stays mounted while closed, so that the last choice is there at the next opening. */
export function PageExportDialog({ isOpen, onClose, page, subpageCount, onConfirmExport }: PageExportDialogProps) {
  const [choice, setChoice] = useState({ formatId: 'md', includeChildren: false });
  const [isExporting, setExporting] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const { includeChildren } = choice;
  // The remembered format may not suit the page at hand. After `csv` was chosen for a database, an
  // ordinary page finds no such format and falls back to the first in the list. The stored choice
  // stays `csv`, so use `format.id` and not `choice.formatId` from here on.
  const format = findExportFormat(choice.formatId, page.type) ?? PAGE_EXPORT_FORMATS[0];
  const title = extractTitle(page) || 'Untitled';

  // Merges one changed field into the choice and clears the message of an earlier attempt, which
  // no longer applies to it.
  const choose = (change: Partial<typeof choice>) => {
    setChoice({ ...choice, ...change });
    setError(null);
  };
  const confirm = async () => {
    setExporting(true);
    setError(null);
    // The failure handler is the second argument of `then`, so it answers only for the export and
    // not for an error thrown by `onClose`.
    await onConfirmExport(format.id, { includeChildren }).then(onClose, (failure: unknown) =>
      setError(errorText(failure, EXPORT_FAILED)),
    );
    // Reached after a failure too, because the handler above turns the rejection into a normal
    // result. The buttons then work again for another try.
    setExporting(false);
  };

  // Requests to close that come from the dialog itself are ignored during an export. Enter toggles
  // the subpages box as well, since browsers toggle a checkbox with Space only. When the count is
  // 0 the badge is left out and the text says `nested` in place of a number.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && !isExporting && onClose()}>
      <DialogContent closeDisabled={isExporting}>
        <DialogHeader>
          <DialogTitle>Export Page</DialogTitle>
          <DialogDescription>Export “{title}” as a file or archive.</DialogDescription>
        </DialogHeader>
        <fieldset className={styles.section} aria-label="Export format" disabled={isExporting}>
          <legend>Export Format</legend>
          {getExportFormatsForType(page.type).map(({ id, label, extension }) => (
            <label key={id} className={styles.format}>
              <input type="radio" name="format" checked={id === format.id} onChange={() => choose({ formatId: id })} />
              {ICONS[id]}
              <strong>{label}</strong>
              <small>.{extension}</small>
            </label>
          ))}
        </fieldset>
        <fieldset className={styles.section} disabled={isExporting}>
          <legend>Options</legend>
          <label className={styles.option}>
            <input
              type="checkbox"
              checked={includeChildren}
              onChange={() => choose({ includeChildren: !includeChildren })}
              onKeyDown={(event) => event.key === 'Enter' && choose({ includeChildren: !includeChildren })}
            />
            <strong>Include subpages</strong>
            {subpageCount > 0 && (
              <StatusBadge>
                {subpageCount} {subpageCount === 1 ? 'subpage' : 'subpages'}
              </StatusBadge>
            )}
            <small>
              Export this page and all {subpageCount || 'nested'} child pages into a structured ZIP archive.
            </small>
          </label>
        </fieldset>
        <p className={styles.preview}>
          Export output: <code>{buildExportFileName(title, format.extension, { includeChildren })}</code>
        </p>
        {error && (
          <p role="alert" className={styles.error}>
            {error}
          </p>
        )}
        <DialogFooter>
          <Button variant="outline" disabled={isExporting} onClick={onClose}>
            Cancel
          </Button>
          <Button busy={isExporting} onClick={confirm}>
            {isExporting && <Spinner />}
            {isExporting ? 'Exporting...' : `Export ${includeChildren ? 'Archive' : format.label}`}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
