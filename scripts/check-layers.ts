// Fails when a file imports from an area or folder above its own, or from another renderer feature. Type imports
// count. Fails too when another file asks whether each identity has its own data than those in `identity-mode.json`,
// when one loads a parser for outside files in a process that must not die, and when a class of errors that other files
// can catch has no code. Programs that only Linux has may be named only in files or folders called
// "linux", and in the callers listed in `linux-programs.json`, which ask for the system first.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import identityModeFiles from './identity-mode.json' with { type: 'json' };
import { findLayerViolation, folderOrder, isParserOutOfPlace, mainAreas } from './layers.ts';
import linuxPrograms from './linux-programs.json' with { type: 'json' };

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

const linuxProgram = new RegExp(`'(?:${linuxPrograms.programs.join('|')})'`);
const linuxFile = /\/linux[/-]/;
const linuxCallers = new Set<string>();

/** A newcomer cannot see what may import what in an area of this size, so it needs an order of its folders. */
const maxUnorderedLines = 10_000;
const area = /^src\/main\/lib\/[^/]+(?=\/)/;
const linesByArea = new Map<string, number>();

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
  if (linuxProgram.test(text) && !linuxFile.test(file)) linuxCallers.add(file);
  const [root] = area.exec(file) ?? [];
  if (root) linesByArea.set(root, (linesByArea.get(root) ?? 0) + text.split('\n').length - 1);
  const imports = [...text.matchAll(importSpecifier)].flatMap(([, specifier = '']) => {
    const reason = findLayerViolation(file, resolveSpecifier(file, specifier));
    return reason ? [`${file}: imports ${specifier}: ${reason}`] : [];
  });
  if (!applicationCode.test(file)) return imports;
  const errors = [...text.matchAll(errorWithoutCode)];
  return [...imports, ...errors.map(([, name]) => `${file}: ${name} must extend CodedError`)];
});

/** Compares the files that do something with those that may still do it. */
function compare(found: Set<string>, list: string, known: string[], problem: string): void {
  const added = [...found].filter((file) => !known.includes(file));
  const gone = known.filter((file) => !found.has(file));
  violations.push(...added.map((file) => `${file}: ${problem}`));
  violations.push(
    ...gone.map((file) => `Remove ${file} from scripts/${list}: it no longer does that`),
  );
}
for (const file of parserFiles) {
  violations.push(
    `${file}: loads a parser for outside files: add a request to src/readers instead`,
  );
}
compare(
  identityModeReaders,
  'identity-mode.json',
  identityModeFiles,
  'asks for the identity mode: take the owner of the data instead',
);
compare(
  linuxCallers,
  'linux-programs.json',
  linuxPrograms.callers,
  'calls a program that only Linux has: ask for what differs in src/platform/shell/native/system.ts',
);
for (const [area, folders] of Object.entries(folderOrder)) {
  const missing = folders.filter((folder) => !existsSync(path.join(area, folder)));
  violations.push(...missing.map((folder) => `Remove ${area}/${folder} from scripts/layers.ts`));
}
const guide = readFileSync('CONTRIBUTING.md', 'utf8');
for (const area of mainAreas) {
  if (/^lib\/[^/]+$/.test(area) && !guide.includes(`| \`${area}\` `)) {
    violations.push(`${area}: say in the table of CONTRIBUTING.md what it is for`);
  }
}
for (const [root, lines] of linesByArea) {
  if (lines <= maxUnorderedLines || root in folderOrder) continue;
  violations.push(`${root}: has ${lines} lines: give its folders an order in scripts/layers.ts`);
}
for (const violation of violations) console.error(violation);
process.exitCode = violations.length > 0 ? 1 : 0;
