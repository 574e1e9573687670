import { cp, lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';

export interface PackageFile {
  source: string;
  /** The path below the package's folder. */
  relative: string;
}

const excludedDirectories = new Set([
  '.git',
  '.hg',
  '.svn',
  '.venv',
  '__MACOSX',
  '__pycache__',
  'node_modules',
  'venv',
]);
const excludedSuffixes = new Set(['.log', '.pyc', '.pyo', '.swp', '.tmp']);
const alwaysExcludedFiles = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini']);
const excludedFiles = new Set(['.builtin-release.json', '.skill-metadata.yaml']);
const sensitiveFiles = new Set([
  '.env',
  '.git-credentials',
  '.netrc',
  '.npmrc',
  '.pgpass',
  '.pypirc',
  'credentials',
  'credentials.json',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
  'id_rsa',
  'secrets.json',
  'service-account.json',
  'token.json',
]);
const sensitiveSuffixes = new Set(['.jks', '.kdbx', '.key', '.keystore', '.p12', '.pem', '.pfx']);
const environmentTemplates = ['.env.example', '.env.sample'];

/** Returns whether a package leaves the file out. Without `includeSensitive`, that includes files with secrets. */
export function isExcluded(
  relative: string,
  isDirectory: boolean,
  includeSensitive: boolean,
): boolean {
  const segments = relative.split(/[/\\]/);
  if (segments.some((segment) => excludedDirectories.has(segment))) return true;
  if (isDirectory) return false;
  const name = segments.at(-1) ?? '';
  const lowerName = name.toLowerCase();
  const extension = path.extname(lowerName);
  if (excludedSuffixes.has(extension) || alwaysExcludedFiles.has(name)) return true;
  if (includeSensitive) return false;
  return (
    excludedFiles.has(name) ||
    sensitiveFiles.has(lowerName) ||
    sensitiveSuffixes.has(extension) ||
    (name.startsWith('.env.') && !environmentTemplates.includes(name))
  );
}

/** No larger package can be installed. */
const maxFolderBytes = 129 * 1024 * 1024;

/**
 * Copies a chosen folder without what tools leave in it, such as a repository's history. Throws `BODY_TOO_LARGE` before
 * it copies more than a package may hold.
 */
export async function copyPackageFolder(
  source: string,
  destination: string,
  { includeSensitive = true } = {},
): Promise<void> {
  // A copy of a link would let callers change the user's own files through it.
  const root = await realpath(source);
  let bytes = 0;
  await cp(root, destination, {
    recursive: true,
    verbatimSymlinks: true,
    filter: async (file) => {
      const relative = path.relative(root, file);
      if (relative === '') return true;
      const stats = await lstat(file);
      if (isExcluded(relative, stats.isDirectory(), includeSensitive)) return false;
      bytes += stats.size;
      if (bytes > maxFolderBytes) throw new CodedError('BODY_TOO_LARGE');
      return true;
    },
  });
}

/** Lists the regular files of a package, sorted by path. Links are left out. */
export async function collectPackageFiles(
  root: string,
  includeSensitive: boolean,
): Promise<PackageFile[]> {
  const files: PackageFile[] = [];
  const visit = async (parent: string): Promise<void> => {
    for (const entry of await readdir(path.join(root, parent), { withFileTypes: true })) {
      const relative = path.join(parent, entry.name);
      if (entry.isSymbolicLink()) continue;
      if (isExcluded(relative, entry.isDirectory(), includeSensitive)) continue;
      if (entry.isDirectory()) await visit(relative);
      else if (entry.isFile()) files.push({ source: path.join(root, relative), relative });
    }
  };
  await visit('');
  return files.toSorted((a, b) => a.relative.localeCompare(b.relative));
}
