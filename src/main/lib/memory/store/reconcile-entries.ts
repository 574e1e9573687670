import { normalizeMemoryEntryForDedup } from './entry-text.ts';

interface KnownEntry {
  id: string;
  text: string;
}

interface Reconciliation {
  /** The new entries, each with the id of the old entry that it continues. Is missing if the ids are ambiguous. */
  entries?: { id?: string; text: string }[];
}

/** Two texts that share this part of their character pairs are versions of one entry. */
const minSimilarity = 0.5;

/**
 * Finds out which old entry each new one continues: first by the exact text, then by the same statement in another
 * form, and then by similarity. Each old entry is continued once.
 */
export function reconcileMemoryEntries(
  oldEntries: readonly KnownEntry[],
  newTexts: readonly string[],
): Reconciliation {
  if (new Set(oldEntries.map(({ id }) => id)).size < oldEntries.length) return {};
  const open = new Set(oldEntries);
  const ids: (string | undefined)[] = newTexts.map(() => undefined);
  const match = (find: (text: string) => KnownEntry | undefined): void => {
    for (const [index, text] of newTexts.entries()) {
      const found = ids[index] === undefined ? find(text) : undefined;
      if (!found) continue;
      ids[index] = found.id;
      open.delete(found);
    }
  };
  match((text) => Array.from(open).find((entry) => entry.text === text));
  match((text) => {
    const form = normalizeMemoryEntryForDedup(text);
    return Array.from(open).find((entry) => normalizeMemoryEntryForDedup(entry.text) === form);
  });
  match((text) => {
    const ranked = Array.from(open, (entry) => ({ entry, score: similarity(entry.text, text) }));
    const best = ranked.toSorted((a, b) => b.score - a.score)[0];
    return best && best.score >= minSimilarity ? best.entry : undefined;
  });
  const unmatched = ids.filter((id) => id === undefined).length;
  // If a single entry differs, it was rewritten.
  if (unmatched === 1 && open.size === 1) match(() => Array.from(open)[0]);
  return { entries: newTexts.map((text, index) => ({ id: ids[index], text })) };
}

/** Returns the share of common character pairs, from 0 to 1. */
function similarity(a: string, b: string): number {
  const [left, right] = [pairsOf(a), pairsOf(b)];
  if (left.size + right.size === 0) return 0;
  const common = Array.from(left).filter((pair) => right.has(pair)).length;
  return (2 * common) / (left.size + right.size);
}

function pairsOf(text: string): Set<string> {
  const characters = Array.from(normalizeMemoryEntryForDedup(text));
  return new Set(characters.slice(1).map((character, index) => characters[index] + character));
}
