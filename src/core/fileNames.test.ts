// @vitest-environment happy-dom
import { expect, it } from 'vitest';
import { FakeDesktopShell } from '../platform/fakes/desktop';
import { toDownloadName } from './fileNames';
import { saveAttachment } from './saveExportFile';

// The 58 in the last row comes from the limit of 180 bytes: ".zip" takes 4, and each "旅" takes 3,
// so 176 / 3 leaves room for 58.
it.each([
  ['../My Report (final).pdf', 'My-Report-final-.pdf', 'My-Report-final-.pdf'],
  ['旅行.pdf', '旅行.pdf', 'audio.pdf'],
  ['Größe 1.txt', 'Größe-1.txt', 'Gr-e-1.txt'],
  ['a\u202Efdp.exe', 'a-fdp.exe', 'a-fdp.exe'],
  ['???', 'audio.webm', 'audio.webm'],
  [`${'旅'.repeat(100)}.zip`, `${'旅'.repeat(58)}.zip`, 'audio.zip'],
])('saves %.30s under a name that a browser and a shell take', async (name, inBrowser, inShell) => {
  expect(toDownloadName(name, 'audio.webm')).toBe(inBrowser);
  const desktop = new FakeDesktopShell();
  desktop.install();
  await saveAttachment(new Blob(['x']), toDownloadName(name, 'audio.webm')).finally(() => desktop.remove());
  expect(desktop.exports[0]?.fileName).toBe(inShell);
});
