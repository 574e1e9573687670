import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import type { CapacityRejection } from './capacity-limits.ts';
import { containsEntryDelimiter } from './entry-text.ts';
import { scanMemoryContent } from './threat-scan.ts';

/** The answer to a change. Only `isChanged` says that the file is different now. */
export interface StoreResponse {
  success: boolean;
  target: MemoryTarget;
  isChanged: boolean;
  message?: string;
  error?: string;
  /** The beginnings of up to three entries, if the text names several. */
  matches?: string[];
  /** The entry that is gone or has been replaced. */
  removed?: string;
  capacityRejection?: CapacityRejection;
}

export const memoryFileNames: Record<MemoryTarget, string> = {
  memory: 'MEMORY.md',
  user: 'USER.md',
};

const previewLength = 80;
const maxPreviews = 3;

/** Returns the entry's position. Identical entries count as one match. */
export function findEntry(
  target: MemoryTarget,
  entries: readonly string[],
  needle: string,
  action: 'remove' | 'replace',
): number | StoreResponse {
  const matching = entries.filter((entry) => entry.includes(needle));
  if (matching.length === 0) {
    return errorResponse(target, `No entry contains "${needle}". Nothing to ${action}.`);
  }
  if (new Set(matching).size > 1) {
    return errorResponse(
      target,
      `Multiple different entries match "${needle}". Be more specific. See "matches" field for previews.`,
      matching.slice(0, maxPreviews).map((entry) => entry.slice(0, previewLength)),
    );
  }
  return entries.indexOf(matching[0]!);
}

/** Returns why the text cannot be an entry, or null. */
export function checkContent(entry: string): string | null {
  if (containsEntryDelimiter(entry)) return 'content must not contain a line with only "§".';
  return scanMemoryContent(entry);
}

export function errorResponse(
  target: MemoryTarget,
  error: string,
  matches?: string[],
): StoreResponse {
  return { success: false, target, isChanged: false, error, ...(matches && { matches }) };
}

export function successResponse(
  target: MemoryTarget,
  message: string,
  extra: Partial<StoreResponse> = {},
): StoreResponse {
  return { success: true, target, isChanged: true, message, ...extra };
}

export function capacityError(
  target: MemoryTarget,
  capacityRejection: CapacityRejection,
): StoreResponse {
  const { usedBytes, limitBytes, neededBytes } = capacityRejection;
  const error = `The ${memoryFileNames[target]} memory is full: ${usedBytes} of ${limitBytes} bytes are used and this change needs ${neededBytes}. Merge, shorten or remove entries first.`;
  return { ...errorResponse(target, error), capacityRejection };
}
