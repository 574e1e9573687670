import path from 'node:path';

/** Returns undefined if the check throws. */
export function attempt<Value>(check: () => Value): Value | undefined {
  try {
    return check();
  } catch {
    return undefined;
  }
}

/** Lists the directories above a path, from the root down. */
export function listAncestors(file: string): string[] {
  const parent = path.dirname(file);
  return parent === file ? [] : [...listAncestors(parent), parent];
}
