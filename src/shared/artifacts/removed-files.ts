import type { MessagePart } from '#shared/messages/parts.ts';

/**
 * Returns the files that an answer only needed on its way: pictures of a document that it removed again, or sources.
 */
export function findRemovedFiles(parts: readonly MessagePart[]): Set<string> {
  const removed = new Set<string>();
  for (const part of parts) {
    if (part.type !== 'artifact' || !part.path) continue;
    if (part.metadata?.isRemoved) removed.add(part.path);
    else removed.delete(part.path);
  }
  return removed;
}
