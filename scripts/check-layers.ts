// Fails when a file imports from an area or folder above its own, or from another renderer feature. Type imports
// count. Fails too when another file distinguishes installations without identities than those in `identity-mode.json`.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import identityModeFiles from './identity-mode.json' with { type: 'json' };
import { findLayerViolation, folderOrder } from './layers.ts';

const importSpecifier = /\b(?:from|import)\s*\(?\s*'([.#][^']+)'/g;
// Tests and their fixtures assemble several areas.
const testCode = /\.test\.tsx?$|\/test\//;

function resolveSpecifier(importer: string, specifier: string): string {
  return specifier.startsWith('#')
    ? `src/${specifier.slice(1)}`
    : path.posix.join(path.posix.dirname(importer), specifier);
}

const identityMode = 'src/shared/identity-phase.ts';
const identityModeReaders = new Set<string>();

function findIdentityModeViolation(importer: string, imported: string): string | undefined {
  if (imported !== identityMode) return undefined;
  identityModeReaders.add(importer);
  if (identityModeFiles.includes(importer)) return undefined;
  return 'data always belongs to an identity, so take the scope instead';
}

const violations = readdirSync('src', { recursive: true, encoding: 'utf8' })
  .map((file) => `src/${file.replaceAll(path.sep, '/')}`)
  .filter((file) => /\.tsx?$/.test(file) && !testCode.test(file))
  .flatMap((file) =>
    [...readFileSync(file, 'utf8').matchAll(importSpecifier)].flatMap(([, specifier = '']) => {
      const imported = resolveSpecifier(file, specifier);
      const reason =
        findLayerViolation(file, imported) ?? findIdentityModeViolation(file, imported);
      return reason ? [`${file}: imports ${specifier}: ${reason}`] : [];
    }),
  );

for (const file of identityModeFiles) {
  if (identityModeReaders.has(file)) continue;
  violations.push(`Remove ${file} from scripts/identity-mode.json: it no longer reads the mode`);
}
for (const [area, folders] of Object.entries(folderOrder)) {
  const missing = folders.filter((folder) => !existsSync(path.join(area, folder)));
  violations.push(...missing.map((folder) => `Remove ${area}/${folder} from scripts/layers.ts`));
}
for (const violation of violations) console.error(violation);
process.exitCode = violations.length > 0 ? 1 : 0;
