/** Holds the text before and after a change, either of the whole file or of a passage. */
export interface ContentChange {
  /** Absent if the replaced file's content is unknown. */
  before?: string;
  after: string;
  isPassage?: boolean;
}

interface ContentRecord {
  /** Holds the content before the first recorded change. */
  originalContent: string;
  currentContent: string;
}

/** Tracks file contents across changes, so that only the net change is counted. */
export class ContentChanges {
  readonly #records = new Map<string, ContentRecord>();

  record(key: string, change: ContentChange): void {
    const known = this.#records.get(key);
    if (!known && change.before === undefined) return;
    this.#records.set(key, merge(known, change));
  }

  move(from: string, to: string): void {
    const record = this.#records.get(from);
    if (!record) return;
    this.#records.delete(from);
    this.#records.set(to, record);
  }

  /** Counts the added and deleted lines. Returns undefined if the file's content is unknown. */
  count(key: string): { additions: number; deletions: number } | undefined {
    const record = this.#records.get(key);
    if (!record) return undefined;
    const [before, after] = [record.originalContent, record.currentContent].map(toLines);
    return { additions: countNew(after!, before!), deletions: countNew(before!, after!) };
  }
}

function merge(
  known: ContentRecord | undefined,
  { before = '', after, isPassage = false }: ContentChange,
): ContentRecord {
  if (!known) return { originalContent: before, currentContent: after };
  const { originalContent, currentContent } = known;
  if (!isPassage) return { originalContent, currentContent: after };
  if (currentContent.includes(before)) {
    return { originalContent, currentContent: currentContent.replace(before, () => after) };
  }
  // The change affects a passage that has not been seen yet.
  return {
    originalContent: `${originalContent}\n${before}`,
    currentContent: `${currentContent}\n${after}`,
  };
}

function toLines(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}

/** Counts the lines that occur more often in `lines` than in `others`. Moved lines do not count. */
function countNew(lines: readonly string[], others: readonly string[]): number {
  const left = new Map<string, number>();
  for (const line of others) left.set(line, (left.get(line) ?? 0) + 1);
  return lines.filter((line) => {
    const count = left.get(line) ?? 0;
    left.set(line, count - 1);
    return count <= 0;
  }).length;
}
