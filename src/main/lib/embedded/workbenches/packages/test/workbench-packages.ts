import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { zipSync } from 'fflate';
import { afterAll, beforeAll } from 'vitest';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { temporaryDirectory } from '#test/temporary.ts';

/** Maps the paths in a package to their contents. */
export type Files = Record<string, string>;

/** Returns the files of a small package with a tool and a page. */
export function samplePackage(manifest: object = {}): Files {
  const common = {
    id: 'notes',
    name: 'Notes',
    version: '1.0.0',
    mcp: { serverName: 'notes', bundleFile: 'dist/notes.mjs' },
    ui: { entry: 'ui/index.html', resourceUris: ['ui://notes/page'] },
  };
  return {
    'manifest.json': JSON.stringify({ ...common, ...manifest }),
    'dist/notes.mjs': 'export const workbench = {};',
    'ui/index.html': '<p>Notes</p>',
  };
}

export function writePackage(directory: string, files: Files): string {
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(directory, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  return directory;
}

/** Returns the path of an archive with these files, in a folder of their own if one is named. */
export function zipPackage(files: Files, folder = ''): string {
  const entries = Object.entries(files).map(([name, content]) => [
    path.posix.join(folder, name),
    Buffer.from(content),
  ]);
  const file = path.join(temporaryDirectory(), 'package.ZIP');
  writeFileSync(file, zipSync(Object.fromEntries(entries)));
  return file;
}

/** Keeps the packages of this test file in a directory of its own. The tests share it, so each signs in under its own name. */
export function useWorkbenchHome(): void {
  const directory = mkdtempSync(path.join(realpathSync(tmpdir()), 'nuvikwork-workbenches-'));
  beforeAll(() => {
    const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
    installIdentityStartupRoots(roots, roots);
  });
  afterAll(() => rmSync(directory, { recursive: true, force: true, maxRetries: 10 }));
}
