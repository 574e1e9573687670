import { cutText } from '#shared/cut-text.ts';
import { BrandInputTooLarge, BrandMemoryDataError } from './errors.ts';
import type { SourceChange } from './source-snapshot.ts';

export const BRAND_MEMORY_INCREMENTAL_BATCH_SIZE = 20;
const pageLength = 4096;

interface ChangeBatch {
  changes: SourceChange[];
  /** "paged" if the one change is too large for the prompt. The model then reads it in pages. */
  delivery: 'inline' | 'paged';
}

/** Packs the changes in their order into batches whose JSON fits into the window. */
export function packReferenceKitChanges(
  changes: readonly SourceChange[],
  windowBytes: number,
): ChangeBatch[] {
  if (windowBytes <= 0) throw new BrandInputTooLarge('invalid-incremental-window');
  const batches: ChangeBatch[] = [];
  let open: SourceChange[] = [];
  const close = (): void => {
    if (open.length > 0) batches.push({ changes: open, delivery: 'inline' });
    open = [];
  };
  const sizeOf = (batch: readonly SourceChange[]): number =>
    Buffer.byteLength(JSON.stringify(batch));
  for (const change of changes) {
    const isFull = open.length >= BRAND_MEMORY_INCREMENTAL_BATCH_SIZE;
    if (isFull || sizeOf([...open, change]) > windowBytes) close();
    if (sizeOf([change]) > windowBytes) batches.push({ changes: [change], delivery: 'paged' });
    else open.push(change);
  }
  close();
  return batches;
}

export interface IndexRecord {
  label: string;
  text: string;
}

/** Packs the records in their order into texts that fit into the window. A longer record continues in the next text. */
export function packRecords(records: readonly IndexRecord[], windowChars: number): IndexRecord[][] {
  const chunks: IndexRecord[][] = [];
  let open: IndexRecord[] = [];
  let size = 0;
  const close = (): void => {
    if (open.length > 0) chunks.push(open);
    [open, size] = [[], 0];
  };
  for (const { label, text } of records) {
    const room = windowChars - label.length - 1;
    if (room < 2) throw new BrandInputTooLarge('invalid-index-window');
    if (open.length > 0 && size + 2 + label.length + 1 + text.length > windowChars) close();
    let rest = text;
    while (rest.length > room) {
      const piece = cutText(rest, room);
      chunks.push([{ label, text: piece }]);
      rest = rest.slice(piece.length);
    }
    size += (open.length > 0 ? 2 : 0) + label.length + 1 + rest.length;
    open.push({ label, text: rest });
  }
  close();
  return chunks;
}

export function renderRecords(records: readonly IndexRecord[]): string {
  return records.map(({ label, text }) => `${label}\n${text}`).join('\n\n');
}

/** Returns a page of a text that the model reads piece by piece. `nextOffset` is null on the last one. */
export function readCandidatePage(
  text: string,
  offset: number,
): { content: string; nextOffset: number | null } {
  const isWhole = Number.isInteger(offset) && offset >= 0 && offset <= text.length;
  if (!isWhole || splitsCharacter(text, offset)) {
    throw new BrandMemoryDataError('invalid-maintenance-offset');
  }
  const limit = Math.min(offset + pageLength, text.length);
  const end = splitsCharacter(text, limit) ? limit - 1 : limit;
  return { content: text.slice(offset, end), nextOffset: end === text.length ? null : end };
}

function splitsCharacter(text: string, offset: number): boolean {
  return /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(Math.max(offset - 1, 0), offset + 1));
}
