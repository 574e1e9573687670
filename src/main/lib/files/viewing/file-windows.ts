import { bindToIdentity } from '#main/auth/bind-to-identity.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { windowManager, type WindowManager } from '#main/lib/desktop/window-manager.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getFileService } from '../access/file-service.ts';

interface Deps {
  /** Throws unless the file belongs to the conversation. */
  authorize: (file: ConversationFile) => Promise<unknown>;
  windows: Pick<WindowManager, 'createWindow' | 'getMainWorkspaceWindow'>;
  bindToIdentity: typeof bindToIdentity;
}

/** Shows files in windows of their own, which can stand on another screen than the conversation. */
export class FileWindows {
  readonly #deps: Deps;
  readonly #open = new Map<string, Promise<ShellWindow>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens the file's window, or brings it to the front. It closes with the main window and when the identity leaves. */
  async open(file: ConversationFile, scope: LocalIdentityScope): Promise<void> {
    await this.#deps.authorize(file);
    const chatId = getSubChatById(file.subChatId)?.chatId;
    if (!chatId) throw new CodedError('FILE_ACCESS_DENIED');
    const { subChatId, path } = file;
    const address = `/file-window.html?${new URLSearchParams({ chatId, subChatId, path })}`;
    const opening = this.#open.get(address) ?? this.#create(address, scope);
    await (await opening).show();
  }

  #create(address: string, scope: LocalIdentityScope): Promise<ShellWindow> {
    const { windows } = this.#deps;
    const bounds = { width: 960, height: 760 };
    const opening = windows.createWindow({ role: 'preview', address, bounds });
    this.#open.set(address, opening);
    const forget = (): void => void this.#open.delete(address);
    opening.then((window) => {
      const close = (): void => void window.close({ force: true });
      const endings = [
        this.#deps.bindToIdentity(scope, close),
        windows.getMainWorkspaceWindow()?.onClosed(close) ?? (() => {}),
      ];
      window.onClosed(() => {
        forget();
        disposeAll(endings);
      });
    }, forget);
    return opening;
  }
}

let fileWindows: FileWindows | undefined;

export function getFileWindows(): FileWindows {
  fileWindows ??= new FileWindows({
    authorize: (file) => getFileService().authorize(file),
    windows: windowManager,
    bindToIdentity,
  });
  return fileWindows;
}
