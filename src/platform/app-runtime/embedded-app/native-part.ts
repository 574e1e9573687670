import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { Socket } from 'node:net';
import { pathToFileURL } from 'node:url';
import vm from 'node:vm';
import { longestTimerMs } from '#shared/async/deadline.ts';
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
const stores = new Map<'storage' | 'secrets', ReturnType<typeof createStore>>();

const host = new FramePeer(new Socket({ fd: 3 }), {
  async answer(method, params) {
    if (method === 'activate') return activate(params as NativeActivation);
    if (method === 'storage' || method === 'secrets') {
      return stores.get(method)?.receive(params as StoreChange);
    }
    if (method !== 'call') return null;
    const { name, params: input } = params as NativeCall;
    return handlers.get(name)?.(input);
  },
  isTrusted: true,
  onBroken: () => process.exit(1),
});

async function activate(activation: NativeActivation): Promise<void> {
  const { embeddedAppId, isTrusted, storage, secrets } = activation;
  // Pages may change the stored values while the module loads.
  if (storage) stores.set('storage', createStore('storage', storage));
  if (secrets) stores.set('secrets', createStore('secrets', secrets));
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

function createApi({ permissions, isTrusted }: NativeActivation): object {
  const sendHostEvent = (event: string, payload?: unknown): void =>
    void host.notify('event', { event, payload });
  const has = (permission: NativePermission): boolean => permissions.includes(permission);
  const [storage, secrets] = [stores.get('storage'), stores.get('secrets')];
  return {
    registerBridgeHandler(method: string, handler: Handler): void {
      handlers.set(method, handler);
      host.notify('register', method);
    },
    ui: { send: sendHostEvent },
    ...(has('host-event') && { sendHostEvent }),
    ...(storage && { storage: storage.api, storageProxy: createStorageProxy(storage.api) }),
    ...(secrets && { secrets: secrets.api }),
    ...(has('shell.openExternal') && {
      openExternal: (url: string) => host.call('openExternal', url),
    }),
    // The main process keeps the deadline.
    ...(has('http.fetch') && {
      fetch: (request: unknown) => host.call('fetch', request, longestTimerMs),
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

type Store = ReturnType<typeof createStore>['api'];

interface StoreChange {
  operation: 'set' | 'remove' | 'clear';
  /** Absent if the change concerns all keys. */
  key?: string;
  value?: unknown;
}

/** Reads without waiting, because it learns of each change elsewhere. A change returns a promise that settles once stored. */
function createStore(kind: 'storage' | 'secrets', initial: Record<string, unknown>) {
  const values = new Map(Object.entries(initial));
  /** Own changes that are under way. They will replace what is stored by now. */
  const unstored = new Set<StoreChange>();
  const isUnstored = (key: string | undefined): boolean =>
    Array.from(unstored).some((own) => own.key === undefined || own.key === key);
  const store = (change: StoreChange): Promise<unknown> => {
    unstored.add(change);
    const stored = host.call(kind, change).finally(() => unstored.delete(change));
    // Applications need not wait for it. The main process logs a failure.
    stored.catch(() => {});
    return stored;
  };
  const receive = ({ operation, key, value }: StoreChange): void => {
    const changed = key === undefined ? Array.from(values.keys()) : [key];
    for (const name of changed) {
      if (isUnstored(name)) continue;
      if (operation === 'set') values.set(name, value);
      else values.delete(name);
    }
  };
  const api = {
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
  return { api, receive };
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
