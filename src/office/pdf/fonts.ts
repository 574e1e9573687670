import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { type PDFDocument, type PDFFont, StandardFonts } from '@cantoo/pdf-lib';
import * as fontkit from 'fontkit';
import { InputError } from '../common/input-error.ts';
import type { Span } from '../common/markdown.ts';

type Style = Omit<Span, 'text'>;

const windowsFonts = `${process.env.WINDIR ?? 'C:/Windows'}/Fonts`;

const ownFonts = path.join(import.meta.dirname, '../fonts');

/** Fonts for characters outside Western European ones, as a regular and a bold file. */
const systemFonts: [regular: string, bold?: string][] = [
  [`${ownFonts}/Carlito-Regular.ttf`, `${ownFonts}/Carlito-Bold.ttf`],
  ...['opentype/noto', 'noto-cjk', 'google-noto-cjk', 'google-noto-sans-cjk-fonts'].map(
    (folder): [string, string] => [
      `/usr/share/fonts/${folder}/NotoSansCJK-Regular.ttc`,
      `/usr/share/fonts/${folder}/NotoSansCJK-Bold.ttc`,
    ],
  ),
  ['/usr/share/fonts/truetype/wqy/wqy-microhei.ttc'],
  [
    '/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf',
    '/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf',
  ],
  ['/System/Library/Fonts/Hiragino Sans GB.ttc'],
  ['/System/Library/Fonts/Supplemental/Arial Unicode.ttf'],
  [`${windowsFonts}/msyh.ttc`, `${windowsFonts}/msyhbd.ttc`],
  [`${windowsFonts}/arial.ttf`, `${windowsFonts}/arialbd.ttf`],
  [`${windowsFonts}/seguisym.ttf`],
];

interface FontFile {
  bytes: Buffer;
  face: fontkit.Font;
  isCollection: boolean;
  embedded?: PDFFont;
}

/** Chooses a font for each piece of text, and embeds the glyphs that are used. */
export class FontSet {
  readonly #pdf: PDFDocument;
  readonly #candidates: typeof systemFonts;
  readonly #standard = new Map<StandardFonts, { font: PDFFont; characters: Set<number> }>();
  readonly #files = new Map<string, FontFile>();

  constructor(pdf: PDFDocument, preferredFile?: string) {
    if (preferredFile && !existsSync(preferredFile))
      throw new InputError(`There is no font at ${preferredFile}.`);
    this.#pdf = pdf;
    this.#candidates = preferredFile ? [[preferredFile], ...systemFonts] : systemFonts;
    pdf.registerFontkit(fontkit as Parameters<PDFDocument['registerFontkit']>[0]);
  }

  /** Returns a font that has every character of the text. Throws if none is installed. */
  async find(text: string, style: Style = {}): Promise<PDFFont> {
    const codes = Array.from(text.replace(/[\n\r]/g, ''), (character) => character.codePointAt(0)!);
    const standard = this.#getStandard(style);
    if (codes.every((code) => standard.characters.has(code))) return standard.font;
    for (const [regular, bold] of this.#candidates) {
      const file = this.#load(style.bold && bold && existsSync(bold) ? bold : regular);
      if (!file || !codes.every((code) => file.face.hasGlyphForCodePoint(code))) continue;
      const postscriptName = (file.isCollection && file.face.postscriptName) || undefined;
      file.embedded ??= await this.#pdf.embedFont(file.bytes, { subset: true, postscriptName });
      return file.embedded;
    }
    throw new InputError(
      `No installed font can show "${text}". Leave it out, or name a font file with --font.`,
    );
  }

  #getStandard({ bold, italic, code }: Style) {
    const name = code
      ? StandardFonts.Courier
      : StandardFonts[`Helvetica${bold ? 'Bold' : ''}${italic ? 'Oblique' : ''}`];
    if (!this.#standard.has(name)) {
      const font = this.#pdf.embedStandardFont(name);
      this.#standard.set(name, { font, characters: new Set(font.getCharacterSet()) });
    }
    return this.#standard.get(name)!;
  }

  #load(file: string): FontFile | undefined {
    if (!this.#files.has(file) && existsSync(file)) {
      const bytes = readFileSync(file);
      const font = fontkit.create(bytes);
      const faces = 'fonts' in font ? font.fonts : [font];
      // A collection for East Asian scripts has a face for each region.
      const face =
        faces.find(({ postscriptName }) => postscriptName?.includes('CJKsc')) ?? faces[0]!;
      this.#files.set(file, { bytes, face, isCollection: 'fonts' in font });
    }
    return this.#files.get(file);
  }
}
