/** The directory, relative to an identity's data directory, that holds one directory of memory per agent. */
export const AWARENESS_RELATIVE_DIR = 'awareness';

/** The files at the top of an agent's directory: persona, instructions, recurring checks, notes and user profile. */
export const KNOWN_BOOTSTRAP_FILES: ReadonlySet<string> = new Set([
  'SOUL.md',
  'AGENTS.md',
  'HEARTBEAT.md',
  'MEMORY.md',
  'USER.md',
]);

export const DAILY_MEMORY_PATTERN = /^memory\/\d{4}-\d{2}-\d{2}\.md$/;

/** Returns whether the file belongs to the memory, which may lie apart from the agent's other files. */
export function isRolloutMemoryFile(relativePath: string): boolean {
  return /^(?:MEMORY\.md|USER\.md|memory\/.*)$/s.test(relativePath);
}

export function isMemoryFileName(name: string): boolean {
  return KNOWN_BOOTSTRAP_FILES.has(name) || DAILY_MEMORY_PATTERN.test(name);
}

/** Returns the name under which the user knows a memory file, or null for any other path. */
export function getMemoryDisplayNameFromPath(path: string): string | null {
  const segments = path.replaceAll('\\', '/').split('/');
  const start = segments.indexOf(AWARENESS_RELATIVE_DIR);
  if (start === -1) return null;
  const names = [start + 1, start + 2].map((index) => segments.slice(index).join('/'));
  return names.find(isMemoryFileName) ?? null;
}

/** Returns whether a file, or the folder "memory/", belongs into an exported archive. */
export function isAwarenessArchiveContentPath(name: string): boolean {
  return name === 'memory/' || isMemoryFileName(name);
}
