import { cutText } from '#shared/cut-text.ts';
import type {
  DailyEntryView,
  MemoryEntryView,
  MemoryImportance,
  MemoryTarget,
} from '#shared/memory/memory-records.ts';

/** An entry of the profile or the notes, or a daily note. */
export type Entry =
  | { kind: 'entry'; stored: MemoryEntryView }
  | { kind: 'daily'; stored: DailyEntryView };

/** What the dialog edits. */
export interface EntryDraft {
  target: MemoryTarget;
  text: string;
  importance: MemoryImportance;
}

export function dateOf({ kind, stored }: Entry): Date | undefined {
  if (kind === 'daily') return new Date(`${stored.date}T00:00`);
  return stored.createdAt === null ? undefined : new Date(stored.createdAt);
}

/** Returns the task that the entry comes from, if it can still be opened. */
export function taskOf({ kind, stored }: Entry): { chatId: string; name: string } | undefined {
  if (kind === 'entry') {
    return stored.source ? { ...stored.source, name: stored.source.name ?? '' } : undefined;
  }
  const { chatId, taskName } = stored;
  return chatId === null || taskName === null ? undefined : { chatId, name: taskName };
}

/** Returns the beginning of the text, to name its buttons. */
export function shorten(text: string): string {
  const line = text.split('\n', 1)[0] ?? '';
  return line.length > 40 ? `${cutText(line, 40).trimEnd()}…` : line;
}
