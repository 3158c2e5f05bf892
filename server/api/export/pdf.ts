import { createRequire } from 'node:module';
import { setImmediate as giveWay } from 'node:timers/promises';
import type PDFDocument from 'pdfkit';
import type { Part, Run } from './document';

const fonts = createRequire(import.meta.url);
const fontFile = (name: string) => fonts.resolve(`dejavu-fonts-ttf/ttf/DejaVuSans${name}.ttf`);
const FACES = { text: '', bold: '-Bold', italic: '-Oblique', boldItalic: '-BoldOblique', code: 'Mono' };

const SIZE = 10.5;
const HEADING_SIZES = { 1: 17, 2: 14.5, 3: 12.5 };
const INDENT = 16;
const TABLE_PIECE = 25;
const GRAY = '#59636e';
const LINE = '#d0d7de';
const LINK = '#0550ae';

/** The pictures of a document by their addresses; only those that a PDF can hold. */
export type Pictures = ReadonlyMap<string, Buffer>;

export async function toPdf(title: string, parts: Part[], pictures: Pictures): Promise<Buffer> {
  // Loaded with the first PDF: most runs of the server write none.
  const { default: Document } = await import('pdfkit');
  const pdf = new Document({ size: 'A4', margin: 56, info: { Title: title }, font: fontFile('') });
  for (const [name, file] of Object.entries(FACES)) pdf.registerFont(name, fontFile(file));
  const chunks: Buffer[] = [];
  pdf.on('data', (chunk: Buffer) => chunks.push(chunk));
  const finished = new Promise((resolve, reject) => pdf.on('end', resolve).on('error', reject));

  pdf.font('bold').fontSize(22).text(title);
  pdf.moveDown(0.6);
  for (const part of parts) {
    if (part.kind === 'table') await writeTable(pdf, part.rows);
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
      pdf
        .font('code')
        .fontSize(SIZE - 1.5)
        .fillColor('black')
        .text(part.text, left + INDENT, pdf.y, { width: width - INDENT });
      pdf.moveDown(0.6);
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

/** Long tables take seconds; the server answers others in between. */
async function writeTable(pdf: Pdf, rows: string[][]): Promise<void> {
  pdf.x = pdf.page.margins.left;
  pdf
    .font('text')
    .fontSize(SIZE - 2)
    .fillColor('black');
  for (let start = 0; start < rows.length; start += TABLE_PIECE) {
    pdf.table({
      data: rows.slice(start, start + TABLE_PIECE),
      defaultStyle: { border: 0.5, borderColor: LINE, padding: 4 },
      rowStyles: (row) => (start + row === 0 ? { backgroundColor: '#f6f8fa' } : {}),
    });
    await giveWay();
  }
  pdf.moveDown(0.8);
}

function writeRuns(pdf: Pdf, runs: Run[], { size = SIZE, width = 0, after = 0.5 }): void {
  const shown = runs.filter((run) => run.text !== '');
  if (shown.length === 0) {
    pdf.fontSize(size).moveDown(0.8);
    return;
  }
  shown.forEach((run, index) => {
    const face = run.code ? 'code' : run.bold ? (run.italic ? 'boldItalic' : 'bold') : run.italic ? 'italic' : 'text';
    pdf
      .font(face)
      .fontSize(size)
      .fillColor(run.href ? LINK : 'black')
      .text(run.text, {
        width,
        continued: index < shown.length - 1,
        underline: Boolean(run.underline || run.href),
        strike: Boolean(run.strikethrough),
        link: run.href ?? null,
      });
  });
  pdf.moveDown(after);
}

function writePicture(
  pdf: Pdf,
  { address, caption }: { address: string; caption: string },
  file: Buffer | undefined,
  width: number,
): void {
  const picture = file && sizeOf(pdf, file);
  if (file && picture) {
    const height = pdf.page.height - pdf.page.margins.top - pdf.page.margins.bottom;
    const scale = Math.min(1, width / picture.width, (height * 0.6) / picture.height);
    if (pdf.y + picture.height * scale > pdf.page.height - pdf.page.margins.bottom) pdf.addPage();
    pdf.image(file, pdf.x, pdf.y, { width: picture.width * scale });
    pdf.y += 4;
  }
  const text = caption || (picture ? '' : address);
  if (text)
    pdf
      .font('text')
      .fontSize(SIZE - 1.5)
      .fillColor(GRAY)
      .text(text, { width });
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
