import type { MemoryTarget } from '#shared/memory/memory-records.ts';

export interface CoreMemoryBlock {
  target: MemoryTarget;
  header: string;
  entries: readonly string[];
  /** Reads the importance and age of each entry, in the order of `entries`. */
  getMetadata: () => Promise<({ importance: string; createdAt: number } | undefined)[]>;
}

/** Returns the text with which the model gets its notes and the user's profile. */
export async function renderCoreMemoryReminder(
  blocks: readonly CoreMemoryBlock[],
  usageGuidance: string,
  delimiter: string,
  _reminderCount: number,
): Promise<string> {
  if (blocks.length === 0) return '';
  const texts = blocks.map(({ header, entries }) => header + entries.join(delimiter));
  return [...texts, usageGuidance].filter((text) => text !== '').join('\n\n');
}
