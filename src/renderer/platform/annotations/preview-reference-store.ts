import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  PreviewReferenceError,
  type AnnotationStore,
  type ConfirmedVersion,
  type WriteOperation,
} from './annotation-store.ts';
import {
  previewReferenceSchema,
  previewSourceSchema,
  recordOf,
  type PreviewAnnotationRecord,
  type PreviewReference,
  type PreviewSource,
} from './reference.ts';

interface PreviewLocation {
  store: AnnotationStore;
  location: string;
  /** Throws if the location is no longer the current one. */
  writeGuard?: () => void;
}

interface Entry extends PreviewLocation {
  records: readonly PreviewAnnotationRecord[];
  versions: Map<string, ConfirmedVersion>;
  pending: number;
  changes: Emitter;
}

/** The component that created a reference. */
interface ReferenceOwner {
  active: boolean;
  isBusy?: () => boolean;
  getActiviteStatus?: (record: PreviewAnnotationRecord) => boolean | Promise<boolean>;
}

/**
 * Edits the annotations of a preview. An edit must start from objects that this store handed out, which carry
 * their stored version, so that two editors cannot overwrite each other unnoticed.
 */
export class PreviewReferenceStore {
  readonly owners = new Map<string, ReferenceOwner>();
  readonly #locate: (key: string) => PreviewLocation;
  readonly #entries = new Map<string, Entry>();
  readonly #recordVersions = new WeakMap<PreviewAnnotationRecord, ConfirmedVersion>();
  readonly #referenceVersions = new WeakMap<PreviewReference, ConfirmedVersion>();

  constructor(deps: { locate: (key: string) => PreviewLocation }) {
    this.#locate = deps.locate;
  }

  read(key: string): PreviewReference[] {
    return this.readRecords(key).map(({ annotation }) => annotation);
  }

  readRecords(key: string): readonly PreviewAnnotationRecord[] {
    return this.#entry(key).records;
  }

  /** Calls the listener when a write starts or ends. */
  subscribe(key: string, listener: () => void): Dispose {
    return this.#entry(key).changes.on(listener);
  }

  /** Writes the difference between `base` and `next` as one batch. */
  async setReferences(
    key: string,
    next: readonly PreviewReference[],
    base: readonly PreviewReference[] = this.read(key),
  ): Promise<void> {
    const entry = this.#entry(key);
    const added = normalizeReferences(next);
    const changes = base.flatMap((before) => {
      const after = added.get(before.id);
      added.delete(before.id);
      return this.#describeChange(entry, before, after);
    });
    const additions = [...added.values()].map((reference): WriteOperation => ({
      type: 'add',
      material: recordOf(reference),
    }));
    await this.#write(entry, [...changes, ...additions]);
  }

  async saveComment(
    key: string,
    item: PreviewAnnotationRecord | PreviewReference,
    comment: string,
  ): Promise<void> {
    const expected =
      'annotationId' in item ? this.#recordVersions.get(item) : this.#referenceVersions.get(item);
    if (!expected) throw new PreviewReferenceError('NOT_FOUND', 'Preview material is unavailable');
    const entry = this.#entry(key);
    await this.#track(entry, () =>
      entry.store.saveAnnotationComment(entry.location, expected, comment, entry.writeGuard),
    );
  }

  /** Removes the annotations. With `records`, it refuses those that have changed since they were read. */
  async removeReferences(
    key: string,
    annotationIds: readonly string[],
    records?: readonly PreviewAnnotationRecord[],
  ): Promise<void> {
    const entry = this.#entry(key);
    const batch = [...new Set(annotationIds)].flatMap((id): WriteOperation[] => {
      const given = records?.find(({ annotationId }) => annotationId === id);
      const expected = records ? given && this.#recordVersions.get(given) : entry.versions.get(id);
      if (records && !expected) throw conflict('Preview removal base is not confirmed');
      return expected ? [{ type: 'remove', expected }] : [];
    });
    await this.#write(entry, batch);
  }

  /** Updates the references to a source. They keep the picture that was captured with them. */
  async updateSource(key: string, given: PreviewSource): Promise<void> {
    const source = previewSourceSchema.safeParse(given).data;
    if (!source) throw new PreviewReferenceError('INVALID_INPUT', 'Invalid preview source');
    const merge = (old: PreviewSource): PreviewSource => ({
      ...old,
      ...source,
      fileType: source.fileType ?? old.fileType,
      previewImageDataUrl: old.previewImageDataUrl ?? source.previewImageDataUrl,
    });
    const current = this.read(key);
    const next = current.map((reference) =>
      reference.source.id === source.id
        ? { ...reference, source: merge(reference.source) }
        : reference,
    );
    await this.setReferences(key, next, current);
  }

  /** Asks the reference's owner whether it is still active. Never rejects. */
  async getActiviteStatus(key: string, annotationId: string): Promise<boolean> {
    const owner = this.owners.get(annotationId);
    const findIdleRecord = (): PreviewAnnotationRecord | undefined => {
      const { records, pending } = this.#entry(key);
      const isOwned = owner?.active && this.owners.get(annotationId) === owner;
      if (!isOwned || owner.isBusy?.() || pending > 0) return undefined;
      return records.find((record) => record.annotationId === annotationId);
    };
    try {
      const record = findIdleRecord();
      const isActive = record && (await owner?.getActiviteStatus?.(record));
      return isActive === true && findIdleRecord() !== undefined;
    } catch {
      return false;
    }
  }

  #describeChange(
    entry: Entry,
    before: PreviewReference,
    after: PreviewReference | undefined,
  ): WriteOperation[] {
    if (after && fingerprintOf(after) === fingerprintOf(before)) return [];
    const expected = this.#referenceVersions.get(before);
    if (!expected) throw conflict('Preview base is not a confirmed material version');
    if (!after) return [{ type: 'remove', expected }];
    const record = entry.records.find(({ annotationId }) => annotationId === before.id);
    if (record?.version !== expected.version) throw conflict('Preview changed before its edit');
    const sourceBinding = after.source.path ?? record.localPath;
    return [{ type: 'replace', expected, value: after, sourceBinding }];
  }

  #write(entry: Entry, batch: WriteOperation[]): Promise<void> {
    return this.#track(entry, () => entry.store.write(entry.location, batch, entry.writeGuard));
  }

  async #track(entry: Entry, write: () => Promise<void>): Promise<void> {
    entry.pending += 1;
    entry.changes.emit();
    try {
      await write();
    } finally {
      entry.pending -= 1;
      this.#refresh(entry);
      entry.changes.emit();
    }
  }

  /** Returns the key's entry with the records as they are stored now. */
  #entry(key: string): Entry {
    const entry = this.#entries.get(key) ?? {
      ...this.#locate(key),
      records: [],
      versions: new Map(),
      pending: 0,
      changes: new Emitter(),
    };
    this.#entries.set(key, entry);
    this.#refresh(entry);
    return entry;
  }

  #refresh(entry: Entry): void {
    entry.records = entry.store.read(entry.location);
    entry.versions.clear();
    for (const record of entry.records) {
      const confirmed = { id: record.annotationId, version: record.version };
      entry.versions.set(confirmed.id, confirmed);
      this.#recordVersions.set(record, confirmed);
      this.#referenceVersions.set(record.annotation, confirmed);
    }
  }
}

function normalizeReferences(references: readonly PreviewReference[]) {
  const byId = new Map<string, PreviewReference>();
  for (const given of references) {
    const reference = previewReferenceSchema.safeParse(given).data;
    if (!reference || byId.has(reference.id)) {
      throw new PreviewReferenceError('INVALID_INPUT', 'Invalid preview reference');
    }
    byId.set(reference.id, reference);
  }
  return byId;
}

/** Parsing puts the keys into the schema's order. */
function fingerprintOf(reference: PreviewReference): string | undefined {
  return JSON.stringify(previewReferenceSchema.safeParse(reference).data);
}

function conflict(message: string): PreviewReferenceError {
  return new PreviewReferenceError('VERSION_CONFLICT', message);
}
