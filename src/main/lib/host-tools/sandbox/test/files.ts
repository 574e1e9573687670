import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';

/** Writes executable files below the root, and returns a function that resolves names against it. */
export function writeFiles(
  root: string,
  files: Record<string, string | Buffer>,
): (name: string) => string {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), content, { mode: 0o755 });
  }
  return (name) => path.join(root, name);
}
