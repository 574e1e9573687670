import { constants } from 'node:fs';
import { access, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { authorizeConversationFile } from '#main/lib/data/workspaces/conversation-files.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type {
  ConversationFile,
  FilePreview,
  FoundFile,
  PreviewView,
} from '#shared/files/file-records.ts';
import { FileSearch } from '../search/file-search.ts';
import { isSecretFile } from './secret-files.ts';
import { loadFilePreview } from './text-preview.ts';

interface Deps {
  /** Returns the real path of a file that belongs to the conversation. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
  isSecret: (file: string) => Promise<boolean>;
  openPath: (file: string) => Promise<void>;
  showInFolder: (file: string) => Promise<void>;
}

/** Opening a file with one of these extensions would run code that an agent may have written. */
const programs =
  /\.(?:desktop|appimage|jar|run|sh|bash|app|command|terminal|workflow|exe|com|scr|msi|bat|cmd|ps1|lnk|vbs|wsf|hta)$/i;

const maxDocumentSize = 30 * 1024 * 1024;

/** Opens, previews and searches the files of a conversation for the user. */
export class FileService {
  readonly #deps: Deps;
  readonly #search = new FileSearch();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens the file in its default application. An executable is only revealed in its folder. */
  async openFile(file: ConversationFile): Promise<void> {
    const target = await this.authorize(file);
    const { openPath, showInFolder } = this.#deps;
    await ((await isProgram(target)) ? showInFolder(target) : openPath(target));
  }

  async showInFolder(file: ConversationFile): Promise<void> {
    await this.#deps.showInFolder(await this.authorize(file));
  }

  async loadPreview(file: ConversationFile, view: PreviewView): Promise<FilePreview> {
    return loadFilePreview(await this.authorize(file), view);
  }

  /** Returns the whole document for a page to render. Throws `FILE_TOO_LARGE` above the size limit. */
  async readDocument(file: ConversationFile): Promise<Uint8Array<ArrayBuffer>> {
    const target = await this.authorize(file);
    const stats = await stat(target);
    if (!stats.isFile() || stats.size > maxDocumentSize) throw new CodedError('FILE_TOO_LARGE');
    return new Uint8Array(await readFile(target));
  }

  /** Searches by name in the folder of an existing or new conversation. */
  async search(folder: string, query: string, limit: number): Promise<FoundFile[]> {
    await this.#assertOpen(await realpath(folder).catch(() => folder));
    return this.#search.search(folder, query, limit);
  }

  /** Returns the real path of a file that the conversation may show. Throws for any other file. */
  async authorize(file: ConversationFile): Promise<string> {
    const target = await this.#deps.authorize(file).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
      throw new CodedError('FILE_NOT_FOUND', { cause: error });
    });
    await this.#assertOpen(target);
    return target;
  }

  async #assertOpen(target: string): Promise<void> {
    if (await this.#deps.isSecret(target)) throw new CodedError('FILE_ACCESS_DENIED');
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
