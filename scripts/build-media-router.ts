import { createHash } from 'node:crypto';
import { readFileSync, writeFileSync } from 'node:fs';
import { build } from 'esbuild';

const directory = 'dist/media-router/cn';
const libraryName = 'nuvikwork-router-lib';

/** Bundles the media router into one file, and writes the manifest that the application checks it against. */
export async function buildMediaRouter(): Promise<void> {
  const outfile = `${directory}/${libraryName}`;
  await build({
    entryPoints: ['src/platform/media-router/library.ts'],
    bundle: true,
    format: 'esm',
    outfile,
  });
  const files = { [libraryName]: createHash('sha256').update(readFileSync(outfile)).digest('hex') };
  writeFileSync(
    `${directory}/manifest.json`,
    JSON.stringify({ region: 'cn', hostApiVersion: 1, files }),
  );
}
