import { constants, existsSync } from 'node:fs';
import { cp, rm } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { findUserFolder } from '#platform/system/user-folder.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getChatWorkspacePath, getDevizovevDir } from '../paths/path-manager.ts';
import {
  PRIVATE_REFERENCES_DIRECTORY,
  withChatPrivateReferenceDeletion,
} from './private-references.ts';
import {
  findWorkspaceUser,
  removeManagedChatWorkspace,
  resolveChatPrivateWorkspaces,
} from './private-workspaces.ts';
import {
  findDownloadFolder,
  findForeignUpload,
  type ReadableUploadSource,
  resolveManagedAttachmentSource,
  resolveReadableChatUploadSource,
  uploadsDirectoryOf,
} from './managed-uploads.ts';
import { linkResults } from './results-link.ts';
import {
  copyToUploads,
  prepareUploadsDirectory,
  removeUpload,
  saveOwnersFile,
  saveUpload,
  type Upload,
} from './uploads.ts';
import {
  allocateProjectlessTaskDirectory,
  getTaskFolder,
  validateConfiguredTaskFolder,
} from './task-folder.ts';

interface Deps {
  /** Returns the directory that holds the current identity's managed workspaces. */
  getRoot: () => string;
  /** Returns the folder that the user chose for tasks without a project, if any. */
  getTaskFolder: () => string | null;
  /** Returns the folder of the user's documents, from which a link leads to the results of tasks. */
  getDocuments?: () => string;
  /** Returns the application's data directory, which must not contain the task folder. */
  getApplicationData: () => string;
  log: CategoryLogger;
}

/** Manages the directories that the application creates for chats. */
export class ChatWorkspaces {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the working directory of a chat that was given no other. */
  getChatDirectory(chatId: string): string {
    return path.join(this.#deps.getRoot(), chatId);
  }

  /** Returns the directory of a chat's attachments. It may not exist yet. */
  getChatUploadsDirectoryById(chatId: string): string {
    return uploadsDirectoryOf(this.#deps.getRoot(), chatId);
  }

  /** Creates the directory of a chat's attachments, and returns the real path that is safe to write to. */
  prepareUploadsDirectory(chatId: string): Promise<string> {
    return prepareUploadsDirectory(this.#deps.getRoot(), chatId);
  }

  /** Stores an attachment and returns its path. */
  saveUpload(chatId: string, upload: Upload): Promise<string> {
    return saveUpload(this.#deps.getRoot(), chatId, upload);
  }

  /** Stores an attachment that only the owner's agent may read, although guests write to the same chat. */
  saveOwnersFile(chatId: string, upload: Upload): Promise<string> {
    return saveOwnersFile(this.#deps.getRoot(), chatId, upload);
  }

  /** Deletes a stored attachment. `removeUnusedUpload` checks first whether a message has it. */
  removeUpload(chatId: string, file: string): Promise<void> {
    return removeUpload(this.#deps.getRoot(), chatId, file);
  }

  /** Stores a copy of a file as an attachment and returns its path. */
  copyToUploads(chatId: string, upload: { name: string; source: string }): Promise<string> {
    return copyToUploads(this.#deps.getRoot(), chatId, upload);
  }

  /**
   * Returns the path under which a message of the chat should name the file. One that was downloaded, or uploaded for
   * another chat or draft, is copied, so that it lives as long as the chat.
   */
  async adoptUpload(chatId: string, file: string): Promise<string> {
    // The agent is told about a file that cannot be read.
    const source = await findForeignUpload(file, chatId, this.#deps.getRoot()).catch(
      () => undefined,
    );
    if (source === undefined) return file;
    return this.copyToUploads(chatId, { name: path.basename(file), source });
  }

  /** Deletes a file that was downloaded for a message, once the message has its copy. Ignores any other file. */
  async removeDownload(file: string): Promise<void> {
    const folder = findDownloadFolder(file, this.#deps.getRoot());
    if (folder) await rm(folder, { recursive: true, force: true });
  }

  /** Returns the chat whose uploads contain the file, or null. */
  resolveManagedAttachmentSource(file: string): ReturnType<typeof resolveManagedAttachmentSource> {
    return resolveManagedAttachmentSource(file, this.#deps.getRoot());
  }

  /** Resolves an upload of this chat to the real path from which it may be read. */
  resolveReadableChatUploadSource(file: string, chatId: string): Promise<ReadableUploadSource> {
    return resolveReadableChatUploadSource(file, chatId, this.#deps.getRoot());
  }

  async copyUploads(sourceChatId: string, chatId: string): Promise<void> {
    const source = this.getChatUploadsDirectoryById(sourceChatId);
    if (!existsSync(source)) return;
    const mode = constants.COPYFILE_FICLONE;
    await cp(source, this.getChatUploadsDirectoryById(chatId), { recursive: true, mode });
  }

  /** Creates a directory for a task without a project, named after the user's request. */
  async prepareProjectlessTaskDirectory(request: string, today = new Date()): Promise<string> {
    const { getRoot, getTaskFolder, getApplicationData } = this.#deps;
    const folder = getTaskFolder();
    if (folder !== null) await validateConfiguredTaskFolder(folder, getApplicationData());
    else await this.#linkFromDocuments();
    return allocateProjectlessTaskDirectory(folder ?? getRoot(), request, today);
  }

  async #linkFromDocuments(): Promise<void> {
    const { getRoot, getDocuments, log } = this.#deps;
    if (!getDocuments) return;
    await linkResults(getDocuments(), getRoot()).catch((error: unknown) =>
      log.warn('Failed to link the results from the documents', { error: errorMessage(error) }),
    );
  }

  /** Removes the chat's managed directories, except those that another chat or project still uses. */
  async removePrivateWorkspaceIfUnused(
    chat: Parameters<typeof resolveChatPrivateWorkspaces>[0],
  ): Promise<void> {
    const root = this.#deps.getRoot();
    for (const workspace of resolveChatPrivateWorkspaces(chat, root)) {
      const referencedBy = findWorkspaceUser(workspace, chat.id);
      if (referencedBy === undefined) {
        await withChatPrivateReferenceDeletion(
          [path.join(workspace, PRIVATE_REFERENCES_DIRECTORY)],
          () => removeManagedChatWorkspace(workspace, root),
        );
      } else {
        const message = 'Kept shared private workspace while another task record references it';
        this.#deps.log.info(message, { chatId: chat.id, referencedBy });
      }
    }
  }
}

export const chatWorkspaces = new ChatWorkspaces({
  getRoot: getChatWorkspacePath,
  getTaskFolder,
  getDocuments: () => findUserFolder('DOCUMENTS'),
  getApplicationData: getDevizovevDir,
  log: createCategoryLogger('ChatWorkspaces'),
});
