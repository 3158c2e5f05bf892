/** A text as somebody typed it, whatever its letter case, and whichever quotation marks, dashes and blanks a program put there. */
export const toTypedText = (text: string): string =>
  text
    .normalize('NFC')
    .replace(/[‘’‚‛ʼ]/g, "'")
    .replace(/[“”„‟]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, '-')
    .replace(/[\u00a0\u2000-\u200a\u202f]/g, ' ')
    .toLowerCase();

/** The same without accents: the form in which texts are searched and searched for. */
export const toPlainText = (text: string): string =>
  toTypedText(text.normalize('NFD').replace(/[\u0300-\u036f]+/g, ''));
