import path from 'node:path';
import type * as Canvas from '@napi-rs/canvas';
import type { PDFDocumentProxy } from 'pdfjs-dist';
import { keepBuiltIns } from '#shared/keep-built-ins.ts';
import { findReader } from '../common/load-canvas.ts';
import { damagedError, encryptedError, readPdfFile } from './pdf-file.ts';

const maxImagePixels = 100_000_000;

/** Opens a PDF for reading its text or, with `canvas`, for rendering. Scripts in the file never run. */
export async function openForReading(
  file: string,
  canvas?: typeof Canvas,
): Promise<PDFDocumentProxy> {
  const data = readPdfFile(file);
  const { getDocument } = await keepBuiltIns(() => importReader(canvas));
  try {
    return await getDocument({
      data,
      verbosity: 0,
      isEvalSupported: false,
      maxImageSize: maxImagePixels,
      cMapUrl: `${path.join(import.meta.dirname, '../cmaps')}/`,
      ...(canvas && {
        CanvasFactory: createCanvasFactory(canvas),
        standardFontDataUrl: `${findReader()}/standard_fonts/`,
        wasmUrl: `${findReader()}/wasm/`,
      }),
    }).promise;
  } catch (error) {
    throw error instanceof Error && error.name === 'PasswordException'
      ? encryptedError(file)
      : damagedError(file);
  }
}

async function importReader(canvas?: typeof Canvas) {
  // The reader needs these browser classes to load, but uses them only for drawing.
  const { DOMMatrix = Object, ImageData = Object, Path2D = Object } = canvas ?? {};
  Object.assign(globalThis, { DOMMatrix, ImageData, Path2D });
  // While loading, it warns that it cannot find the drawing library from the bundle.
  const { warn } = console;
  console.warn = () => {};
  try {
    // @ts-expect-error The worker has no types. Importing it makes the reader run it in this thread.
    await import('pdfjs-dist/legacy/build/pdf.worker.mjs');
    return await import('pdfjs-dist/legacy/build/pdf.mjs');
  } finally {
    console.warn = warn;
  }
}

function createCanvasFactory({ createCanvas }: typeof Canvas) {
  return class {
    create(width: number, height: number) {
      const canvas = createCanvas(width, height);
      return { canvas, context: canvas.getContext('2d') };
    }

    reset({ canvas }: { canvas: Canvas.Canvas }, width: number, height: number): void {
      Object.assign(canvas, { width, height });
    }

    /** The garbage collector frees the canvas. */
    destroy(): void {}
  };
}
