import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ImportableMemory, ImportRequest } from '#shared/data-import/import-page.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import {
  type MemoryDocument,
  readMemoryDocument,
  saveMemoryDocument,
} from '../awareness-files/memory-documents.ts';
import { agentWriteStarting } from '../memory-events.ts';
import { awarenessMutationJobLock } from '../mutation-lock.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { deduplicate, joinEntries, splitEntries } from '../store/entry-text.ts';

type ReplaceOptions = Pick<
  NonNullable<ImportRequest['memory']>,
  'keepExisting' | 'backupConfirmed'
>;

export interface MemoryImportResult {
  copiedFiles: number;
  errors: { file: string; reason: string }[];
}

export async function describeMemoryTarget(
  files: readonly string[],
): Promise<ImportableMemory['target']> {
  return describe(await readAll(files));
}

/**
 * Writes memory files. With `keepExisting`, entries are added to those that are here, and other files only where there is
 * none. Otherwise it throws `MEMORY_TARGET_CHANGED` if the files have changed since `targetRevision`, and
 * `MEMORY_BACKUP_REQUIRED` if something would be lost that the user has not agreed to.
 */
export async function replaceMemoryFiles(
  contents: ReadonlyMap<string, string>,
  targetRevision: string,
  { keepExisting, backupConfirmed }: ReplaceOptions,
): Promise<MemoryImportResult> {
  // A running reflection would undo the import.
  agentWriteStarting.emit();
  return awarenessMutationJobLock.runExclusive(DEFAULT_AGENT_NAME, async () => {
    const documents = await readAll([...contents.keys()]);
    if (!keepExisting && describe(documents).revision !== targetRevision) throw targetChanged();
    const changed = documents.flatMap((document) => {
      const imported = contents.get(document.name)!;
      const content = keepExisting ? addTo(document, imported) : imported;
      return content.trim() === document.content.trim() ? [] : { ...document, content };
    });
    const replaced = documents.filter(
      (document) => hasContent(document) && changed.some(({ name }) => name === document.name),
    );
    if (!keepExisting && !backupConfirmed && replaced.length > 0) {
      throw new DataImportDomainError({ code: 'MEMORY_BACKUP_REQUIRED' });
    }
    const result: MemoryImportResult = { copiedFiles: 0, errors: [] };
    for (const document of changed) {
      try {
        await saveMemoryDocument(document);
        result.copiedFiles += 1;
      } catch (error) {
        const isFirst = document === changed[0];
        if (isFirst && hasErrorCode(error, 'MEMORY_FILE_CHANGED')) throw targetChanged();
        result.errors.push({ file: document.name, reason: errorMessage(error) });
      }
    }
    return result;
  });
}

function addTo(document: MemoryDocument, imported: string): string {
  const { name, content } = document;
  if (!hasContent(document)) return imported;
  if (name !== 'MEMORY.md' && name !== 'USER.md') return content;
  return joinEntries(deduplicate([...splitEntries(content), ...splitEntries(imported)]));
}

async function readAll(files: readonly string[]): Promise<MemoryDocument[]> {
  return Promise.all(files.map(readMemoryDocument));
}

function describe(documents: readonly MemoryDocument[]): ImportableMemory['target'] {
  const revisions = documents.map(({ name, revision }) => [name, revision]);
  return {
    existingFiles: documents.filter(hasContent).map(({ name }) => name),
    revision: sha256Hex(JSON.stringify(revisions)),
  };
}

function hasContent({ content }: MemoryDocument): boolean {
  return content.trim() !== '';
}

function targetChanged(): DataImportDomainError {
  return new DataImportDomainError({ code: 'MEMORY_TARGET_CHANGED' });
}
