import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { create } from 'fontkit';

const packages = createRequire(import.meta.url);
const dejaVu = (name: string) => packages.resolve(`dejavu-fonts-ttf/ttf/DejaVuSans${name}.ttf`);

/** The fallback is plainer than the others, but has Chinese, Japanese, Korean and nearly every other script. */
export const FONT_FILES = {
  text: dejaVu(''),
  bold: dejaVu('-Bold'),
  italic: dejaVu('-Oblique'),
  boldItalic: dejaVu('-BoldOblique'),
  code: dejaVu('Mono'),
  fallback: packages.resolve('@fontsource/unifontex/files/unifontex-latin-400-normal.woff'),
};

export type Face = keyof typeof FONT_FILES;

const fonts = new Map<Face, ReturnType<typeof create>>();

function fontOf(face: Face) {
  const font = fonts.get(face) ?? create(readFileSync(FONT_FILES[face]));
  fonts.set(face, font);
  return font;
}

/** Whether the font puts the glyphs of this text from right to left by itself. */
export function isReversedByFont(face: Face, text: string): boolean {
  const font = fontOf(face);
  return 'layout' in font && font.layout(text).direction === 'rtl';
}

function hasGlyph(face: Face, character: string): boolean {
  const font = fontOf(face);
  const code = character.codePointAt(0) ?? 0;
  return code < 0x80 || ('hasGlyphForCodePoint' in font && font.hasGlyphForCodePoint(code));
}

/** Splits a text into runs by font: the wanted face where it has the glyphs, else a fallback. */
export function splitByFace(text: string, wanted: Face): Array<{ face: Face; text: string }> {
  const stretches: Array<{ face: Face; text: string }> = [];
  for (const character of text) {
    const face = hasGlyph(wanted, character) ? wanted : hasGlyph('text', character) ? 'text' : 'fallback';
    const last = stretches.at(-1);
    if (last?.face === face) last.text += character;
    else stretches.push({ face, text: character });
  }
  return stretches;
}
