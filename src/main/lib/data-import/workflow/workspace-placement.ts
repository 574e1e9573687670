import { lstat, realpath, stat } from 'node:fs/promises';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import {
  createOrTouchWorkspaceProject,
  getOrCreateDefaultWorkspaceProject,
} from '#main/lib/data/projects/workspace-projects.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { findWorkspaceUser } from '#main/lib/data/workspaces/private-workspaces.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { resolveInside } from '#platform/system/path-inside.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { errorCode, errorMessage, isDiskFull } from '#shared/errors.ts';
import type { TaskPlace } from './chat-writer.ts';
import type { ImportControl } from './import-control.ts';
import { copySourceFile, UnstableSourceFileError } from './source-files.ts';
import type { ImportedChat, ImportedWorkspace, WorkspaceManifest } from './types.ts';
import { createWorkspaceManifest } from './workspace-manifest.ts';
import { assertWorkspaceSpace } from './workspace-space.ts';

export interface WorkspaceMigrationDeps {
  workspaces: Pick<ChatWorkspaces, 'prepareProjectlessTaskDirectory' | 'prepareUploadsDirectory'>;
  /** Returns the folder of tasks that have none of their own. */
  getDefaultWorkspace: () => string;
  records: DataImportRecordRepository;
}

interface Run {
  sourceInstance: string;
  control: ImportControl;
  addIssue: (issue: ImportItemIssue) => void;
  onFileCopied: (bytes: number) => void;
}

const copiesAtOnce = 8;

/** Gives each workspace of a source its folder here. */
export class WorkspaceMigrationFacade {
  readonly #deps: WorkspaceMigrationDeps;

  constructor(deps: WorkspaceMigrationDeps) {
    this.#deps = deps;
  }

  /**
   * Prepares the folder in which the workspace's tasks go on: a new one with copies of the files, or the user's own. An
   * earlier import's folder gets only the files that it lacks. Throws `WORKSPACE_INSUFFICIENT_SPACE` before it copies more
   * than fits.
   */
  async prepare({ sourceKey, name, placement }: ImportedWorkspace, run: Run): Promise<TaskPlace> {
    if (placement.kind === 'external') {
      const isFolder = await stat(placement.path).then(
        (found) => found.isDirectory(),
        () => false,
      );
      if (isFolder) {
        const { id, path: root } = await createOrTouchWorkspaceProject(placement);
        return { projectId: id, path: root };
      }
      run.addIssue({ code: 'WORKSPACE_MISSING', item: placement.path });
    }
    const { records } = this.#deps;
    const { sourcePath, manifest } = placement.kind === 'managed' ? placement : {};
    const { projectId } = await this.findDefaultProject();
    const { sourceInstance } = run;
    const entry = {
      sourceInstance,
      capability: 'tasks',
      entityType: 'workspace',
      sourceId: sourceKey,
    } as const;
    let directory = records.get(entry)?.targetId;
    if (directory === undefined || !(await isUsable(directory))) {
      directory = await this.#deps.workspaces.prepareProjectlessTaskDirectory(name);
      records.remove(entry);
      records.plan(entry, directory);
    }
    if (manifest) await copyMissingFiles(name, manifest, directory, run);
    records.commit(entry);
    return { projectId, path: directory, sourcePath };
  }

  /** Returns the project of tasks that have no folder of their own. */
  async findDefaultProject(): Promise<Pick<TaskPlace, 'projectId'>> {
    const directory = this.#deps.getDefaultWorkspace();
    const { id: projectId } = await getOrCreateDefaultWorkspaceProject(directory);
    return { projectId };
  }

  /** Copies the attachments of a chat that are not in its workspace. */
  async copyAttachments(
    { name, attachmentsPath }: ImportedChat,
    chatId: string,
    run: Run,
  ): Promise<void> {
    if (attachmentsPath === undefined) return;
    const manifest = await createWorkspaceManifest(attachmentsPath, {
      signal: run.control.signal,
    });
    const directory = await this.#deps.workspaces.prepareUploadsDirectory(chatId);
    await copyMissingFiles(name, manifest, directory, run);
  }
}

/** Returns false for a folder that is gone, or that goes with the unfinished tasks of an interrupted import. */
async function isUsable(directory: string): Promise<boolean> {
  const found = await lstat(directory).catch(() => undefined);
  if (!found?.isDirectory()) return false;
  const leftover = listIncompleteChats().find(
    (chatId) => getChatRow(chatId)?.worktreePath === directory,
  );
  return leftover === undefined || findWorkspaceUser(directory, leftover) !== undefined;
}

async function copyMissingFiles(
  workspace: string,
  { files, skippedFiles }: WorkspaceManifest,
  directory: string,
  { control, addIssue, onFileCopied }: Run,
): Promise<void> {
  const skip = (file: string, error: unknown): void => {
    control.signal.throwIfAborted();
    if (!isLimitedToFile(error)) throw error;
    const reason = errorMessage(error);
    addIssue({ code: 'WORKSPACE_FILE_SKIPPED', item: workspace, file, reason });
  };
  const targets = await mapWithConcurrency(files, copiesAtOnce, async ({ relativePath }) => {
    try {
      const target = await resolveInside(directory, relativePath);
      return (await pathExists(target)) ? undefined : target;
    } catch (error) {
      return skip(relativePath, error);
    }
  });
  const missing = files.flatMap((file, index) => {
    const target = targets[index];
    return target === undefined ? [] : { ...file, target };
  });
  const bytes = missing.reduce((total, { size }) => total + size, 0);
  await assertWorkspaceSpace(directory, bytes);
  await mapWithConcurrency(missing, copiesAtOnce, async (file) => {
    await control.checkpoint();
    try {
      if ((await realpath(file.sourcePath)) !== file.sourcePath) {
        throw new UnstableSourceFileError('A folder of the imported source has become a link');
      }
      await copySourceFile(file.sourcePath, file.target, control.signal);
      onFileCopied(file.size);
    } catch (error) {
      skip(file.relativePath, error);
    }
  });
  if (skippedFiles > 0) {
    addIssue({ code: 'WORKSPACE_FILE_SKIPPED', item: workspace, count: skippedFiles });
  }
}

/** Whatever is wrong with one file, the others and the tasks of the workspace can come. */
function isLimitedToFile(error: unknown): boolean {
  return errorCode(error) !== undefined && !isDiskFull(error);
}
