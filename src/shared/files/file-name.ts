/** The last part of a path, on any platform. */
export function fileNameOf(path: string): string {
  return path.split(/[/\\]/).findLast((segment) => segment !== '') ?? path;
}
