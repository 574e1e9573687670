import { constants, existsSync } from 'node:fs';
import { cp } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getChatWorkspacePath, getDevizovevDir } from '../paths/path-manager.ts';
import {
  findWorkspaceUser,
  removeManagedChatWorkspace,
  resolveChatPrivateWorkspaces,
} from './private-workspaces.ts';
import {
  resolveManagedAttachmentSource,
  resolveReadableChatUploadSource,
  uploadsDirectoryOf,
} from './managed-uploads.ts';
import { saveUpload } from './uploads.ts';
import {
  allocateProjectlessTaskDirectory,
  getTaskFolder,
  validateConfiguredTaskFolder,
} from './task-folder.ts';

interface Deps {
  /** Holds what is made for the chats of the running operation's identity. */
  getRoot: () => string;
  /** The folder that the user wants for tasks without a project, if any. */
  getTaskFolder: () => string | null;
  /** Where the user may not have it. */
  getApplicationData: () => string;
  log: CategoryLogger;
}

/** The directories that the application itself makes for chats. */
export class ChatWorkspaces {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Where a chat works that was given no other directory. */
  getChatDirectory(chatId: string): string {
    return path.join(this.#deps.getRoot(), chatId);
  }

  /** What the user gave to a chat and lies nowhere else. It need not exist yet. */
  getChatUploadsDirectoryById(chatId: string): string {
    return uploadsDirectoryOf(this.#deps.getRoot(), chatId);
  }

  /** Answers where the file lies now. */
  saveUpload(chatId: string, upload: { name: string; bytes: Uint8Array }): Promise<string> {
    return saveUpload(this.#deps.getRoot(), chatId, upload);
  }

  /** The task that has the file among its uploads, or null. */
  resolveManagedAttachmentSource(file: string): ReturnType<typeof resolveManagedAttachmentSource> {
    return resolveManagedAttachmentSource(file, this.#deps.getRoot());
  }

  /** The real path of an upload of this chat, to be read. */
  resolveReadableChatUploadSource(file: string, chatId: string): Promise<string> {
    return resolveReadableChatUploadSource(file, chatId, this.#deps.getRoot());
  }

  async copyUploads(sourceChatId: string, chatId: string): Promise<void> {
    const source = this.getChatUploadsDirectoryById(sourceChatId);
    if (!existsSync(source)) return;
    const mode = constants.COPYFILE_FICLONE;
    await cp(source, this.getChatUploadsDirectoryById(chatId), { recursive: true, mode });
  }

  /** A new directory for a task that works in none of the user's, with a name that tells what it asks for. */
  async prepareProjectlessTaskDirectory(request: string, today = new Date()): Promise<string> {
    const { getRoot, getTaskFolder, getApplicationData } = this.#deps;
    const folder = getTaskFolder();
    if (folder !== null) await validateConfiguredTaskFolder(folder, getApplicationData());
    return allocateProjectlessTaskDirectory(folder ?? getRoot(), request, today);
  }

  /** Removes what was made for the chat. A directory in which something else has its place stays. */
  async removePrivateWorkspaceIfUnused(
    chat: Parameters<typeof resolveChatPrivateWorkspaces>[0],
  ): Promise<void> {
    const root = this.#deps.getRoot();
    for (const workspace of resolveChatPrivateWorkspaces(chat, root)) {
      const referencedBy = findWorkspaceUser(workspace, chat.id);
      if (referencedBy === undefined) await removeManagedChatWorkspace(workspace, root);
      else {
        const message = 'Kept shared private workspace while another task record references it';
        this.#deps.log.info(message, { chatId: chat.id, referencedBy });
      }
    }
  }
}

export const chatWorkspaces = new ChatWorkspaces({
  getRoot: getChatWorkspacePath,
  getTaskFolder,
  getApplicationData: getDevizovevDir,
  log: createCategoryLogger('ChatWorkspaces'),
});
