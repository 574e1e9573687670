import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { Socket } from 'node:net';
import { pathToFileURL } from 'node:url';
import vm from 'node:vm';
import { isRecord } from '#shared/json.ts';
import { FramePeer } from '../../confined-worker/frames.ts';
import type { NativeActivation, NativeCall, NativePermission } from './protocol.ts';

/**
 * Runs the native part of an embedded application inside a confined worker. What it may do is decided by the main
 * process, because the application's code can change everything here.
 */

type Handler = (params: unknown) => unknown;

const modulePath = '/app/index.js';
const handlers = new Map<string, Handler>();

const host = new FramePeer(new Socket({ fd: 3 }), {
  async answer(method, params) {
    if (method === 'activate') return activate(params as NativeActivation);
    if (method !== 'call') return null;
    const { name, params: input } = params as NativeCall;
    return handlers.get(name)?.(input);
  },
  isTrusted: true,
  onBroken: () => process.exit(1),
});

async function activate(activation: NativeActivation): Promise<void> {
  const { embeddedAppId, isTrusted } = activation;
  const exported = isTrusted ? await loadModule() : runModule(embeddedAppId);
  const { activate: own, default: standard } = isRecord(exported) ? exported : {};
  const start = own ?? (isRecord(standard) ? standard.activate : undefined);
  if (typeof start !== 'function') {
    const name = isTrusted ? modulePath : embeddedAppId;
    throw new Error(`embedded app native bundle has no activate export: ${name}`);
  }
  start(createApi(activation));
}

/** Runs the module with no globals but those of the language, a console and `queueMicrotask`. */
function runModule(embeddedAppId: string): unknown {
  const module: { exports: unknown } = { exports: {} };
  const source = readFileSync(modulePath, 'utf8');
  const run = vm.runInNewContext(
    `(function (module, exports) {${source}\n})`,
    { console, queueMicrotask },
    { filename: `embedded-app-native:${embeddedAppId}/index.js` },
  ) as (module: unknown, exports: unknown) => void;
  run(module, module.exports);
  return module.exports;
}

async function loadModule(): Promise<unknown> {
  return import(pathToFileURL(modulePath).href);
}

function createApi({ permissions, storage, secrets, isTrusted }: NativeActivation): object {
  const sendHostEvent = (event: string, payload?: unknown): void =>
    void host.notify('event', { event, payload });
  const has = (permission: NativePermission): boolean => permissions.includes(permission);
  const values = storage && createStore('storage', storage);
  return {
    registerBridgeHandler(method: string, handler: Handler): void {
      handlers.set(method, handler);
      host.notify('register', method);
    },
    ui: { send: sendHostEvent },
    ...(has('host-event') && { sendHostEvent }),
    ...(values && { storage: values, storageProxy: createStorageProxy(values) }),
    ...(secrets && { secrets: createStore('secrets', secrets) }),
    ...(has('shell.openExternal') && {
      openExternal: (url: string) => host.call('openExternal', url),
    }),
    // The main process keeps the deadline.
    ...(has('http.fetch') && {
      fetch: (request: unknown) => host.call('fetch', request, 2 ** 31 - 1),
    }),
    ...(isTrusted && {
      require: createRequire(modulePath),
      process,
      Buffer,
      setTimeout,
      clearTimeout,
      setInterval,
      clearInterval,
    }),
  };
}

type Store = ReturnType<typeof createStore>;

/** Reads without waiting, because nobody else writes these values. A change returns a promise that settles once stored. */
function createStore(kind: 'storage' | 'secrets', initial: Record<string, unknown>) {
  const values = new Map(Object.entries(initial));
  const store = (change: object): Promise<unknown> => {
    const stored = host.call(kind, change);
    // Applications need not wait for it. The main process logs a failure.
    stored.catch(() => {});
    return stored;
  };
  return {
    get: (key: string): unknown => values.get(key) ?? null,
    set(key: string, value: unknown): Promise<unknown> {
      values.set(key, value);
      return store({ operation: 'set', key, value });
    },
    remove(key: string): Promise<unknown> {
      values.delete(key);
      return store({ operation: 'remove', key });
    },
    clear(): Promise<unknown> {
      values.clear();
      return store({ operation: 'clear' });
    },
  };
}

/** Shows the storage as an object whose members are the keys. */
function createStorageProxy(storage: Store): object {
  return new Proxy(Object.create(null) as object, {
    get: (_target, key) => (typeof key === 'string' ? storage.get(key) : undefined),
    has: (_target, key) => typeof key === 'string' && storage.get(key) !== null,
    set(_target, key, value) {
      if (typeof key === 'string') void storage.set(key, value);
      return typeof key === 'string';
    },
    deleteProperty(_target, key) {
      if (typeof key === 'string') void storage.remove(key);
      return true;
    },
  });
}
