import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import type * as Canvas from '@napi-rs/canvas';

/** The folder of the `pdfjs-dist` that the build has used. */
declare const PDF_READER_DIRECTORY: string;

/**
 * Returns the folder of the installed `pdfjs-dist`, which only rendering needs. A packaged copy, which can be on another
 * computer than the build, has its packages beside Node.js, and so has the sandbox of tasks in the background.
 */
export function findReader(): string {
  const packaged = path.join(path.dirname(process.execPath), 'node_modules/pdfjs-dist');
  return existsSync(packaged) ? packaged : PDF_READER_DIRECTORY;
}

/** Returns the native drawing library that is installed with the reader, or undefined if it is out of reach. */
export function loadCanvas(): typeof Canvas | undefined {
  try {
    return createRequire(path.join(findReader(), 'package.json'))(
      '@napi-rs/canvas',
    ) as typeof Canvas;
  } catch {
    return undefined;
  }
}
