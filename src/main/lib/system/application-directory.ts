import { existsSync } from 'node:fs';
import path from 'node:path';

/** Holds `dist` and `resources`, wherever the code that asks was built to. */
export function applicationDirectory(): string {
  let directory = import.meta.dirname;
  while (!existsSync(path.join(directory, 'package.json'))) directory = path.dirname(directory);
  return directory;
}
