import type { Dispose } from '#shared/async/disposable.ts';
import { EMBEDDED_APP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import type { BridgeShell } from '../bridge.ts';

/** An error of the host, as the main process reports it. */
export interface EmbeddedAppError {
  code: string;
  message: string;
  details?: unknown;
}

type Reply = { ok: true; data: unknown } | { ok: false; error: EmbeddedAppError };

interface HostEvent {
  embeddedAppId: string;
  event: string;
  payload: unknown;
}

type Listener = (value: unknown) => void;

/** Creates `nkBridge`, through which an embedded application calls the desktop application. */
export function createEmbeddedAppBridge(shell: BridgeShell) {
  const listeners = new Map<string, { event: string; callback: Listener }>();
  let counter = 1;

  const invokeSafe = (method: string, params?: unknown): Promise<Reply> =>
    shell.invoke(EMBEDDED_APP_IPC.invoke, { method, params }) as Promise<Reply>;

  shell.on(EMBEDDED_APP_IPC.hostEvent, (value) => {
    const { event, payload } = value as HostEvent;
    for (const listener of listeners.values()) {
      try {
        if (listener.event === event) listener.callback(payload);
        else if (listener.event === '*') listener.callback({ event, data: payload });
      } catch {
        // One listener must not keep the event from the others.
      }
    }
  });

  return Object.freeze({
    /** Resolves with the host's answer, also if it is a failure. */
    invokeSafe,

    /** Resolves with the result. Throws a "NkBridgeError" with the host's code. */
    async invoke(method: string, params?: unknown): Promise<unknown> {
      const reply = await invokeSafe(method, params);
      if (reply.ok) return reply.data;
      const { code, message, details } = reply.error;
      const error = Object.assign(
        new Error(message),
        { code },
        details !== undefined && { details },
      );
      error.name = 'NkBridgeError';
      throw error;
    },

    /** Subscribes to an event of the host, or to all with "*". */
    on(event: string, callback: Listener): Dispose {
      const key = `evt_${counter++}`;
      listeners.set(key, { event, callback });
      return () => void listeners.delete(key);
    },
  });
}
