import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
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

/** Asks a page to do what only a page can: draw a dialog, access the clipboard, show a notification. */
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

  /** Returns the document of the given window, else of the focused one, else of any. */
  findDocument(window?: ShellWindow | null): PageDocument | undefined {
    return rank(this.#deps.windows.all(), window).find(isReady)?.page.document;
  }

  /**
   * Returns the document that can best show a dialog, and waits for it if it is still loading. A panel is too small
   * for that unless it asks itself. Returns undefined when no window is open.
   */
  async waitForDocument(window: ShellWindow | null): Promise<PageDocument | undefined> {
    for (;;) {
      const windows = this.#deps.windows.all().filter((it) => it === window || !it.isPanel);
      const ranked = rank(windows, window);
      const [best] = ranked;
      const document = ranked.find(isReady)?.page.document;
      if (document || !best) return document;
      let stops: Dispose[] = [];
      await new Promise<void>((resolve) => {
        stops = [best.page.onLoaded(resolve), best.onClosed(resolve)];
      });
      disposeAll(stops);
    }
  }

  /**
   * Runs a tool in the page. Rejects with "NO_PAGE", with "PAGE_GONE" if the page unloads first, or with
   * "PAGE_TOOL_FAILED".
   */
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
}

function isReady({ page }: HostWindow): boolean {
  return !page.isLoading && !!page.document?.isConnected;
}

function rank(
  windows: readonly HostWindow[],
  window: ShellWindow | null | undefined,
): HostWindow[] {
  return [
    ...windows.filter((candidate) => candidate === window),
    ...windows.filter((candidate) => candidate.isFocused),
    ...windows.filter((candidate) => candidate.isVisible),
    ...windows,
  ];
}
