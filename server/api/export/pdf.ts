import PDFDocument from 'pdfkit';
import type { Look, PageHead, Part, Run } from './document';
import { FONT_FILES } from './pdfFonts';
import { unpacksAsSized } from './pdfPictures';
import { heightOfFirstRows, writeTable } from './pdfTable';
import { drawLine, LINE_HEIGHT, layOut, makeRoom, type Pdf, type TextBox, writeLines } from './pdfText';

const SIZE = 10.5;
const TABLE_SIZE = SIZE - 2;
const HEADING_SIZES = { 1: 17, 2: 14.5, 3: 12.5 };
/** Of headings one below the other, so many stay together with what follows them. */
const MOST_HEADINGS = 4;
const INDENT = 16;
const COVER_HEIGHT = 150;
const ICON_SIZE = 40;
const POINTS_PER_PIXEL = 0.75;
const GRAY = '#59636e';
const LINE = '#d0d7de';

/** The stored pictures of a document, by their addresses. */
export type Pictures = ReadonlyMap<string, { name: string; content: Uint8Array }>;

/** What the PDF writer makes of a picture's file. */
interface OpenedImage {
  width: number;
  height: number;
  orientation?: number;
  obj: { data: object; end(): void } | null;
  embed(pdf: Pdf): void;
}

declare global {
  namespace PDFKit.Mixins {
    // The package's types leave out that a picture can be opened first.
    interface PDFImage {
      openImage(file: Buffer): OpenedImage;
      image(opened: OpenedImage, x: number, y: number, options: ImageOption): this;
    }
  }
}

interface Picture {
  image: OpenedImage;
  width: number;
  height: number;
}

/** The pictures that addresses hold themselves, such as "data:image/png;base64,...". */
export async function readDataAddresses(head: PageHead, parts: readonly Part[]): Promise<Pictures> {
  const pictures = new Map<string, { name: string; content: Uint8Array }>();
  for (const part of [head.cover, head.icon, ...parts]) {
    if (part?.kind !== 'image' || !/^data:/i.test(part.address)) continue;
    const file = await fetch(part.address).then(
      (reply) => reply.blob(),
      () => new Blob(),
    );
    const ending = /^image\/(\w+)/.exec(file.type)?.[1] ?? 'png';
    pictures.set(part.address, { name: `picture.${ending}`, content: new Uint8Array(await file.arrayBuffer()) });
  }
  return pictures;
}

export async function toPdf(head: PageHead, parts: Part[], pictures: Pictures): Promise<Uint8Array> {
  const options = { size: 'A4', margin: 56, info: { Title: head.title }, font: FONT_FILES.text };
  const pdf: Pdf = Object.assign(new PDFDocument(options), { look: head.look });
  const chunks: Buffer[] = [];
  pdf.on('data', (chunk: Buffer) => chunks.push(chunk));
  const finished = new Promise((resolve, reject) => pdf.on('end', resolve).on('error', reject));

  const { background } = head.look ?? {};
  const colorPage = () => background && pdf.rect(0, 0, pdf.page.width, pdf.page.height).fill(background);
  colorPage();
  pdf.on('pageAdded', colorPage);
  writeHead(pdf, head, pictures);
  parts.forEach((part, index) => {
    if (part.kind === 'heading') {
      const height = heightOfStart(pdf, parts.slice(index, index + MOST_HEADINGS), pictures);
      if (height < pageHeight(pdf)) makeRoom(pdf, height);
    }
    writePart(pdf, part, pictures);
  });
  pdf.end();
  await finished;
  return Buffer.concat(chunks);
}

/** The room for what stands at this depth of a list. */
function textBox({ page }: Pdf, size = SIZE, depth = 0): TextBox {
  const { left, right } = page.margins;
  const width = page.width - left - right;
  const indent = Math.min(INDENT * depth, width / 2);
  return { left: left + indent, width: width - indent, size };
}

const pageHeight = ({ page }: Pdf) => page.maxY() - page.margins.top;

function skipLines(pdf: Pdf, count: number, size = SIZE): void {
  pdf.y += count * size * LINE_HEIGHT;
}

const headingBox = (pdf: Pdf, { level, look, depth }: Extract<Part, { kind: 'heading' }>): TextBox => ({
  ...textBox(pdf, HEADING_SIZES[level], depth),
  ...look,
});

const inBold = (runs: Run[]): Run[] => runs.map((run) => ({ ...run, bold: true }));

/** The height of headings and of the beginning of what follows them, which belong on one page. */
function heightOfStart(pdf: Pdf, parts: readonly Part[], pictures: Pictures): number {
  const twoLines = 2 * SIZE * LINE_HEIGHT;
  let height = 0;
  for (const part of parts) {
    if (part.kind === 'table') return height + heightOfFirstRows(pdf, part.rows, textBox(pdf, TABLE_SIZE, part.depth));
    if (part.kind === 'image') return height + heightOfPicture(pdf, part, pictures) + twoLines;
    if (part.kind !== 'heading') return height + twoLines;
    const box = headingBox(pdf, part);
    const lines = layOut(pdf, inBold(part.runs), box).length;
    height += (0.5 * SIZE + (lines + 0.5) * box.size) * LINE_HEIGHT;
  }
  return height;
}

/** `after` is the room below, in lines. */
function writeRuns(pdf: Pdf, runs: Run[], box: TextBox, after = 0.5): void {
  const lines = layOut(pdf, runs, box);
  writeLines(pdf, lines, box);
  skipLines(pdf, lines.length === 0 ? 0.8 : after, box.size);
}

/** Writes a text that is indented from the margin at which it begins. `beside` gets the room left free. */
function writeIndented(
  pdf: Pdf,
  { runs, look }: { runs: Run[]; look?: Look },
  depth: number,
  beside?: (place: { left: number; top: number; index: number; isRightToLeft: boolean }) => void,
): void {
  const { left } = textBox(pdf);
  const indented = textBox(pdf, SIZE, depth);
  const box = { ...indented, left, ...look };
  const laidOut = layOut(pdf, runs, box);
  const lines = laidOut.length > 0 ? laidOut : [{ pieces: [], isRightToLeft: false }];
  const isRightToLeft = lines[0]?.isRightToLeft ?? false;
  const besideLeft = isRightToLeft ? left + box.width : indented.left - INDENT;
  writeLines(pdf, lines, isRightToLeft ? box : { ...box, left: indented.left }, (top, index) =>
    beside?.({ left: besideLeft, top, index, isRightToLeft }),
  );
}

function writeItem(pdf: Pdf, item: Extract<Part, { kind: 'item' }>): void {
  const { marker, number, depth } = item;
  const mark = { bullet: '•', toggle: '•', number: `${number}.`, done: '☑', open: '☐' }[marker];
  writeIndented(pdf, item, depth + 1, ({ left, top, index, isRightToLeft }) => {
    if (index > 0) return;
    const [line] = layOut(pdf, [{ text: isRightToLeft ? `\u200f${mark}` : mark }], textBox(pdf));
    if (line) drawLine(pdf, line, top, { left, width: INDENT, size: SIZE });
  });
  skipLines(pdf, 0.15);
}

function writePart(pdf: Pdf, part: Part, pictures: Pictures): void {
  const { depth = 0 } = part;
  const { left, width } = textBox(pdf, SIZE, depth);
  switch (part.kind) {
    case 'heading':
      skipLines(pdf, 0.5);
      writeRuns(pdf, inBold(part.runs), headingBox(pdf, part));
      break;
    case 'text':
      if (depth > 0) {
        writeIndented(pdf, part, depth);
        skipLines(pdf, 0.5);
      } else {
        writeRuns(pdf, part.runs, { ...textBox(pdf), ...part.look });
      }
      break;
    case 'item':
      writeItem(pdf, part);
      break;
    case 'quote':
      writeIndented(pdf, part, depth + 1, (place) => {
        const x = place.left + (place.isRightToLeft ? INDENT - 5 : 3);
        pdf.rect(x, place.top, 2, SIZE * LINE_HEIGHT).fill(LINE);
      });
      skipLines(pdf, 0.5);
      break;
    case 'code': {
      const box = { left: left + INDENT, width: width - INDENT, size: SIZE - 1.5, direction: 'ltr' } as const;
      skipLines(pdf, 0.3);
      writeRuns(pdf, [{ text: part.text, code: true }], box, 0.6);
      break;
    }
    case 'divider':
      skipLines(pdf, 0.4);
      pdf.rect(left, pdf.y, width, 0.75).fill(LINE);
      skipLines(pdf, 0.6);
      break;
    case 'image':
      writePicture(pdf, part, pictures);
      break;
    case 'table':
      writeTable(pdf, part.rows, textBox(pdf, TABLE_SIZE, part.depth), LINE);
      skipLines(pdf, 0.7);
      break;
  }
}

/** The cover across the top of the first page, the icon and the title. */
function writeHead(pdf: Pdf, { title, icon, cover }: PageHead, pictures: Pictures): void {
  const coverPicture = cover?.kind === 'image' ? openPicture(pdf, pictures.get(cover.address)) : null;
  const iconPicture = icon?.kind === 'image' ? openPicture(pdf, pictures.get(icon.address)) : null;
  const { width } = pdf.page;
  if (cover?.kind === 'color') pdf.rect(0, 0, width, COVER_HEIGHT).fill(cover.color);
  if (cover?.kind === 'image' && coverPicture) {
    const filling = Math.max(width / coverPicture.width, COVER_HEIGHT / coverPicture.height);
    const scale = cover.zoom === 100 ? filling : (width * cover.zoom) / 100 / coverPicture.width;
    const x = ((width - coverPicture.width * scale) * cover.x) / 100;
    const y = ((COVER_HEIGHT - coverPicture.height * scale) * cover.y) / 100;
    pdf.save().rect(0, 0, width, COVER_HEIGHT).clip();
    pdf.image(coverPicture.image, x, y, { scale }).restore();
  }
  if (cover?.kind === 'color' || coverPicture) pdf.y = COVER_HEIGHT + 24;

  if (icon?.kind === 'emoji') writeRuns(pdf, [{ text: icon.text }], textBox(pdf, ICON_SIZE * 0.8), 0.15);
  if (iconPicture) {
    const top = pdf.y;
    pdf.image(iconPicture.image, pdf.page.margins.left, top, { fit: [ICON_SIZE, ICON_SIZE], valign: 'bottom' });
    pdf.y = top + ICON_SIZE + 8;
  }
  writeRuns(pdf, [{ text: title, bold: true }], textBox(pdf, 22), 0.6);
  // What cannot be drawn is named or attached, like any other picture.
  if (cover?.kind === 'image' && !coverPicture) writePicture(pdf, { ...cover, caption: 'Cover' }, pictures);
  if (icon?.kind === 'image' && !iconPicture) writePicture(pdf, { ...icon, caption: 'Page icon' }, pictures);
}

/** A picture fills the width of the text and a good half of the page at most. */
function scaleOnPage(
  pdf: Pdf,
  { width, height }: { width: number; height: number },
  part: Extract<Part, { kind: 'image' }>,
): number {
  const wanted = part.width ? part.width * POINTS_PER_PIXEL : width;
  return Math.min(Math.min(textBox(pdf, SIZE, part.depth).width, wanted) / width, (pageHeight(pdf) * 0.6) / height);
}

/** Only measured: opened for drawing, a picture would be stored once more. */
function heightOfPicture(pdf: Pdf, part: Extract<Part, { kind: 'image' }>, pictures: Pictures): number {
  try {
    const image = pdf.openImage(Buffer.from(pictures.get(part.address)?.content ?? []));
    const isOnItsSide = (image.orientation ?? 1) > 4;
    const size = isOnItsSide ? { width: image.height, height: image.width } : image;
    return size.height * scaleOnPage(pdf, size, part) || 0;
  } catch {
    return 0;
  }
}

function writePicture(pdf: Pdf, part: Extract<Part, { kind: 'image' }>, pictures: Pictures): void {
  const { address, caption } = part;
  const box = { ...textBox(pdf, SIZE - 1.5, part.depth), color: pdf.look?.color ?? GRAY };
  const stored = pictures.get(address);
  const picture = openPicture(pdf, stored);
  if (picture) {
    const scale = scaleOnPage(pdf, picture, part);
    makeRoom(pdf, picture.height * scale);
    const top = pdf.y;
    pdf.image(picture.image, box.left, top, { scale });
    pdf.y = top + picture.height * scale + 4;
  }
  // A picture that a page cannot show goes along as an attached file.
  if (stored && !picture) pdf.file(Buffer.from(stored.content), { name: stored.name });
  const whereabouts = picture ? '' : stored ? `Attached image: ${stored.name}` : address;
  const text = [caption, whereabouts].filter(Boolean).join('\n');
  if (text) writeRuns(pdf, [{ text }], box, 0);
  skipLines(pdf, 0.6);
}

/** The largest photos of phones. Each unpacked pixel takes several bytes of memory. */
const MAX_UNPACKED_PIXELS = 52_000_000;

/** Only a PNG whose pixels are all opaque and in their order goes into a PDF as it is. */
const isUnpacked = (file: Buffer) => file[0] === 0x89 && (![0, 2].includes(file[25] ?? 0) || file[28] === 1);

/** A picture with its size as it is shown; null for one that is damaged or of a kind that a PDF cannot hold. */
function openPicture(pdf: Pdf, stored: { content: Uint8Array } | undefined): Picture | null {
  if (!stored) return null;
  const file = Buffer.from(stored.content);
  let image: OpenedImage | undefined;
  try {
    const opened = pdf.openImage(file);
    const { width, height, orientation = 1 } = opened;
    if (!width || !height) return null;
    if (isUnpacked(file) && (width * height > MAX_UNPACKED_PIXELS || !unpacksAsSized(file, width, height))) return null;
    image = opened;
    image.embed(pdf);
    // A phone stores an upright photo on its side.
    return orientation > 4 ? { image, width: height, height: width } : { image, width, height };
  } catch {
    if (!image?.obj) return null;
    // The document waits for every object that was begun, so this one ends empty.
    image.obj.data = {};
    image.obj.end();
    return null;
  }
}
