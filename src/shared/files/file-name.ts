import { isRecord } from '../json.ts';

/** Returns the last segment of a POSIX or Windows path. */
export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).findLast((segment) => segment !== '') ?? path;
}

/** Resolves a link against a folder, for POSIX and Windows paths alike. An absolute link stays as it is. */
export function resolveFrom(folder: string, link: string): string {
  if (/^(?:[/\\]|[a-z]:[/\\])/i.test(link)) return link;
  const segments: string[] = [];
  for (const segment of `${folder}/${link}`.split(/[/\\]/)) {
    if (segment === '..') segments.pop();
    else if (segment !== '.') segments.push(segment);
  }
  return segments.join(/^(?:[a-z]:)?\\/i.test(folder) ? '\\' : '/');
}

/** Joins the file names in a list of paths, or of objects with a path. */
export function listFileNames(entries: unknown): string | undefined {
  if (!Array.isArray(entries)) return undefined;
  return entries
    .map((entry: unknown) => (isRecord(entry) ? (entry.file_path ?? entry.path) : entry))
    .filter((path) => typeof path === 'string')
    .map((path) => fileNameOf(path))
    .join(', ');
}
