import { keepBuiltIns } from './keep-built-ins.ts';

/** Loads the PDF reader without its replacements for built-in functions. */
export function importPdfReader() {
  return keepBuiltIns(async () => {
    // @ts-expect-error The worker has no types. The reader would import it later by itself.
    await import('pdfjs-dist/legacy/build/pdf.worker.mjs');
    return import('pdfjs-dist/legacy/build/pdf.mjs');
  });
}
