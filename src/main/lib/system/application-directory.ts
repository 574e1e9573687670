import { existsSync } from 'node:fs';
import path from 'node:path';

/** Returns the directory that contains `dist` and `resources`, both from source and from the bundle. */
export function applicationDirectory(): string {
  let directory = import.meta.dirname;
  while (!existsSync(path.join(directory, 'package.json'))) directory = path.dirname(directory);
  return directory;
}
