import { appError } from './errors.ts';

export interface AbortControls {
  readonly signal: AbortSignal;
  /** Aborts the signal once. Later calls do nothing. */
  abort(reason?: unknown): void;
}

/** Creates an abort controller, also on platforms that have none or whose signals keep no reason. */
export function createAbortController(
  PlatformController: typeof AbortController | undefined = globalThis.AbortController,
): AbortControls {
  if (!PlatformController) return createStandaloneController();
  const controller = new PlatformController();
  const { signal } = controller;
  return {
    signal,
    abort(reason = defaultReason()) {
      if (signal.aborted) return;
      controller.abort(reason);
      // Older platforms ignore the argument.
      if (signal.reason !== reason) {
        Object.defineProperty(signal, 'reason', { configurable: true, value: reason });
      }
    },
  };
}

const defaultReason = (): Error => appError('AbortError', 'The operation was aborted.');

function createStandaloneController(): AbortControls {
  const target = new EventTarget();
  let aborted = false;
  let abortReason: unknown;
  let onabort: ((event: Event) => void) | null = null;
  const forward = (event: Event): void => onabort?.(event);
  Object.defineProperties(target, {
    aborted: { get: () => aborted },
    reason: { get: () => abortReason },
    throwIfAborted: {
      value: () => {
        if (aborted) throw abortReason;
      },
    },
    onabort: {
      get: () => onabort,
      set(listener: unknown) {
        target.removeEventListener('abort', forward);
        onabort = typeof listener === 'function' ? (listener as typeof onabort) : null;
        if (onabort) target.addEventListener('abort', forward);
      },
    },
  });
  return {
    signal: target as AbortSignal,
    abort(reason = defaultReason()) {
      if (aborted) return;
      aborted = true;
      abortReason = reason;
      target.dispatchEvent(new Event('abort'));
    },
  };
}
