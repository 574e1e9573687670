import { writeFileSync } from 'node:fs';
import { findProgram } from '../scripts/setup.mjs';

/** Writes a program that starts the browser with further options. Returns its path. */
export function createBrowserProgram(file: string, options: readonly string[]): string {
  const command = `exec '${findProgram('chromium')}' ${options.join(' ')} "$@"`;
  writeFileSync(file, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  return file;
}
