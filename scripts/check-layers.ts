// Fails when a file imports from an area or folder above its own, or from another renderer feature. Type imports
// count. Fails too when another file asks whether each identity has its own data than those in `identity-mode.json`,
// when one loads a parser for outside files in a process that must not die, and when a class of errors that other files
// can catch has no code.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import identityModeFiles from './identity-mode.json' with { type: 'json' };
import { findLayerViolation, folderOrder, isParserOutOfPlace } from './layers.ts';

const importSpecifier = /\b(?:from|import)\s*\(?\s*'([.#][^']+)'/g;
// Tests and their fixtures assemble several areas.
const testCode = /\.test\.tsx?$|\/test\//;

function resolveSpecifier(importer: string, specifier: string): string {
  return specifier.startsWith('#')
    ? `src/${specifier.slice(1)}`
    : path.posix.join(path.posix.dirname(importer), specifier);
}

// A file asks by reading the mode of the release, or by taking the answer as a parameter.
const identityMode = /\bisIdentityMode\b|\/identity-phase\.ts'/;
const identityModeReaders = new Set<string>();

const errorWithoutCode = /^export class (\w+) extends Error\b/gm;
/** Shared errors also cross into other programs, and those of the office scripts are only printed. */
const applicationCode = /^src\/(?:main|platform|renderer)\//;

function listSources(root: string): string[] {
  return readdirSync(root, { recursive: true, encoding: 'utf8' })
    .map((file) => `${root}/${file.replaceAll(path.sep, '/')}`)
    .filter((file) => /\.tsx?$/.test(file) && !testCode.test(file));
}

const packageImport = /^(?!import type\b).*\b(?:from|import)\s*\(?\s*'([^.#'][^']*)'/gm;
const parserFiles = new Set(
  [...listSources('src'), ...listSources('services')].filter((file) =>
    [...readFileSync(file, 'utf8').matchAll(packageImport)].some(([, specifier = '']) =>
      isParserOutOfPlace(file, specifier),
    ),
  ),
);

const violations = listSources('src').flatMap((file) => {
  const text = readFileSync(file, 'utf8');
  if (identityMode.test(text)) identityModeReaders.add(file);
  const imports = [...text.matchAll(importSpecifier)].flatMap(([, specifier = '']) => {
    const reason = findLayerViolation(file, resolveSpecifier(file, specifier));
    return reason ? [`${file}: imports ${specifier}: ${reason}`] : [];
  });
  if (!applicationCode.test(file)) return imports;
  const errors = [...text.matchAll(errorWithoutCode)];
  return [...imports, ...errors.map(([, name]) => `${file}: ${name} must extend CodedError`)];
});

for (const file of identityModeReaders) {
  if (identityModeFiles.includes(file)) continue;
  violations.push(`${file}: asks for the identity mode: take the owner of the data instead`);
}
for (const file of identityModeFiles) {
  if (identityModeReaders.has(file)) continue;
  violations.push(`Remove ${file} from scripts/identity-mode.json: it no longer reads the mode`);
}
for (const file of parserFiles) {
  violations.push(
    `${file}: loads a parser for outside files: add a request to src/readers instead`,
  );
}
for (const [area, folders] of Object.entries(folderOrder)) {
  const missing = folders.filter((folder) => !existsSync(path.join(area, folder)));
  violations.push(...missing.map((folder) => `Remove ${area}/${folder} from scripts/layers.ts`));
}
for (const violation of violations) console.error(violation);
process.exitCode = violations.length > 0 ? 1 : 0;
