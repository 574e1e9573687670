// Fails when a file imports from an area above its own, or from another renderer feature. Type imports count.
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { findLayerViolation } from './layers.ts';

const importSpecifier = /\b(?:from|import)\s*\(?\s*'([.#][^']+)'/g;
// Tests and their fixtures assemble several areas.
const testCode = /\.test\.tsx?$|\/test\//;

function resolveSpecifier(importer: string, specifier: string): string {
  return specifier.startsWith('#')
    ? `src/${specifier.slice(1)}`
    : path.posix.join(path.posix.dirname(importer), specifier);
}

const violations = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .map((file) => `src/${file.replaceAll(path.sep, '/')}`)
  .filter((file) => /\.tsx?$/.test(file) && !testCode.test(file))
  .flatMap((file) =>
    [...readFileSync(file, 'utf8').matchAll(importSpecifier)].flatMap(([, specifier = '']) => {
      const reason = findLayerViolation(file, resolveSpecifier(file, specifier));
      return reason ? [`${file}: imports ${specifier}: ${reason}`] : [];
    }),
  );

for (const violation of violations) console.error(violation);
process.exitCode = violations.length > 0 ? 1 : 0;
