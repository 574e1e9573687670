import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { build } from 'rolldown';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { installTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { testLease } from '../test/test-lease.ts';
import type { BridgeHandlers } from '../types.ts';
import { type AppStore, createEmbeddedAppStorage } from './app-storage.ts';
import { activateNativeBundle, type NativeBundleOptions } from './native-bundle.ts';

vi.setConfig({ testTimeout: 30_000 });

const obstacle = await findConfinementObstacle();

/** Bundled once, because the worker sees no other files of ours. */
const program = build({
  input: path.resolve('src/platform/app-runtime/embedded-app/native-part.ts'),
  platform: 'node',
  write: false,
}).then(({ output }) => output[0].code);

function createStore<Value>(values: Record<string, Value> = {}): AppStore<Value> {
  return {
    get: (key) => values[key] ?? null,
    set: (key, value) => void (values[key] = value),
    remove(key) {
      delete values[key];
    },
    clear: () => Object.keys(values).forEach((key) => delete values[key]),
    entries: () => ({ ...values }),
    onChangedElsewhere: () => () => {},
  };
}

async function activate(source: string, options: Partial<NativeBundleOptions> = {}) {
  const directory = temporaryDirectory();
  const programs = path.join(directory, 'programs');
  const bundle = path.join(directory, 'bundle');
  for (const folder of [programs, bundle]) mkdirSync(folder);
  writeFileSync(path.join(programs, 'native-part.mjs'), await program);
  writeFileSync(path.join(bundle, 'index.js'), source);
  const handlers: BridgeHandlers = {};
  const events: unknown[][] = [];
  const storage = createStore<unknown>({ greeting: 'hello' });
  const lease = testLease();
  const native = await activateNativeBundle({
    embeddedAppId: 'plums',
    directory: bundle,
    programs,
    permissions: ['storage'],
    isTrusted: false,
    lease,
    registerBridgeHandler: (method, handler) => void (handlers[method] = handler),
    sendHostEvent: (...event) => void events.push(event),
    openExternal: async () => {},
    storage,
    log: silentLogger,
    ...options,
  });
  onTestFinished(native.stop);
  return { native, handlers, events, storage, lease };
}

describe.runIf(obstacle === undefined)('the native part of a bundle', () => {
  test('registers what pages call, and gets only what it is granted', async () => {
    const { handlers, storage, events } = await activate(`
      module.exports.default = { activate(api) {
        api.registerBridgeHandler('describe', () => ({
          api: Object.keys(api), timers: typeof setTimeout, process: typeof process,
        }));
        api.registerBridgeHandler('greet', async ({ name }) => {
          api.storageProxy.lastName = name;
          api.ui.send('greeted', name);
          return api.storage.get('greeting') + ' ' + name;
        });
        api.registerBridgeHandler('fail', () => { throw new Error('PLUMS_SOLD_OUT') });
      } };`);
    expect(await handlers.describe!(null)).toEqual({
      api: ['registerBridgeHandler', 'ui', 'storage', 'storageProxy'],
      timers: 'undefined',
      process: 'undefined',
    });
    expect(await handlers.greet!({ name: 'Ann' })).toBe('hello Ann');
    await eventually(() => storage.get('lastName')).toBe('Ann');
    expect(events).toEqual([['greeted', 'Ann']]);
    await expect(handlers.fail!(null)).rejects.toThrow('PLUMS_SOLD_OUT');
  });

  test('reads what the pages have stored meanwhile', async () => {
    onTestFinished(installTestIdentity());
    const directory = temporaryDirectory();
    const openStore = () => createEmbeddedAppStorage('plums', () => directory);
    const ofPages = openStore();
    ofPages.set('count', 1);
    const { handlers } = await activate(
      `exports.activate = ({ storage, registerBridgeHandler }) => {
        registerBridgeHandler('read', () => ['count', 'own'].map(storage.get));
        registerBridgeHandler('write', () => storage.set('own', 'x'));
      };`,
      { storage: openStore() },
    );
    expect(await handlers.read!(null)).toEqual([1, null]);
    ofPages.set('count', 2);
    await handlers.write!(null);
    expect([await handlers.read!(null), ofPages.get('own')]).toEqual([[2, 'x'], 'x']);
    ofPages.clear();
    expect(await handlers.read!(null)).toEqual([null, null]);
  });

  test('has its own runtime if the profile trusts it, and still no other files', async () => {
    const { handlers } = await activate(
      `export function activate(api) {
        api.registerBridgeHandler('read', () => api.require('node:fs').readFileSync('/etc/passwd'));
        api.registerBridgeHandler('wait', () => new Promise((done) => api.setTimeout(done, 1, 'ok')));
      }`,
      { isTrusted: true, secrets: createStore<string>() },
    );
    expect(await handlers.wait!(null)).toBe('ok');
    await expect(handlers.read!(null)).rejects.toThrow(/access|permission/i);
  });

  test.for([
    [
      'no activation',
      'module.exports = {}',
      'embedded app native bundle has no activate export: plums',
    ],
    ['a failure', 'exports.activate = () => { throw new Error("No plums") }', 'No plums'],
    ['an endless loop', 'exports.activate = () => { for (;;); }', 'activate timed out'],
  ] as const)('reports %s', async ([, source, message]) => {
    await expect(activate(source, { timeoutMs: 3000 })).rejects.toThrow(message);
  });

  test('ends with the identity', async () => {
    const { handlers, lease, native } = await activate(
      `exports.activate = (api) => api.registerBridgeHandler('wait', () => new Promise(() => {}));`,
    );
    const waiting = handlers.wait!(null);
    lease.revoke();
    await expect(waiting).rejects.toThrow('The other process has ended');
    await native.exited;
  });
});
