import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { getChatWorkspacePath, getReferenceKitsPath } from '#main/lib/data/paths/path-manager.ts';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { authorizeConversationFile } from '#main/lib/data/chats/conversation-files.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { PickedFiles } from './picked-files.ts';
import { isSecretFile } from './secret-files.ts';

const log = createCategoryLogger('LocalFile');

/** Decides which files pages may load. */
export class LocalFileAccess {
  readonly #pickedFiles = new PickedFiles();

  /** Allows a file that the user picked or dropped, so that it can be shown before it is sent. */
  allowPickedFile(file: string): void {
    try {
      this.#pickedFiles.add(file);
    } catch (error) {
      log.warn('Failed to remember a picked file', { error: errorMessage(error) });
    }
  }

  /**
   * Returns the real path of a file that the user picked, that belongs to the conversation, or that lies in
   * an allowed root. Throws for any other file, for credentials, and for the files of another identity.
   */
  async authorize(file: string, subChatId?: string): Promise<string> {
    const target = await this.#resolve(file, subChatId);
    if (await isSecretFile(target)) throw new CodedError('FILE_ACCESS_DENIED');
    assertIdentityFileAccess(target, 'local-artifact');
    return target;
  }

  async #resolve(file: string, subChatId: string | undefined): Promise<string> {
    if (this.#pickedFiles.has(file)) return realpath(file);
    try {
      return await authorizeExistingPath(file, collectAllowedRoots());
    } catch (error) {
      if (!subChatId || !hasErrorCode(error, 'FILE_ACCESS_DENIED')) throw error;
      return authorizeConversationFile({ subChatId, path: file }, getChatWorkspacePath());
    }
  }
}

let sharedAccess: LocalFileAccess | undefined;

/** Returns the instance that the `local-file` scheme and `desktopApi` share. */
export function getLocalFileAccess(): LocalFileAccess {
  sharedAccess ??= new LocalFileAccess();
  return sharedAccess;
}

/**
 * Returns the directories whose media any page may load: the shipped resources, and the identity's workspace and reference kits.
 * The rest of the application's data directories is left out because it holds credentials and databases.
 */
function collectAllowedRoots(): string[] {
  return [
    path.join(applicationDirectory(), 'resources'),
    getChatWorkspacePath(),
    getReferenceKitsPath(),
  ];
}
