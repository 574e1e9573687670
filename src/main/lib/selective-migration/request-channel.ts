import { windowManager } from '#main/lib/desktop/window-manager.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type {
  SelectiveReply,
  SelectiveRequest,
  SelectiveStatus,
} from '#shared/data-import/selective-requests.ts';
import { CodedError } from '#shared/errors.ts';

interface Controller {
  request(request: SelectiveRequest): Promise<SelectiveReply>;
}

type ListWindows = () => readonly (ShellWindow | undefined)[];

const unavailable: SelectiveStatus = {
  available: false,
  deferred: false,
  running: false,
  sequence: 0,
  state: 'unavailable',
  error: 'SELECTIVE_FEATURE_DISABLED',
  ready: false,
};

/** Lets the pages of main windows talk to the migration, and tells them if there is none. */
export class SelectiveRequestChannel {
  readonly #windows: ListWindows;
  #controller: Controller | undefined;

  constructor(windows: ListWindows) {
    this.#windows = windows;
  }

  /** Passes the requests on to the controller. Throws if there is one already. */
  bind(controller: Controller): Dispose {
    if (this.#controller) throw new CodedError('SELECTIVE_RUNTIME_ALREADY_BOUND');
    this.#controller = controller;
    return () => {
      if (this.#controller === controller) this.#controller = undefined;
    };
  }

  async answer(
    { window, page, isCurrent }: Pick<Sender, 'window' | 'page' | 'isCurrent'>,
    request: SelectiveRequest,
  ): Promise<SelectiveReply> {
    const isMainWindow = this.#windows().includes(window) && !window.isClosed;
    if (!isMainWindow || window.page !== page || !isCurrent) {
      return { kind: 'error', code: 'SELECTIVE_MAIN_WINDOW_REQUIRED' };
    }
    if (this.#controller) return this.#controller.request(request);
    return request.kind === 'status'
      ? { kind: 'status', status: unavailable }
      : { kind: 'error', code: 'SELECTIVE_FEATURE_DISABLED' };
  }
}

export const selectiveRequests = new SelectiveRequestChannel(() => [windowManager.getMainWindow()]);
