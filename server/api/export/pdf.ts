import PDFDocument from 'pdfkit';
import type { Part, Run } from './document';
import { type Face, FONT_FILES, splitByFace } from './pdfFonts';
import { convertToPng } from './pdfPictures';

const SIZE = 10.5;
const HEADING_SIZES = { 1: 17, 2: 14.5, 3: 12.5 };
const INDENT = 16;
const POINTS_PER_PIXEL = 0.75;
const GRAY = '#59636e';
const LINE = '#d0d7de';
const LINK = '#0550ae';

/** The stored pictures of a document, by their addresses. */
export type Pictures = ReadonlyMap<string, { name: string; content: Uint8Array }>;

export async function toPdf(title: string, parts: Part[], stored: Pictures): Promise<Uint8Array> {
  const pictures = new Map(stored);
  for (const [address, { name, content }] of stored) {
    const png = await convertToPng(name, Buffer.from(content));
    if (png) pictures.set(address, { name, content: png });
  }
  const pdf = new PDFDocument({ size: 'A4', margin: 56, info: { Title: title }, font: FONT_FILES.text });
  for (const [name, file] of Object.entries(FONT_FILES)) pdf.registerFont(name, file);
  const chunks: Buffer[] = [];
  pdf.on('data', (chunk: Buffer) => chunks.push(chunk));
  const finished = new Promise((resolve, reject) => pdf.on('end', resolve).on('error', reject));

  writeRuns(pdf, [{ text: title, bold: true }], { size: 22, after: 0.6 });
  for (const part of parts) {
    if (part.kind === 'table') writeTable(pdf, part.rows);
    else writePart(pdf, part, pictures);
  }
  pdf.end();
  await finished;
  return Buffer.concat(chunks);
}

type Pdf = InstanceType<typeof PDFDocument>;

function writePart(pdf: Pdf, part: Exclude<Part, { kind: 'table' }>, pictures: Pictures): void {
  const left = pdf.page.margins.left;
  const width = pdf.page.width - left - pdf.page.margins.right;
  pdf.x = left;
  switch (part.kind) {
    case 'heading':
      pdf.moveDown(0.5);
      writeRuns(
        pdf,
        part.runs.map((run) => ({ ...run, bold: true })),
        { size: HEADING_SIZES[part.level], width },
      );
      break;
    case 'text':
      writeRuns(pdf, part.runs, { width });
      break;
    case 'item': {
      const indent = INDENT * (part.depth + 1);
      const mark = { bullet: '•', number: `${part.number}.`, done: '☑', open: '☐' }[part.marker];
      if (pdf.y > pdf.page.height - pdf.page.margins.bottom - SIZE * 1.5) pdf.addPage();
      const top = pdf.y;
      pdf
        .font('text')
        .fontSize(SIZE)
        .fillColor('black')
        .text(mark, left + indent - INDENT, top, { lineBreak: false });
      pdf.x = left + indent;
      pdf.y = top;
      writeRuns(pdf, part.runs, { width: width - indent, after: 0.15 });
      break;
    }
    case 'quote': {
      pdf.x = left + INDENT;
      const top = pdf.y;
      writeRuns(pdf, part.runs, { width: width - INDENT, after: 0 });
      // A quote that runs over to the next page gets its line there.
      const start = pdf.y > top ? top : pdf.page.margins.top;
      pdf
        .moveTo(left + 4, start)
        .lineTo(left + 4, pdf.y)
        .lineWidth(2)
        .strokeColor(LINE)
        .stroke();
      pdf.moveDown(0.5);
      break;
    }
    case 'code':
      pdf.moveDown(0.3);
      pdf.x = left + INDENT;
      writeRuns(pdf, [{ text: part.text, code: true }], { size: SIZE - 1.5, width: width - INDENT, after: 0.6 });
      break;
    case 'divider':
      pdf.moveDown(0.4);
      pdf
        .moveTo(left, pdf.y)
        .lineTo(left + width, pdf.y)
        .lineWidth(0.75)
        .strokeColor(LINE)
        .stroke();
      pdf.moveDown(0.6);
      break;
    case 'image':
      writePicture(pdf, part, pictures.get(part.address), width);
      break;
  }
}

function writeTable(pdf: Pdf, rows: string[][]): void {
  pdf.x = pdf.page.margins.left;
  pdf
    .font('text')
    .fontSize(SIZE - 2)
    .fillColor('black');
  // A cell has one font, so one letter that needs the fallback decides for the whole cell.
  const toCell = (text: string) =>
    splitByFace(text, 'text').some(({ face }) => face === 'fallback') ? { text, font: { src: 'fallback' } } : text;
  pdf.table({
    data: rows.map((row) => row.map(toCell)),
    defaultStyle: { border: 0.5, borderColor: LINE, padding: 4 },
    rowStyles: (row) => (row === 0 ? { backgroundColor: '#f6f8fa' } : {}),
  });
  pdf.moveDown(0.8);
}

function faceOf({ code, bold, italic }: Run): Face {
  if (code) return 'code';
  return bold ? (italic ? 'boldItalic' : 'bold') : italic ? 'italic' : 'text';
}

interface TextLayout {
  size?: number;
  width?: number;
  color?: string;
  /** Room below, in lines. */
  after?: number;
}

function writeRuns(pdf: Pdf, runs: Run[], { size = SIZE, width, color = 'black', after = 0.5 }: TextLayout): void {
  const stretches = runs.flatMap((run) =>
    splitByFace(run.text, faceOf(run)).map((stretch) => ({ ...run, ...stretch })),
  );
  pdf.fontSize(size);
  stretches.forEach(({ face, text, href, underline, strikethrough }, index) => {
    pdf
      .font(face)
      .fillColor(href ? LINK : color)
      .text(text, {
        width,
        continued: index < stretches.length - 1,
        underline: Boolean(underline || href),
        strike: Boolean(strikethrough),
        link: href ?? null,
        // The fallback's lines are lower than the others'.
        ...(face === 'fallback' && { lineGap: size * 0.17, baseline: -size * 0.93 }),
      });
  });
  pdf.font('text').moveDown(stretches.length === 0 ? 0.8 : after);
}

function writePicture(
  pdf: Pdf,
  { address, caption, width: chosenWidth }: Extract<Part, { kind: 'image' }>,
  stored: { name: string; content: Uint8Array } | undefined,
  width: number,
): void {
  const file = stored && Buffer.from(stored.content);
  const picture = file && sizeOf(pdf, file);
  if (file && picture) {
    const height = pdf.page.height - pdf.page.margins.top - pdf.page.margins.bottom;
    const wanted = chosenWidth ? chosenWidth * POINTS_PER_PIXEL : picture.width;
    const scale = Math.min(Math.min(width, wanted) / picture.width, (height * 0.6) / picture.height);
    if (pdf.y + picture.height * scale > pdf.page.height - pdf.page.margins.bottom) pdf.addPage();
    const top = pdf.y;
    pdf.image(file, pdf.x, top, { width: picture.width * scale });
    pdf.y = top + picture.height * scale + 4;
  }
  // A picture that a page cannot show goes along as an attached file.
  if (file && !picture) pdf.file(file, { name: stored.name });
  const whereabouts = picture ? '' : stored ? `Attached image: ${stored.name}` : address;
  const text = [caption, whereabouts].filter(Boolean).join('\n');
  if (text) writeRuns(pdf, [{ text }], { size: SIZE - 1.5, width, color: GRAY, after: 0 });
  pdf.moveDown(0.6);
}

/** null for a picture that is damaged or of a kind that a PDF cannot hold. */
function sizeOf(pdf: Pdf, file: Buffer): { width: number; height: number } | null {
  if (!('openImage' in pdf) || typeof pdf.openImage !== 'function') return null;
  try {
    const { width, height } = pdf.openImage(file);
    return { width, height };
  } catch {
    return null;
  }
}
