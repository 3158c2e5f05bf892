/*
 * Gives a finished file to the user, as base64 text through the mobile or desktop shell, or as a
 * download when neither is present. Name and emptiness are checked first for both ways, while the
 * size limit concerns the shells alone. A shell must answer that the file was saved or that the
 * user cancelled; any other answer is an error. A browser download can only be reported as
 * started, because the page does not learn how it ends.
 */
import { desktopShell } from '../platform/desktop';
import { mobileShell } from '../platform/mobile';
import { isDesktopShell, isMobileNativeShell } from '../platform/shells';
import type { FileExportPayload } from '../platform/types';
import { fileNameLetters } from './fileNames';

/** What the shells take: they hold the whole file as text. */
export const MAX_NATIVE_EXPORT_BYTES = 50 * 1024 * 1024;

export interface ExportSaveResult {
  /**
   * Cancelling is an ordinary result, not an error, so callers must look at the status before they
   * report success.
   */
  status: 'saved' | 'cancelled' | 'download-started';
  fileName: string;
}

/**
 * One character from the letters, then up to 179 letters, dots, underscores or hyphens, then the
 * extension in upper or lower case. For an attachment, the 180 characters are the whole name.
 */
function isValidName(fileName: string, isAttachment: boolean): boolean {
  const letters = fileNameLetters();
  const extension = isAttachment ? '' : '\\.(?:md|html|pdf|csv|svg|png|zip)';
  return new RegExp(`^[${letters}][${letters}._-]{0,179}${extension}$`, 'iu').test(fileName);
}

/** Saves a page export or the picture of a chart. */
export function saveExport(file: Blob, fileName: string): Promise<ExportSaveResult> {
  return saveExportFile(file, fileName, false);
}

/** Saves an attachment or a recording, whatever its kind. */
export function saveAttachment(file: Blob, fileName: string): Promise<ExportSaveResult> {
  return saveExportFile(file, fileName, true);
}

/** Saves a file where the user wants it; the message of a failure is meant for the user. */
export async function saveExportFile(file: Blob, fileName: string, isAttachment = false): Promise<ExportSaveResult> {
  if (!isValidName(fileName, isAttachment)) {
    throw new Error('The export filename is invalid. Rename the page and try again.');
  }
  if (file.size === 0) throw new Error('The export was empty. Please try again.');
  if (!isMobileNativeShell() && !isDesktopShell()) return downloadExportBlob(file, fileName);
  if (file.size > MAX_NATIVE_EXPORT_BYTES) {
    throw new Error('This export exceeds the 50 MB native save limit. Export it from the web app instead.');
  }
  // A type such as "text/markdown;charset=utf-8" is cut to "text/markdown". For page exports the
  // attachment field is absent, not false.
  const payload: FileExportPayload = {
    fileName,
    mimeType: file.type.split(';')[0] ?? '',
    base64: await readBase64(file),
    ...(isAttachment && { attachment: true }),
  };
  // A shell that answers with nothing ends in the error below, not in a failed destructuring.
  const { status } = (await saveInShell(payload)) ?? {};
  if (status !== 'saved' && status !== 'cancelled') {
    throw new Error('The app could not confirm that the export was saved. Please try again.');
  }
  return { status, fileName };
}

async function saveInShell(payload: FileExportPayload) {
  try {
    // The inner awaits are needed: a promise returned without them would reject outside this try,
    // and the catch would miss it.
    return isMobileNativeShell()
      ? await (await mobileShell()).saveFile(payload)
      : await (await desktopShell()).saveExport(payload);
  } catch (error) {
    throw typeof error === 'string' ? new Error(error) : error;
  }
}

function readBase64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onerror = () => reject(new Error('Could not read the export. Please try again.'));
    reader.onabort = () => reject(new Error('Reading the export was interrupted. Please try again.'));
    reader.onload = () => {
      // The result looks like "data:text/plain;base64,SGk="; the shells get only the part after
      // the comma.
      const [head, base64] = typeof reader.result === 'string' ? reader.result.split(',', 2) : [];
      if (head?.endsWith(';base64') && base64) resolve(base64);
      else reject(new Error('The export could not be prepared for saving.'));
    };
    reader.readAsDataURL(file);
  });
}

/** Long enough for a browser that asks first where to save. */
const ADDRESS_LIFETIME_MS = 30_000;

function downloadExportBlob(file: Blob, fileName: string): ExportSaveResult {
  const address = URL.createObjectURL(file);
  const link = document.createElement('a');
  link.href = address;
  link.download = fileName;
  link.hidden = true;
  document.body.append(link);
  try {
    link.click();
  } catch (error) {
    // When the click throws, the timer below is not set, so the address has to be released here.
    URL.revokeObjectURL(address);
    throw error;
  } finally {
    link.remove();
  }
  setTimeout(() => URL.revokeObjectURL(address), ADDRESS_LIFETIME_MS);
  return { status: 'download-started', fileName };
}
