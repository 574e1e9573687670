import {
  EMBEDDED_APP_IPC,
  FLICKO_HOST_IPC,
  HOST_CONTRACT_ID,
  HOST_CONTRACT_VERSION,
  NATIVE_BROWSER_IPC,
  NATIVE_ENDPOINT_PROPERTY,
  NATIVE_ENDPOINT_VERSION,
  PREMIUM_LOGIN_POPUP_IPC,
} from './bridge-channels.ts';

/** What a page of the guests' browser has of the desktop application. The functions below turn it into one global. */
export interface GuestBridgeShell {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (value: unknown) => void): () => void;
}

/** An error of the host, as the main process reports it. */
export interface EmbeddedAppError {
  code: string;
  message: string;
  details?: unknown;
}

export type EmbeddedAppReply =
  | { ok: true; data?: unknown }
  | { ok: false; error: EmbeddedAppError };

/** The documents that get a bridge although they are not the application's own. */
export type GuestBridgeKind = keyof typeof bridges;

/** Returns the source of a function that takes a `GuestBridgeShell` and defines the bridge's global in the page. */
export function guestBridgeScript(kind: GuestBridgeKind): string {
  const { name, create, names } = bridges[kind];
  return `(shell) => Object.defineProperty(window, ${JSON.stringify(name)}, {
    enumerable: true,
    value: Object.freeze((${String(create)})(shell, ${JSON.stringify(names)})),
  })`;
}

const bridges = {
  'embedded-app': { name: 'nkBridge', create: createEmbeddedAppBridge, names: EMBEDDED_APP_IPC },
  'partner-canvas': {
    name: 'flickoHost',
    create: createFlickoHostBridge,
    names: { ...FLICKO_HOST_IPC, contract: HOST_CONTRACT_ID, version: HOST_CONTRACT_VERSION },
  },
  'premium-login-popup': {
    name: 'premiumLoginPopup',
    create: createPremiumLoginPopupBridge,
    names: PREMIUM_LOGIN_POPUP_IPC,
  },
  'web-container': {
    name: NATIVE_ENDPOINT_PROPERTY,
    create: createNativeBrowserEndpoint,
    names: { ...NATIVE_BROWSER_IPC, version: NATIVE_ENDPOINT_VERSION },
  },
} as const;

// These functions are serialised into pages, so they may reference nothing but their arguments.

/** Creates `nkBridge`, through which an embedded application calls the desktop application. */
function createEmbeddedAppBridge(shell: GuestBridgeShell, names: typeof EMBEDDED_APP_IPC) {
  const listeners = new Map<string, { event: string; callback: (value: unknown) => void }>();
  let counter = 1;

  const invokeSafe = (method: string, params?: unknown): Promise<EmbeddedAppReply> =>
    shell.invoke(names.invoke, { method, params }) as Promise<EmbeddedAppReply>;

  shell.on(names.hostEvent, (value) => {
    const { event, payload } = value as { event: string; payload: unknown };
    for (const listener of listeners.values()) {
      try {
        if (listener.event === event) listener.callback(payload);
        else if (listener.event === '*') listener.callback({ event, data: payload });
      } catch {
        // One listener must not keep the event from the others.
      }
    }
  });

  return {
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
    on(event: string, callback: (value: unknown) => void): () => void {
      const key = `evt_${counter++}`;
      listeners.set(key, { event, callback });
      return () => void listeners.delete(key);
    },
  };
}

/** Creates `flickoHost`, through which the partner's canvas reaches its host library. */
function createFlickoHostBridge(
  shell: GuestBridgeShell,
  names: typeof FLICKO_HOST_IPC & { contract: string; version: string },
) {
  async function unwrap(reply: Promise<unknown>): Promise<unknown> {
    const { ok, value, error } = ((await reply) ?? {}) as Record<string, unknown>;
    if (ok === true) return value;
    throw new Error(typeof error === 'string' ? error : 'host-error');
  }
  return {
    contract: names.contract,
    versions: Object.freeze([names.version]),
    connect: (request: unknown) => unwrap(shell.invoke(names.connect, request)),
    call: (method: string, params?: unknown) => unwrap(shell.invoke(names.call, method, params)),
    emit: (event: unknown): void => shell.send(names.emit, event),
    subscribe: (listener: (command: unknown) => void) =>
      shell.on(names.command, (command) => listener(command)),
  };
}

/** Creates `premiumLoginPopup`, with which the sign-in window's error page offers ways to go on. */
function createPremiumLoginPopupBridge(
  shell: GuestBridgeShell,
  names: typeof PREMIUM_LOGIN_POPUP_IPC,
) {
  return {
    openInBrowser: () => shell.send(names.openInBrowser),
    retry: () => shell.send(names.retry),
    /** The main process treats this as a plain retry: a page with a bad certificate is never loaded. */
    trustAndRetry: () => shell.send(names.trustAndRetry),
  };
}

/**
 * Lets a web page reach the desktop application without window messages. Requests that still run when the page is left
 * are cancelled.
 */
function createNativeBrowserEndpoint(
  shell: GuestBridgeShell,
  names: typeof NATIVE_BROWSER_IPC & { version: number },
) {
  const running = new Set<string>();
  const cancel = (id: string): void => {
    if (running.delete(id)) shell.send(names.cancel, id);
  };
  window.addEventListener('pagehide', () => running.forEach(cancel));
  return {
    version: names.version,
    async request(message: unknown, id: string = crypto.randomUUID()): Promise<unknown> {
      running.add(id);
      try {
        return await shell.invoke(names.request, { id, address: document.URL, message });
      } finally {
        running.delete(id);
      }
    },
    cancel,
  };
}
