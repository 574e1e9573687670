import { fileNameOf } from '#shared/files/file-name.ts';

/** Matches a drive ("C:/", or the drive-relative "C:"), a UNC prefix ("//") or the POSIX root. */
const rootPattern = /^(?:[A-Za-z]:\/?|\/\/?)?/;
const absolutePath = /^(?:[A-Za-z]:)?[\\/]/;
const escapedDrive = /^\/(?=[A-Za-z]:\/)/;
/** Display paths start at the first of these folders. */
const projectFolders = new Set(['apps', 'packages', 'src', 'lib', 'components']);
const workspacePrefixes = ['/project/sandbox/', '/project/'];

/** Takes parentheses in pairs, as in "Report (1).pdf", and leaves the punctuation of the sentence out. */
const FILE_URL_PATTERN =
  /file:\/\/(?:\([^\s<>"'`\]()]*\)|[^\s<>"'`\])])+(?<![.,;:!?。，；：！？、])/g;

/**
 * Accepts "C:/work/a.txt", "//server/share/a.txt" and "/work/a.txt" on any platform, with either kind of slash.
 */
export function isAbsoluteArtifactPath(path: string): boolean {
  return absolutePath.test(path);
}

/** Normalises a path without accessing the disk. ".." never climbs above the root or a UNC share. */
export function normalizeArtifactPathLexically(
  path: string,
  separator = preferredSeparator(path),
): string {
  const text = path.trim().replaceAll('\\', '/');
  if (text === '') return '';
  const [root = ''] = rootPattern.exec(text) ?? [];
  const isRooted = root.endsWith('/');
  const names = text.slice(root.length).split('/').filter(Boolean);
  const fixed = root === '//' ? Math.min(2, names.length) : 0;
  const kept: string[] = [];
  for (const name of names) {
    if (name === '.') continue;
    if (name !== '..') kept.push(name);
    else if (kept.length > fixed && kept.at(-1) !== '..') kept.pop();
    else if (!isRooted) kept.push(name);
  }
  return root.replaceAll('/', separator) + kept.join(separator) || '.';
}

/** Resolves a name against a directory, or normalises it alone if the directory is unknown. */
export function resolveArtifactPath(directory: string | undefined, name: string): string {
  const isComplete = directory === undefined || isAbsoluteArtifactPath(name);
  return normalizeArtifactPathLexically(isComplete ? name : `${directory}/${name}`);
}

/** Returns a key for comparing paths. Drive and UNC paths are case-insensitive. */
export function toComparableArtifactPath(path: string): string {
  const normal = normalizeArtifactPathLexically(path, '/').replace(/(?<=.)(?<!\/)\/+$/, '');
  return /^(?:[A-Za-z]:|\/\/)/.test(normal) ? normal.toLowerCase() : normal;
}

/** Returns the path relative to the directory, or null if it lies outside. */
export function getArtifactRelativePath(path: string, directory: string): string | null {
  const [file, folder] = [path, directory].map(toComparableArtifactPath) as [string, string];
  const normal = normalizeArtifactPathLexically(path, '/');
  if (file === folder) return fileNameOf(path);
  const start = folder.endsWith('/') ? folder : `${folder}/`;
  return file.startsWith(start) ? normal.slice(start.length) : null;
}

/** Shortens a path for display. */
export function getDisplayPath(path: string, repoRoot: string): string {
  const prefixes = repoRoot === '' ? workspacePrefixes : [`${repoRoot}/`, ...workspacePrefixes];
  const prefix = prefixes.find((start) => path.startsWith(start));
  if (prefix) return path.slice(prefix.length);
  if (!path.startsWith('/')) return path;
  const names = path.split('/');
  const start = names.findIndex((name, index) => index > 0 && projectFolders.has(name));
  return start < 0 ? path : names.slice(start).join('/');
}

/** Converts an absolute path or a local URL to a path. Returns null for anything else. */
export function resolveExplicitArtifactPath(value: unknown): string | null {
  const text = typeof value === 'string' ? value.trim() : '';
  if (isAbsoluteArtifactPath(text)) return text;
  try {
    const [, ownAddress] = /^(?:local-file|computer):\/\/(.*)$/s.exec(text) ?? [];
    const path = ownAddress === undefined ? readFileUrl(text) : decodeURIComponent(ownAddress);
    return path !== undefined && isAbsoluteArtifactPath(path) ? path : null;
  } catch {
    return null;
  }
}

/** Returns the paths of the `file:` URLs in an answer. */
export function extractAssistantTextArtifactPaths(text: string): string[] {
  const paths = Array.from(text.matchAll(FILE_URL_PATTERN), ([address]) =>
    resolveExplicitArtifactPath(address),
  );
  return [...new Set(paths.filter((path) => path !== null))];
}

function readFileUrl(address: string): string | undefined {
  if (!address.startsWith('file://')) return undefined;
  const { hostname, pathname } = new URL(address);
  const path = decodeURIComponent(pathname).replace(escapedDrive, '');
  return hostname === '' || hostname === 'localhost' ? path : `//${hostname}${path}`;
}

function preferredSeparator(path: string): string {
  return /^\s*(?:[A-Za-z]:|\\)/.test(path) && path.includes('\\') ? '\\' : '/';
}
