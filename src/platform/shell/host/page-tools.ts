import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';
import type { ShellWindow } from '../api.ts';
import type { WireAnswer } from '../page/bridge.ts';
import type { HostWindow } from './host-window.ts';
import type { IpcHub } from './ipc.ts';
import type { PageDocument } from './page-document.ts';
import type { WindowRegistry } from './window-registry.ts';

interface Deps {
  ipc: IpcHub;
  windows: WindowRegistry;
}

/** Asks a page for what only a page can do: draw a dialog, reach the clipboard, show a notice. */
export class PageTools {
  readonly #deps: Deps;
  readonly #waiting = new Map<number, (answer: WireAnswer) => void>();
  #lastId = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.ipc.on('~answer', (_from, id, answer) => {
      this.#waiting.get(id as number)?.(answer as WireAnswer);
    });
  }

  /** The document of the window, else of the one in use, else any. */
  findDocument(window?: ShellWindow | null): PageDocument | undefined {
    const isReady = ({ page }: HostWindow): boolean =>
      !page.isLoading && !!page.document?.isConnected;
    return this.#rank(window).find(isReady)?.page.document;
  }

  /** The same, but waits for a page that is still on its way. Undefined when there is no window. */
  async waitForDocument(window: ShellWindow | null): Promise<PageDocument | undefined> {
    for (;;) {
      const [best] = this.#rank(window);
      const document = this.findDocument(window);
      if (document || !best) return document;
      let stops: Dispose[] = [];
      await new Promise<void>((resolve) => {
        stops = [best.page.onLoaded(resolve), best.onClosed(resolve)];
      });
      for (const stop of stops) stop();
    }
  }

  /** Fails with "NO_PAGE", "PAGE_GONE" when it goes before it has answered, or "PAGE_TOOL_FAILED". */
  ask(document: PageDocument | undefined, tool: string, request?: unknown): Promise<unknown> {
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const fail = (code: ErrorCode, reason?: string): void =>
        reject(new CodedError(code, { details: { kind: 'shell', tool, reason } }));
      if (!document) {
        fail('NO_PAGE');
        return;
      }
      const stop = document.onClosed(() => {
        this.#waiting.delete(id);
        fail('PAGE_GONE');
      });
      this.#waiting.set(id, (answer) => {
        this.#waiting.delete(id);
        stop();
        if ('result' in answer) resolve(answer.result);
        else fail('PAGE_TOOL_FAILED', answer.error.message);
      });
      this.#deps.ipc.send(document, '~ask', id, tool, request);
    });
  }

  #rank(window: ShellWindow | null | undefined): HostWindow[] {
    const windows = this.#deps.windows.all();
    return [
      ...windows.filter((candidate) => candidate === window),
      ...windows.filter((candidate) => candidate.isFocused),
      ...windows.filter((candidate) => candidate.isVisible),
      ...windows,
    ];
  }
}
