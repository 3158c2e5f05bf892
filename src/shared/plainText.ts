/**
 * The form in which texts are searched and searched for: neither letter case nor accents count, nor which apostrophes,
 * quotation marks, dashes and blanks a keyboard or a program has put there.
 */
export const toPlainText = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\u0300-\u036f]+/g, '')
    .normalize('NFC')
    .replace(/[‘’‚‛ʼ]/g, "'")
    .replace(/[“”„‟]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00a0\u2000-\u200a\u202f]/g, ' ')
    .toLowerCase();
