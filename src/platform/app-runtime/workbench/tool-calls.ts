import { isRecord } from '#shared/json.ts';

/** Holds what cancels the running calls of a workbench's process. */
export class AbortControllerRegistry {
  readonly #controllers = new Map<string, AbortController>();

  /** Returns the signal of a new call. A running call with the same id is aborted. */
  begin(callId: string): AbortSignal {
    this.#controllers.get(callId)?.abort();
    const controller = new AbortController();
    this.#controllers.set(callId, controller);
    return controller.signal;
  }

  /** Returns false if no such call is running. */
  abort(callId: string, reason?: unknown): boolean {
    const controller = this.#controllers.get(callId);
    if (!controller || controller.signal.aborted) return false;
    controller.abort(reason);
    return true;
  }

  /** Forgets a call that has ended, unless a later one has taken its id. */
  release(callId: string, signal: AbortSignal): boolean {
    if (this.#controllers.get(callId)?.signal !== signal) return false;
    return this.#controllers.delete(callId);
  }
}

/** How a workbench's process reaches the main process. */
export interface HostBridge {
  notify: (method: string, params: unknown) => unknown;
  request: (method: string, params: unknown) => Promise<unknown>;
}

interface ToolCall {
  callId: string;
  input?: unknown;
  cwd?: string;
  toolUseId?: string;
  subChatId?: string;
}

/** Returns what the implementation of a tool learns of its call, and how it asks the user. */
export function createToolContextBridge(
  { callId, input, cwd, toolUseId, subChatId }: ToolCall,
  host: HostBridge,
  signal: AbortSignal = new AbortController().signal,
) {
  return {
    toolInput: isRecord(input) ? input : {},
    cwd,
    toolUseId: toolUseId ?? callId,
    subChatId: subChatId ?? '',
    signal,
    /** Shows the user how far the call is. */
    emit(chunk: unknown): true {
      host.notify('permissions.toolConfirmationChunk', { callId, chunk });
      return true;
    },
    awaitApproval: () => host.request('permissions.awaitApproval', { callId }),
    requestConfirmation: (payload: unknown) =>
      host.request('permissions.requestConfirmation', { callId, payload }),
  };
}

type Log = (message: string, fields?: Record<string, unknown>) => void;

/** Returns a logger that writes into the log of the main process. It never throws. */
export function forwardRuntimeLog(notify: HostBridge['notify']) {
  const write =
    (level: string): Log =>
    (message, fields) => {
      try {
        notify('logging.write', { level, message, fields });
      } catch {
        // Fields that cannot be sent must not fail whoever logs them.
      }
    };
  return {
    debug: write('debug'),
    info: write('info'),
    warn: write('warn'),
    error: write('error'),
  };
}
