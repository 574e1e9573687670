import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import path from 'node:path';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { authorizeConversationFile } from '#main/lib/data/workspaces/conversation-files.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { ConversationFile, FilePreview, PreviewView } from '#shared/files/file-records.ts';
import { isSecretFile } from './secret-files.ts';
import { loadFilePreview } from './text-preview.ts';

interface Parts {
  /** The real path of a file that belongs to the conversation; fails for any other. */
  authorize: (file: ConversationFile) => Promise<string>;
  isSecret: (file: string) => Promise<boolean>;
  openPath: (file: string) => Promise<void>;
  showInFolder: (file: string) => Promise<void>;
}

/** Programs in disguise: opening one would run what an agent may have written. */
const programs = /\.(?:desktop|appimage|jar|run|sh|bash|command|exe|msi|bat|cmd|ps1|lnk|vbs)$/i;

/** What people do with the files of a conversation. */
export class FileService {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /** Opens it with the program that the user has for it. A program is only shown where it lies. */
  async openFile(file: ConversationFile): Promise<void> {
    const target = await this.#authorize(file);
    const { openPath, showInFolder } = this.#parts;
    await ((await isProgram(target)) ? showInFolder(target) : openPath(target));
  }

  async showInFolder(file: ConversationFile): Promise<void> {
    await this.#parts.showInFolder(await this.#authorize(file));
  }

  async loadPreview(file: ConversationFile, view: PreviewView): Promise<FilePreview> {
    return loadFilePreview(await this.#authorize(file), view);
  }

  async #authorize(file: ConversationFile): Promise<string> {
    const target = await this.#parts.authorize(file).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
      throw new CodedError('FILE_NOT_FOUND', { cause: error });
    });
    if (await this.#parts.isSecret(target)) throw new CodedError('FILE_ACCESS_DENIED');
    return target;
  }
}

async function isProgram(file: string): Promise<boolean> {
  if (programs.test(file)) return true;
  if (path.extname(file) !== '' || !(await stat(file)).isFile()) return false;
  return access(file, constants.X_OK).then(
    () => true,
    () => false,
  );
}

let service: FileService | undefined;

export function getFileService(): FileService {
  const { app } = getShell();
  service ??= new FileService({
    authorize: (file) => authorizeConversationFile(file, getChatWorkspacePath()),
    isSecret: isSecretFile,
    openPath: (file) => app.openPath(file),
    showInFolder: (file) => app.showInFolder(file),
  });
  return service;
}
