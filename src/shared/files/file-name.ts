/** Returns the last segment of a POSIX or Windows path. */
export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).findLast((segment) => segment !== '') ?? path;
}
