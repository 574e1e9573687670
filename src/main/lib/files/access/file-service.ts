import { readFile, realpath, stat } from 'node:fs/promises';
import { getChatWorkspacePath } from '#main/lib/data/paths/path-manager.ts';
import { authorizeConversationFile } from '#main/lib/data/chats/conversation-files.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type {
  ConversationFile,
  FilePreview,
  FileSearchRequest,
  PreviewView,
} from '#shared/files/file-records.ts';
import { assertFileIsFree, handOverHeldFile } from '../applications/held-files.ts';
import { toHostPath } from '../applications/host-path.ts';
import { reveal } from '../applications/reveal.ts';
import { FileSearch, type SearchResult } from '../search/file-search.ts';
import { captureFileAccess, type FileAccessScope } from './file-access-scope.ts';
import { isProgram } from './programs.ts';
import { isSecretFile } from './secret-files.ts';
import { loadFilePreview } from './text-preview.ts';

interface Deps {
  /** Returns the real path of a file that belongs to the conversation. Throws for any other file. */
  authorize: (file: ConversationFile) => Promise<string>;
  isSecret: (file: string) => Promise<boolean>;
  openPath: (file: string) => Promise<void>;
  showInFolder: (file: string) => Promise<void>;
}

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
    const handedOver = await handOverHeldFile(target, { type: 'registered', id: 'default-app' });
    if (handedOver?.success) return;
    if (handedOver) throw new CodedError('PROGRAM_FAILED');
    await assertFileIsFree(target);
    const { openPath, showInFolder } = this.#deps;
    await ((await isProgram(target)) ? showInFolder(target) : openPath(target));
  }

  /** Shows the file selected in the file manager. A folder is opened itself. */
  async showInFolder(file: ConversationFile): Promise<void> {
    const { openPath, showInFolder } = this.#deps;
    const result = await reveal(
      () => this.authorize(file),
      captureFileAccess()?.assertCurrent,
      undefined,
      { openPath, showInFolder },
    );
    if (result.success) return;
    throw new CodedError(result.reason === 'not_found' ? 'FILE_NOT_FOUND' : 'PROGRAM_FAILED');
  }

  async loadPreview(
    file: ConversationFile,
    view: PreviewView,
    grantHtmlResource?: () => Promise<string>,
  ): Promise<FilePreview> {
    return loadFilePreview(await this.authorize(file), view, grantHtmlResource);
  }

  /** Returns the whole document for a page to render. Throws `FILE_TOO_LARGE` above the size limit. */
  async readDocument(file: ConversationFile): Promise<Uint8Array<ArrayBuffer>> {
    const target = await this.authorize(file);
    const stats = await stat(target);
    if (!stats.isFile() || stats.size > maxDocumentSize) throw new CodedError('FILE_TOO_LARGE');
    return new Uint8Array(await readFile(target));
  }

  /** Searches by name in the folder of an existing or new conversation. */
  async search(request: FileSearchRequest, scope?: FileAccessScope): Promise<SearchResult> {
    const folder = request.projectPath;
    await this.#assertOpen(await realpath(folder).catch(() => folder));
    return this.#search.search(request, scope);
  }

  /** Returns the real path of a file that the conversation may show. Throws for any other file. */
  async authorize(file: ConversationFile): Promise<string> {
    const onHost = { ...file, path: toHostPath(file) };
    const target = await this.#deps.authorize(onHost).catch((error: unknown) => {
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
