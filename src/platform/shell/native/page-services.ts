import { randomUUID } from 'node:crypto';
import { errorCode } from '#shared/errors.ts';
import type { Clipboard, ClipboardContent, ClipboardFormats, Notifications } from '../api.ts';
import type { IpcHub } from '../host/ipc.ts';
import type { PageTools } from '../host/page-tools.ts';
import type { showNotice } from '../page/desktop-tools.ts';

/** Accesses the system clipboard through a page, which must have the focus. */
export class PageClipboard implements Clipboard {
  readonly formats: ClipboardFormats;
  readonly #tools: PageTools;

  constructor({ tools, formats }: { tools: PageTools; formats: ClipboardFormats }) {
    this.#tools = tools;
    this.formats = formats;
  }

  async read(): Promise<ClipboardContent> {
    return (await this.#ask('readClipboard')) as ClipboardContent;
  }

  async write(content: ClipboardContent): Promise<void> {
    await this.#ask('writeClipboard', content);
  }

  async #ask(tool: string, request?: ClipboardContent): Promise<unknown> {
    const document = this.#tools.findDocument();
    if (document && !document.window.isFocused) await document.window.focus();
    return this.#tools.ask(document, tool, request);
  }
}

/** Shows system notifications through the browser. */
export class PageNotifications implements Notifications {
  readonly #tools: PageTools;
  readonly #ipc: IpcHub;

  constructor({ tools, ipc }: { tools: PageTools; ipc: IpcHub }) {
    this.#tools = tools;
    this.#ipc = ipc;
  }

  show: Notifications['show'] = async ({ signal, ...notice }) => {
    const document = this.#tools.findDocument();
    if (!document) return 'unavailable';
    const id = randomUUID();
    const dismiss = (): void => this.#ipc.send(document, '~dismiss', id);
    signal?.addEventListener('abort', dismiss, { once: true });
    try {
      const outcome = await this.#tools.ask(document, 'showNotice', { ...notice, id });
      return outcome as Awaited<ReturnType<typeof showNotice>>;
    } catch (error) {
      if (errorCode(error) === 'PAGE_GONE') return 'closed';
      throw error;
    } finally {
      signal?.removeEventListener('abort', dismiss);
    }
  };
}
