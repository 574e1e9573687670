import type { CloudRecord, RecordDraft } from '#shared/memory/cloud-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { reconcileMemoryEntries } from '../../store/reconcile-entries.ts';
import type { CloudSnapshot } from '../client/snapshot.ts';
import { toDailyEntries } from '../migration/local-source.ts';
import { createEditorStep, type EditorStep } from './editor-writes.ts';

/** Returns the steps that turn the entries `before` into `after`. What others have changed meanwhile stays. */
export function planCoreEdit(
  { records }: CloudSnapshot,
  scope: MemoryTarget,
  before: readonly string[],
  after: readonly string[],
  importanceOf: (entry: string) => string | undefined = () => undefined,
): EditorStep[] {
  const own = records.filter((record) => record.scope === scope);
  const removed = own.filter(({ memory }) => before.includes(memory) && !after.includes(memory));
  const added = after.filter(
    (entry) => !before.includes(entry) && !own.some(({ memory }) => memory === entry),
  );
  const draftOf = (memory: string, record?: CloudRecord): RecordDraft => ({
    scope,
    memory,
    metadata: { importance: importanceOf(memory) ?? record?.metadata.importance ?? 'normal' },
  });
  const continued = reconcileMemoryEntries(
    removed.map(({ id, memory }) => ({ id, text: memory })),
    added,
  ).entries!;
  const written = continued.map(({ id, text }) => {
    const record = removed.find((each) => each.id === id);
    return createEditorStep(record, draftOf(text, record));
  });
  const deleted = removed.filter(({ id }) => continued.every((entry) => entry.id !== id));
  return [...deleted.map((record) => createEditorStep(record, undefined)), ...written];
}

/** Returns the steps that make the notes of a day what the text says. */
export function planDailyEdit(
  { records }: CloudSnapshot,
  date: string,
  before: string,
  after: string,
): EditorStep[] {
  const own = records.filter(({ scope, metadata }) => scope === 'daily' && metadata.date === date);
  const [earlier, later] = [toDailyEntries(date, before), toDailyEntries(date, after)];
  const sessionOf = ({ metadata }: Pick<CloudRecord, 'metadata'>) => metadata.source_session_id;
  const find = (entry: Pick<CloudRecord, 'metadata'>) =>
    own.find((record) => sessionOf(record) === sessionOf(entry));
  const removed = earlier
    .filter((entry) => !later.some((other) => sessionOf(other) === sessionOf(entry)))
    .flatMap((entry) => find(entry) ?? [])
    .map((record) => createEditorStep(record, undefined));
  const changed = later
    .filter(
      (entry) =>
        !earlier.some(
          (other) => sessionOf(other) === sessionOf(entry) && other.memory === entry.memory,
        ) && find(entry)?.memory !== entry.memory,
    )
    .map(({ scope, memory, metadata: { source_key: _key, ...metadata } }) => {
      const draft = { scope, memory, metadata };
      return createEditorStep(find({ metadata }), draft);
    });
  return [...removed, ...changed];
}
