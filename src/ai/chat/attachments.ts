import { logger } from '../../shared/logger';

export interface ChatAttachment {
  id: number;
  name: string;
  dataUrl: string;
}

const MAX_FILE_BYTES = 10 * 1024 * 1024;

/** Why a file cannot be attached; empty when it can. */
export function attachmentProblems({ name, type, size }: Pick<File, 'name' | 'type' | 'size'>): string[] {
  return [
    ...(type.startsWith('image/') ? [] : [`${name}: not an image`]),
    ...(size <= MAX_FILE_BYTES ? [] : [`${name}: exceeds 10MB`]),
  ];
}

interface Compression {
  aboveKb: number;
  quality: number;
  longestSide: number;
}

/** The first that applies is used. */
const BANDS: readonly Compression[] = [
  { aboveKb: 2048, quality: 0.5, longestSide: 800 },
  { aboveKb: 1024, quality: 0.6, longestSide: 900 },
  { aboveKb: 500, quality: 0.7, longestSide: 1000 },
  { aboveKb: 200, quality: 0.8, longestSide: 1024 },
];
const SECOND_PASS: Compression = { aboveKb: 300, quality: 0.4, longestSide: 600 };

const kilobytesOf = (dataUrl: string) => Math.round(((dataUrl.length - dataUrl.indexOf(',') - 1) * 0.75) / 1024);

async function decode(dataUrl: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = dataUrl;
  await image.decode();
  return image;
}

function toJpeg(image: HTMLImageElement, { quality, longestSide }: Compression): string {
  const scale = Math.min(1, longestSide / Math.max(image.naturalWidth, image.naturalHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('No drawing surface is available.');
  // JPEG has no transparency, and would turn it black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', quality);
}

function readDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}

/** Unlike those of an earlier start, whose images a draft may still hold. */
let lastId = Date.now();

/** The file as an attachment, made smaller when it is large. Rejects when it cannot be read as an image. */
export async function readAttachment(file: File): Promise<ChatAttachment> {
  const original = await readDataUrl(file);
  const image = await decode(original);
  const band = BANDS.find(({ aboveKb }) => kilobytesOf(original) > aboveKb);
  let dataUrl = original;
  try {
    if (band) dataUrl = toJpeg(image, band);
    if (kilobytesOf(dataUrl) > SECOND_PASS.aboveKb) dataUrl = toJpeg(image, SECOND_PASS);
  } catch (error) {
    logger.error('[MainChat] Error compressing image:', error);
  }
  return { id: ++lastId, name: file.name, dataUrl };
}
