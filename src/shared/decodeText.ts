/**
 * The text of a file that somebody brings: UTF-8, UTF-16 with a mark that tells so, or the letters of Western Windows,
 * which spreadsheets still save.
 */
export function decodeText(bytes: Uint8Array): string {
  const [first = 0, second = 0] = bytes;
  const mark = first * 256 + second;
  if (mark === 0xfffe || mark === 0xfeff)
    return new TextDecoder(mark === 0xfffe ? 'utf-16le' : 'utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    const text = new TextDecoder().decode(bytes);
    return isMostlyWhole(text) ? text : new TextDecoder('windows-1252').decode(bytes);
  }
}

/** Whether only a few letters are damaged. Of a text in another encoding, hardly any accented letter is whole. */
function isMostlyWhole(text: string): boolean {
  let whole = 0;
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at);
    if (code > 0x7f) whole += code === 0xfffd ? -1 : 1;
  }
  return whole >= 0;
}
