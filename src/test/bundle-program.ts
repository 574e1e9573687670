import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'rolldown';
import { afterAll, beforeAll } from 'vitest';
import { common } from '../../scripts/build-options.ts';

/**
 * Bundles a program that the tests of a file or suite start, because loading its modules one by one takes longer than its
 * work. Returns the path that the bundle has while they run.
 */
export function bundleProgram(entry: string): string {
  // Inside the project, so that the bundle finds the packages that stay outside.
  const outdir = path.resolve('node_modules/.cache/test-programs', randomUUID());
  beforeAll(async () => {
    await build({
      ...common,
      input: { program: entry },
      output: { dir: outdir, entryFileNames: '[name].mjs', chunkFileNames: '[name]-[hash].mjs' },
    });
  });
  afterAll(() => rmSync(outdir, { recursive: true, force: true }));
  return path.join(outdir, 'program.mjs');
}
