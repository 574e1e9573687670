import { fileNameOf } from '#shared/files/file-name.ts';

/** A drive ("C:/", or "C:" for a path from its current directory), a share ("//") or the root of the system. */
const rootPattern = /^(?:[A-Za-z]:\/?|\/\/?)?/;
const absolutePath = /^(?:[A-Za-z]:)?[\\/]/;
const escapedDrive = /^\/(?=[A-Za-z]:\/)/;
/** Below one of these a project keeps what people know by its place in it. */
const projectFolders = new Set(['apps', 'packages', 'src', 'lib', 'components']);
const workspacePrefixes = ['/project/sandbox/', '/project/'];

const FILE_URL_PATTERN = /file:\/\/[^\s<>"'`\])]+/g;

/** On any platform: "C:/work/a.txt", "//server/share/a.txt" and "/work/a.txt", with either kind of slash. */
export function isAbsoluteArtifactPath(path: string): boolean {
  return absolutePath.test(path);
}

/**
 * The shortest way to write the path, without a look at the disk. Above its root, or above the share of a
 * server, there is nothing.
 */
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

/** Where a name leads from a directory; the name alone when the directory is not known. */
export function resolveArtifactPath(directory: string | undefined, name: string): string {
  const isComplete = directory === undefined || isAbsoluteArtifactPath(name);
  return normalizeArtifactPathLexically(isComplete ? name : `${directory}/${name}`);
}

/** Equal for paths of one file. Windows, which has drives and shares, does not tell letters by their case. */
export function toComparableArtifactPath(path: string): string {
  const normal = normalizeArtifactPathLexically(path, '/').replace(/(?<=.)\/+$/, '');
  return /^(?:[A-Za-z]:|\/\/)/.test(normal) ? normal.toLowerCase() : normal;
}

/** The way from the directory to the file; null when it lies elsewhere. */
export function getArtifactRelativePath(path: string, directory: string): string | null {
  const [file, folder] = [path, directory].map(toComparableArtifactPath) as [string, string];
  const normal = normalizeArtifactPathLexically(path, '/');
  if (file === folder) return fileNameOf(path);
  const start = folder.endsWith('/') ? folder : `${folder}/`;
  return file.startsWith(start) ? normal.slice(start.length) : null;
}

/** The part of the path that says something to its reader. */
export function getDisplayPath(path: string, repoRoot: string): string {
  const prefixes = repoRoot === '' ? workspacePrefixes : [`${repoRoot}/`, ...workspacePrefixes];
  const prefix = prefixes.find((start) => path.startsWith(start));
  if (prefix) return path.slice(prefix.length);
  if (!path.startsWith('/')) return path;
  const names = path.split('/');
  const start = names.findIndex((name, index) => index > 0 && projectFolders.has(name));
  return start < 0 ? path : names.slice(start).join('/');
}

/** The file that a path or an address of this computer names; null for everything else. */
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

/** The files to which an answer links. */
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
