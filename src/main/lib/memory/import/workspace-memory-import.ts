import type { BigIntStats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import type { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ImportableMemory, ImportRequest } from '#shared/data-import/import-page.ts';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  listMemoryItems,
  type MemoryFolder,
  type MemoryImportItem,
  readMemoryItem,
} from './memory-folder.ts';
import {
  describeMemoryTarget,
  type MemoryImportResult,
  replaceMemoryFiles,
} from './replace-memory.ts';

export interface WorkspaceMemoryFolder extends MemoryFolder {
  name: string;
  /** True for the folder in which the agent works unless told otherwise. */
  isDefault: boolean;
}

export interface WorkspaceMemorySource {
  /** Identifies the installation. */
  sourceInstance: string;
  roots: readonly WorkspaceMemoryFolder[];
}

interface Deps {
  /** Returns null if the program is not on this computer. */
  findSource: () => Promise<WorkspaceMemorySource | null>;
  records: Pick<
    DataImportRecordRepository,
    'getLatestWorkspaceMemory' | 'setLatestWorkspaceMemory'
  >;
  log: CategoryLogger;
}

interface MemoryWorkspace {
  id: string;
  folder: WorkspaceMemoryFolder;
  imports: readonly MemoryImportItem[];
}

/** Brings what another program's agent remembers in one of its folders into the memory of the default agent. */
export class WorkspaceMemoryImport {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Lists the folders that have memory files. */
  async listImportableWorkspaceMemories(): Promise<ImportableMemory[]> {
    const source = await this.#deps.findSource();
    if (!source) return [];
    const latest = this.#deps.records.getLatestWorkspaceMemory(source.sourceInstance);
    const workspaces = await scanWorkspaceMemoryFiles(source);
    return Promise.all(
      workspaces.map(async ({ id, folder: { name, isDefault }, imports }) => {
        const files = imports.map(({ fileName }) => fileName);
        const target = await describeMemoryTarget(files);
        return { id, name, isDefault, files, target, alreadyImported: id === latest };
      }),
    );
  }

  /**
   * Imports the memory of a folder. Throws a `DataImportDomainError`, before anything is written, if the folder or the
   * memory here has changed since it was listed, or if a file is too large or must not become memory.
   */
  async importWorkspaceMemory({
    workspaceId,
    targetRevision,
    ...options
  }: NonNullable<ImportRequest['memory']>): Promise<MemoryImportResult> {
    const scope = requireChatIdentityScope();
    const source = await this.#deps.findSource();
    const [workspace] = source ? await scanWorkspaceMemoryFiles(source, workspaceId) : [];
    if (!source || !workspace) {
      throw new DataImportDomainError({ code: 'MEMORY_WORKSPACE_CHANGED' });
    }
    const contents = new Map<string, string>();
    for (const item of workspace.imports) {
      contents.set(item.fileName, await readMemoryItem(item, workspace.folder));
    }
    assertLocalIdentityScope(scope);
    const result = await replaceMemoryFiles(contents, targetRevision, options);
    assertLocalIdentityScope(scope);
    if (result.errors.length === 0) this.#remember(source.sourceInstance, workspaceId);
    return result;
  }

  #remember(sourceInstance: string, workspaceId: string): void {
    try {
      this.#deps.records.setLatestWorkspaceMemory(sourceInstance, workspaceId);
    } catch (error) {
      const fields = { error: errorName(error) };
      this.#deps.log.warn('Failed to record workspace memory import', fields);
    }
  }
}

/** Returns the folders with memory, or only the one with that id. Those that cannot be read are left out. */
async function scanWorkspaceMemoryFiles(
  { sourceInstance, roots }: WorkspaceMemorySource,
  workspaceId?: string,
): Promise<MemoryWorkspace[]> {
  const scans = await Promise.allSettled(
    roots.map(async (folder): Promise<MemoryWorkspace[]> => {
      const found = await lstat(folder.root, { bigint: true });
      if (!found.isDirectory()) return [];
      const id = toWorkspaceId(sourceInstance, folder.root, found);
      if (workspaceId !== undefined && id !== workspaceId) return [];
      const imports = await listMemoryItems(folder);
      return imports.length > 0 ? [{ id, folder, imports }] : [];
    }),
  );
  return scans.flatMap((scan) => (scan.status === 'fulfilled' ? scan.value : []));
}

/** Another folder at the same path is another workspace. */
function toWorkspaceId(sourceInstance: string, root: string, { dev, ino }: BigIntStats): string {
  return sha256Hex([sourceInstance, root, `${dev}:${ino}`].join('\0'));
}
