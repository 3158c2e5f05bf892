// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FakeDesktopShell } from '../platform/fakes/desktop';
import { FakeMobileShell } from '../platform/fakes/mobile';
import { MAX_NATIVE_EXPORT_BYTES, saveAttachment, saveExport } from './saveExportFile';

/**
 * The "ä" takes two bytes in UTF-8, so a wrong encoding would change the expected base64. The
 * charset parameter shows that only the bare type is handed over.
 */
const page = new Blob(['# Plän'], { type: 'text/markdown;charset=utf-8' });

describe('saving inside a shell', () => {
  const desktop = new FakeDesktopShell();
  beforeEach(() => void desktop.install());
  afterEach(() => desktop.remove());

  it('hands the file over as text', async () => {
    await expect(saveExport(page, 'Plan.md')).resolves.toEqual({ status: 'saved', fileName: 'Plan.md' });
    // This name has no extension, which is allowed for attachments but not for page exports.
    await saveAttachment(page, 'notes');
    const payload = {
      fileName: 'Plan.md',
      mimeType: 'text/markdown',
      base64: Buffer.from('# Plän').toString('base64'),
    };
    expect(desktop.exports).toEqual([payload, { ...payload, fileName: 'notes', attachment: true }]);
  });

  it('tells why a file was not saved', async () => {
    const save = vi.spyOn(desktop, 'saveExport');
    // A rejection with a bare string has to reach the caller as an Error with the same text.
    save.mockRejectedValueOnce('The disk is full.');
    await expect(saveExport(page, 'Plan.md')).rejects.toThrow('The disk is full.');
    // JSON.parse returns any, which lets a status outside the declared type past the compiler.
    save.mockResolvedValueOnce(JSON.parse('{"status":"maybe"}'));
    await expect(saveExport(page, 'Plan.md')).rejects.toThrow('could not confirm');
    // One byte over the limit; a file of exactly the limit would still go to the shell.
    const large = new Blob([new Uint8Array(MAX_NATIVE_EXPORT_BYTES + 1)]);
    await expect(saveExport(large, 'Plan.md')).rejects.toThrow('50 MB');
  });

  it('prefers the mobile shell’s own way there', async () => {
    // beforeEach has installed the desktop fake, so it is removed first to leave only the mobile
    // one in place.
    desktop.remove();
    const mobile = new FakeMobileShell().install();
    await expect(saveExport(page, 'Plan.md')).resolves.toMatchObject({ status: 'saved' });
    mobile.remove();
  });
});

describe('saving in a browser', () => {
  afterEach(() => void vi.useRealTimers());

  it('starts a download and lets go of the address later', async () => {
    vi.useFakeTimers();
    const revoke = vi.spyOn(URL, 'revokeObjectURL');
    // Replacing click keeps the test from following the link. The mock's contexts still hold the
    // anchor after it has left the page.
    const click = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => undefined);
    await expect(saveExport(page, 'Plan.md')).resolves.toEqual({ status: 'download-started', fileName: 'Plan.md' });
    expect(click.mock.contexts[0]).toMatchObject({ download: 'Plan.md' });
    expect(document.querySelector('a')).toBeNull();
    expect(revoke).not.toHaveBeenCalled();
    // This is the full lifetime of the address, after which it must have been released exactly
    // once.
    vi.advanceTimersByTime(30_000);
    expect(revoke).toHaveBeenCalledTimes(1);
  });

  // One case for each rule: a leading dot, a leading hyphen, an unlisted extension, a slash, and
  // 181 characters before the extension where 180 are allowed.
  it.each(['.hidden.md', '-x.md', 'plan.exe', 'a/b.md', `${'x'.repeat(181)}.md`])(
    'refuses the name %.20s',
    async (name) => {
      await expect(saveExport(page, name)).rejects.toThrow('The export filename is invalid.');
    },
  );

  it('refuses an empty file', async () => {
    await expect(saveExport(new Blob([]), 'Plan.md')).rejects.toThrow('The export was empty.');
  });
});
