/** Runs the browser's copy command over a hidden text area; `onCopy` may put more on the clipboard. */
export function runCopyCommand(text: string, onCopy?: (event: ClipboardEvent) => void): boolean {
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; top: -1000px; opacity: 0';
  const focused = document.activeElement;
  document.body.append(field);
  if (onCopy) document.addEventListener('copy', onCopy, { once: true, capture: true });
  try {
    field.select();
    return document.execCommand('copy');
  } finally {
    if (onCopy) document.removeEventListener('copy', onCopy, { capture: true });
    field.remove();
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  }
}

/** Also works on plain-http addresses, where `navigator.clipboard` is missing. */
export async function copyTextToClipboard(text: string): Promise<void> {
  if (typeof navigator !== 'undefined' && typeof navigator.clipboard?.writeText === 'function') {
    await navigator.clipboard.writeText(text);
    return;
  }
  if (typeof document !== 'undefined' && !runCopyCommand(text)) throw new Error('The browser refused to copy.');
}

/** Spreadsheets and word processors put a picture of the copied text beside it; the text is what was meant. */
export function isTextWithPicture(transfer: Pick<DataTransfer, 'getData'>): boolean {
  const markup = transfer.getData('text/html');
  if (!markup) return false;
  const { body } = new DOMParser().parseFromString(markup, 'text/html');
  for (const source of body.querySelectorAll('style, script')) source.remove();
  return body.textContent.trim() !== '';
}
