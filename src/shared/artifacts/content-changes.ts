/** What a change has found and left: the whole text of a file, or a passage of it. */
export interface ContentChange {
  /** Missing when nobody knows what a file held that was replaced. */
  before?: string;
  after: string;
  isPassage?: boolean;
}

interface ContentRecord {
  /** Before the first change that is known. */
  originalContent: string;
  currentContent: string;
}

/** Follows the texts of files through all their changes, so that only what stays is counted. */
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

  /** Undefined for a file whose text is not known. */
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
  // Of a part of the text that was not known so far.
  return {
    originalContent: `${originalContent}\n${before}`,
    currentContent: `${currentContent}\n${after}`,
  };
}

function toLines(text: string): string[] {
  return text === '' ? [] : text.replace(/\n$/, '').split('\n');
}

/** The lines that the others do not have, or not as often. One that has only moved is not new. */
function countNew(lines: readonly string[], others: readonly string[]): number {
  const left = new Map<string, number>();
  for (const line of others) left.set(line, (left.get(line) ?? 0) + 1);
  return lines.filter((line) => {
    const count = left.get(line) ?? 0;
    left.set(line, count - 1);
    return count <= 0;
  }).length;
}
