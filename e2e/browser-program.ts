import { writeFileSync } from 'node:fs';
import { findProgram } from '../scripts/setup.mjs';

const enableFeatures = '--enable-features=';

/** Writes a program that starts the browser with further options. Returns its path. */
export function createBrowserProgram(file: string, options: readonly string[]): string {
  const features = options.find((option) => option.startsWith(enableFeatures));
  const script = `#!/bin/sh
# The browser heeds only the last list of features, so each gets ours.
for option; do
  shift
  case $option in ${enableFeatures}*) option="$option,${features?.slice(enableFeatures.length) ?? ''}" ;; esac
  set -- "$@" "$option"
done
exec '${findProgram('chromium')}' ${options.join(' ')} "$@"
`;
  writeFileSync(file, script, { mode: 0o755 });
  return file;
}
