import type PDFDocument from 'pdfkit';
import type { Look, Run } from './document';
import { type Face, FONT_FILES, isReversedByFont, splitByFace } from './pdfFonts';
import { breakLines, hasRightToLeft, type Line, reverseLetters } from './pdfLines';

/** With the colors of its pages, unless they are black on white. */
export type Pdf = InstanceType<typeof PDFDocument> & { look?: Look };
export type TextLine = Line<Run & { face: Face }>;

/** In font sizes. Every font stands on the same baseline. */
export const LINE_HEIGHT = 1.17;
const BASELINE = 0.93;
const LINK = '#0550ae';
/** What a background shows on both sides of its text. */
const PADDING = 4;

export interface TextBox {
  left: number;
  width: number;
  size: number;
  color?: string;
  background?: string;
  direction?: 'ltr';
}

function faceOf({ code, bold, italic }: Run): Face {
  if (code) return 'code';
  return bold ? (italic ? 'boldItalic' : 'bold') : italic ? 'italic' : 'text';
}

/** By its file: under a registered name, the document's first font would be parsed again at every use. */
const withFace = (pdf: Pdf, face: Face) => pdf.font(FONT_FILES[face]);

export function layOut(pdf: Pdf, runs: Run[], { width, size, direction }: TextBox): TextLine[] {
  const stretches = runs.flatMap((run) =>
    splitByFace(run.text.replaceAll('\t', '    '), faceOf(run)).map((stretch) => ({ ...run, ...stretch })),
  );
  pdf.fontSize(size);
  return breakLines(stretches, {
    width,
    direction,
    measure: ({ face, text }) => withFace(pdf, face).widthOfString(text),
  });
}

export function drawLine(pdf: Pdf, line: TextLine, top: number, box: TextBox): void {
  const { left, width, size, background = pdf.look?.background, color = pdf.look?.color ?? 'black' } = box;
  pdf.fontSize(size);
  const pieces = line.pieces.map((piece) => {
    // A font goes by the script alone: it would turn Arabic numbers round, and no punctuation that stands by itself.
    const isReversed = hasRightToLeft(piece.text) && isReversedByFont(piece.face, piece.text);
    const text = isReversed === piece.isRightToLeft ? piece.text : reverseLetters(piece.text);
    return { ...piece, text, width: withFace(pdf, piece.face).widthOfString(text) };
  });
  let x = line.isRightToLeft ? left + width - pieces.reduce((sum, piece) => sum + piece.width, 0) : left;
  for (const piece of pieces) {
    const { face, text, href, underline, strikethrough } = piece;
    withFace(pdf, face)
      .fillColor(piece.color ?? (href && !background ? LINK : color))
      .text(text, x, top, {
        lineBreak: false,
        baseline: -size * BASELINE,
        underline: Boolean(underline || href),
        strike: Boolean(strikethrough),
        link: href ?? null,
      });
    x += piece.width;
  }
}

/** Begins a new page unless so much still fits on this one. True when it did. */
export function makeRoom(pdf: Pdf, height: number): boolean {
  const isNeeded = pdf.y + height > pdf.page.maxY() && pdf.y > pdf.page.margins.top;
  if (isNeeded) pdf.addPage();
  return isNeeded;
}

/** Writes lines one below the other. `beside` draws what belongs to a line, on the page that the line lands on. */
export function writeLines(pdf: Pdf, lines: TextLine[], box: TextBox, beside?: (top: number, index: number) => void) {
  const height = box.size * LINE_HEIGHT;
  lines.forEach((line, index) => {
    makeRoom(pdf, height);
    const top = pdf.y;
    if (box.background) pdf.rect(box.left - PADDING, top, box.width + 2 * PADDING, height).fill(box.background);
    drawLine(pdf, line, top, box);
    beside?.(top, index);
    pdf.y = top + height;
  });
}
