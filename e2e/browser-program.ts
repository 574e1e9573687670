import { writeFileSync } from 'node:fs';
import { findProgram } from '../scripts/setup.mjs';

/** Save processor time. Most scripts of a journey end before optimised code would pay off. */
export const thriftyBrowserOptions = [
  '--js-flags=--no-maglev,--no-turbofan',
  '--in-process-gpu',
  '--enable-features=NetworkServiceInProcess2',
  // Otherwise the browser keeps a process in reserve for the next page. Sites still have their own.
  '--renderer-process-limit=1',
];

/** Writes a program that starts the browser with further options. Returns its path. */
export function createBrowserProgram(file: string, options: readonly string[]): string {
  const command = `exec '${findProgram('chromium')}' ${options.join(' ')} "$@"`;
  writeFileSync(file, `#!/bin/sh\n${command}\n`, { mode: 0o755 });
  return file;
}
