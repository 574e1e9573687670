import { CodedError } from '#shared/errors.ts';
import { recordOf, type PreviewAnnotationRecord, type PreviewReference } from './reference.ts';

export type PreviewReferenceErrorCode = 'INVALID_INPUT' | 'VERSION_CONFLICT' | 'NOT_FOUND';

export class PreviewReferenceError extends CodedError {
  constructor(code: PreviewReferenceErrorCode, message: string) {
    super(code, { message });
  }
}

export interface ConfirmedVersion {
  id: string;
  version: number;
}

export type WriteOperation =
  | { type: 'add'; material: PreviewAnnotationRecord }
  | { type: 'replace'; expected: ConfirmedVersion; value: PreviewReference; sourceBinding?: string }
  | { type: 'remove'; expected: ConfirmedVersion };

/** Stores the annotations of unsent messages. A location is the name of a draft. */
export interface AnnotationStore {
  read(location: string): readonly PreviewAnnotationRecord[];
  /** Applies all operations or none. Throws `VERSION_CONFLICT` if an expected version is not the stored one. */
  write(location: string, batch: WriteOperation[], assertCurrent?: () => void): Promise<void>;
  saveAnnotationComment(
    location: string,
    expected: ConfirmedVersion,
    comment: string,
    assertCurrent?: () => void,
  ): Promise<void>;
}

export function createAnnotationStore(deps: {
  read: AnnotationStore['read'];
  save: (location: string, records: PreviewAnnotationRecord[]) => void;
}): AnnotationStore {
  const write: AnnotationStore['write'] = async (location, batch, assertCurrent) => {
    assertCurrent?.();
    if (batch.length > 0) deps.save(location, batch.reduce(apply, [...deps.read(location)]));
  };
  return {
    read: deps.read,
    write,
    async saveAnnotationComment(location, expected, comment, assertCurrent) {
      const { annotation, localPath } = findExpected(deps.read(location), expected);
      const value = { ...annotation, comment };
      const operation = { type: 'replace', expected, value, sourceBinding: localPath } as const;
      await write(location, [operation], assertCurrent);
    },
  };
}

function apply(
  records: PreviewAnnotationRecord[],
  operation: WriteOperation,
): PreviewAnnotationRecord[] {
  if (operation.type === 'add') {
    const { material } = operation;
    if (records.some(({ annotationId }) => annotationId === material.annotationId)) {
      throw new PreviewReferenceError('VERSION_CONFLICT', 'The annotation exists already');
    }
    return [...records, material];
  }
  const stored = findExpected(records, operation.expected);
  if (operation.type === 'remove') return records.filter((record) => record !== stored);
  const next = {
    ...recordOf(operation.value, stored.version + 1),
    localPath: operation.sourceBinding,
  };
  return records.map((record) => (record === stored ? next : record));
}

function findExpected(
  records: readonly PreviewAnnotationRecord[],
  { id, version }: ConfirmedVersion,
): PreviewAnnotationRecord {
  const found = records.find((record) => record.annotationId === id && record.version === version);
  if (found) return found;
  throw new PreviewReferenceError('VERSION_CONFLICT', 'The annotation has changed');
}
