import { posix, win32 } from 'node:path';

/** Returns the environment with the entries in front of its one `PATH`. */
export function withHostRuntimePaths(
  environment: Record<string, string>,
  entries: readonly string[],
  platform = process.platform,
): Record<string, string> {
  if (entries.length === 0) return environment;
  const rules = platform === 'win32' ? win32 : posix;
  const { delimiter } = rules;
  const variables = Object.entries(environment);
  const isPath = ([name]: [string, string]): boolean => name.toUpperCase() === 'PATH';
  const merged = new Map<string, string>();
  for (const entry of [...entries, ...(variables.findLast(isPath)?.[1].split(delimiter) ?? [])]) {
    const key =
      platform === 'win32' ? rules.normalize(entry).toLowerCase() : rules.normalize(entry);
    if (entry !== '' && !merged.has(key)) merged.set(key, entry);
  }
  const others = variables.filter((variable) => !isPath(variable));
  return { ...Object.fromEntries(others), PATH: [...merged.values()].join(delimiter) };
}
