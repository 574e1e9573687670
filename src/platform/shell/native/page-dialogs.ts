import { randomUUID } from 'node:crypto';
import { homedir } from 'node:os';
import path from 'node:path';
import { findUserFolder } from '#platform/system/user-folder.ts';
import { errorCode } from '#shared/errors.ts';
import type { Dialogs, FileFilter, ShellWindow, WindowOptions } from '../api.ts';
import { dialogAddress } from '../host/app-site.ts';
import type { IpcHub } from '../host/ipc.ts';
import type { PageTools } from '../host/page-tools.ts';
import type { ShellState } from '../host/shell-state.ts';
import { dialogRole, type WindowRegistry } from '../host/window-registry.ts';
import type { FileRequest } from '../page/file-dialog.ts';
import type { MessageRequest } from '../page/message-dialog.ts';
import { type ShellTextKey, translate } from '../texts.ts';
import { createFolder, findPlaces, findRemaining, listFolder } from './folders.ts';

interface Deps {
  tools: PageTools;
  windows: WindowRegistry;
  ipc: IpcHub;
  memory: Pick<ShellState, 'read' | 'rememberSaveFolder'>;
  language: () => string;
}

const dialogWindow: WindowOptions = {
  role: dialogRole,
  address: dialogAddress,
  bounds: { width: 820, height: 600 },
};

/** Draws dialogs inside a page, so that they work the same in every mode and tests can drive them. */
export class PageDialogs implements Dialogs {
  readonly #deps: Deps;
  /** The folder that was shown last. Undefined before the first dialog. */
  #lastFolder: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get saveFolder(): string | undefined {
    return this.#deps.memory.read().saveFolder;
  }

  open: Dialogs['open'] = (window, { kind, many = false, title, filters = [], start }) => {
    const isFolder = kind === 'folder';
    const texts = {
      title: title ?? this.#text(isFolder ? 'shell.openFolder' : 'shell.openFile'),
      choose: this.#text(isFolder ? 'shell.chooseButton' : 'shell.openButton'),
    };
    return this.#choose(window, texts, { kind, many, name: '', start, filters });
  };

  save: Dialogs['save'] = async (window, { name = '', title, filters = [], start }) => {
    const texts = {
      title: title ?? this.#text('shell.save'),
      choose: this.#text('shell.saveButton'),
    };
    const folder = this.saveFolder ?? start;
    const request = { kind: 'save' as const, many: false, name, start: folder, filters };
    const [file = null] = await this.#choose(window, texts, request);
    if (file) this.#deps.memory.rememberSaveFolder(path.dirname(file));
    return file;
  };

  message: Dialogs['message'] = async (
    window,
    { kind = 'info', text, detail, buttons, cancel = buttons.length - 1, isUnexpected },
  ) => {
    const isAlert = kind === 'warning' || kind === 'error';
    const request: MessageRequest = { isAlert, text, detail, buttons, cancel, isUnexpected };
    return this.#show(window, 'showMessage', request, cancel);
  };

  async #choose(
    window: ShellWindow | null,
    texts: { title: string; choose: string },
    chosen: {
      kind: FileRequest['kind'];
      many: boolean;
      name: string;
      start?: string;
      filters: FileFilter[];
    },
  ): Promise<string[]> {
    const language = this.#deps.language();
    // The channel has an unguessable name and lives only as long as the dialog, so pages cannot browse folders
    // on their own.
    const channel = `~folders:${randomUUID()}`;
    const stop = this.#deps.ipc.handle(channel, async (_from, operation, folder) => {
      if (operation === 'create') await createFolder(String(folder));
      const listing = await listFolder(String(folder), language);
      this.#lastFolder = listing.path;
      return listing;
    });
    try {
      const request: FileRequest = {
        ...chosen,
        channel,
        start: await findRemaining(chosen.start ?? this.#lastFolder ?? findUserFolder('DOCUMENTS')),
        home: homedir(),
        places: await findPlaces(language),
        texts: {
          ...texts,
          cancel: this.#text('common.cancel'),
          up: this.#text('shell.up'),
          path: this.#text('shell.path'),
          name: this.#text('shell.name'),
          newFolder: this.#text('shell.newFolder'),
          create: this.#text('shell.create'),
          empty: this.#text('shell.empty'),
          fileType: this.#text('shell.fileType'),
          // The page fills in the name.
          replace: translate(language, 'shell.replace', { name: '{name}' }),
          replaceButton: this.#text('shell.replaceButton'),
          wholeHome: this.#text('shell.wholeHome'),
          wholeHomeDetail: this.#text('shell.wholeHome.detail'),
          wholeHomeButton: this.#text('shell.wholeHome.button'),
        },
      };
      return await this.#show<string[]>(window, 'chooseFiles', request, []);
    } finally {
      stop();
    }
  }

  /** Shows a dialog in a page. If the page unloads, the dialog counts as cancelled. */
  async #show<Result>(
    window: ShellWindow | null,
    tool: string,
    request: unknown,
    cancelled: Result,
  ): Promise<Result> {
    const { tools, windows } = this.#deps;
    const needsWindow = windows.hasBrowser && windows.all().every(({ isPanel }) => isPanel);
    const own = needsWindow ? await windows.open(dialogWindow) : undefined;
    try {
      const document = await tools.waitForDocument(window);
      if (document?.window.isHidden) await document.window.show();
      return (await tools.ask(document, tool, request)) as Result;
    } catch (error) {
      if (errorCode(error) === 'PAGE_GONE') return cancelled;
      throw error;
    } finally {
      await own?.close({ force: true });
    }
  }

  #text(key: ShellTextKey): string {
    return translate(this.#deps.language(), key);
  }
}
