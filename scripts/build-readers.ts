import { copyFile } from 'node:fs/promises';
import { build } from 'rolldown';
import { common, output } from './build-options.ts';

/** Builds the program that reads outside files, for the application, the local back end and the tests. */
export async function buildReaders(): Promise<void> {
  await build({
    ...common,
    input: { main: 'src/readers/main.ts' },
    output: { ...output, dir: 'dist/readers', cleanDir: true },
  });
  await copyFile('src/readers/pdfium-licence.txt', 'dist/readers/pdfium-licence.txt');
}

export default buildReaders;
