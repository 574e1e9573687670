import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { AuthRuntimeContextSnapshot } from '#main/auth/signed-in-account.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { LocalOverrideStore, VZX_DEBUG_SWITCH_COORDINATE } from './local-overrides.ts';
import { NetworkControl } from './network-control.ts';
import { getVzxDebugNetworkPolicy, judgeHost } from './network-policy.ts';
import { createConnectionOpener } from './outbound.ts';
import { proxyExecutable } from './proxy-program.ts';

function createControl(deployment = 'production') {
  const directory = temporaryDirectory();
  let context = { accountId: 'ann', authContextGeneration: 1 } as AuthRuntimeContextSnapshot;
  const changed = new Emitter();
  const subscribe = (listener: (event: never) => void) => changed.on(listener as () => void);
  const accounts = {
    getAuthRuntimeLaunchContextSnapshot: () => context,
    matchesAuthRuntimeIdentity: (other: unknown) => other === context,
    onAuthContextChanged: subscribe,
    onAuthContextCommitted: subscribe,
    onAuthContextCleared: subscribe,
  };
  const overrides = new LocalOverrideStore({
    isNetworkControlSupported: () => true,
    getDeploymentEnvironment: () => deployment,
    getAuthContext: () => context,
    getUserDataDirectory: () => directory,
  });
  const gates: ((value: unknown) => void)[] = [];
  const control = new NetworkControl({
    isSupported: () => true,
    environments: { get: (id) => (id === 'sandboxed' ? 'vzx' : 'local') },
    overrides,
    registerGate: ({ onFetchRecovered }) => void gates.push(onFetchRecovered!),
    getAccounts: () => accounts,
    onProfileChange: changed.on,
  });
  const register = () => control.registerVzxNetworkControlFeature({ isCurrent: () => true });
  const switchAccount = (): void => {
    context = { ...context, accountId: 'bob' };
    changed.emit();
  };
  register();
  const signal = (id = 'sandboxed') => control.getVzxManagedNetworkSignal(id);
  return { overrides, gates, register, switchAccount, signal };
}

test('management follows the gate, and ends with it or with the identity', () => {
  const { gates, register, switchAccount, signal } = createControl();
  gates[0]!({ enabled: 'true' });
  expect(signal()).toBeUndefined();
  gates[0]!('{"enabled":true}');
  const first = signal()!;
  gates[0]!(true);
  expect([first.aborted, signal('local')]).toEqual([false, undefined]);
  register();
  gates[0]!(true);
  expect([first.aborted, signal()]).toEqual([true, undefined]);
  gates[1]!(true);
  const second = signal()!;
  switchAccount();
  expect([second.aborted, signal()?.aborted]).toEqual([true, false]);
});

test('a network override applies at once; conflicts and stale scopes write nothing', async () => {
  const { overrides, switchAccount, signal } = createControl('test');
  const { id: scope, file } = overrides.getScope(true)!;
  const entry = { ...VZX_DEBUG_SWITCH_COORDINATE, value: true };
  const other = { namespace: 'a', key: 'b', value: [1] };
  await overrides.saveLocalMirtOverride({ scope, entry });
  const managed = signal()!;
  await overrides.saveLocalMirtOverride({ scope, entry: other });
  expect([managed.aborted, overrides.readLocalMirtOverride('a', 'b')]).toEqual([false, undefined]);
  const off = { ...entry, value: false };
  await expect(overrides.saveLocalMirtOverride({ scope, entry: off })).rejects.toThrow('CONFLICT');
  await expect(overrides.saveLocalMirtOverride({ scope, previous: off, entry })).rejects.toThrow(
    'CONFLICT',
  );
  await overrides.saveLocalMirtOverride({ scope, previous: entry, entry: off });
  expect([managed.aborted, signal()]).toEqual([true, undefined]);
  switchAccount();
  expect(await overrides.saveLocalMirtOverride({ scope, previous: off, entry })).toEqual({
    status: 'unavailable',
  });
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual([other, off]);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(createControl('production').overrides.getScope()).toBeUndefined();
});

test('the debug policy denies what it does not list, and everything after a day', () => {
  expect(getVzxDebugNetworkPolicy([{ domain: 'a.test', action: 'maybe' }])).toBeUndefined();
  const policy = getVzxDebugNetworkPolicy([{ domain: 'a.test', action: 'allow' }], 0)!;
  expect(['WWW.a.test.', 'ba.test'].map((host) => judgeHost(policy, host, 1))).toEqual([
    'allow',
    'deny',
  ]);
  expect(judgeHost(policy, 'a.test', 24 * 3_600_000)).toBe('deny');
});

test('connections use the user’s proxy, and a name that resolves to this computer is refused', async () => {
  const port = await startServer((_request, response) => response.end('Hello'));
  const upstream = await startProxy({ 'site.test': port });
  const open = createConnectionOpener({
    findUpstreamProxy: async () => new URL(upstream.url),
    resolve: async (host) =>
      host === 'site.test' ? ['203.0.113.1'] : ['203.0.113.1', '::ffff:127.0.0.1'],
  });
  const { signal } = new AbortController();
  const socket = await open({ host: 'site.test', port: 80 }, signal);
  socket.write('GET / HTTP/1.0\r\n\r\n');
  expect(await text(socket)).toContain('Hello');
  await expect(open({ host: 'rebound.test', port }, signal)).rejects.toThrow(
    'SANDBOX_LOCAL_ADDRESS',
  );
});

test('the Windows proxy program must match its manifest', async () => {
  const resourceRoot = temporaryDirectory();
  const program = path.join(resourceRoot, 'vzx/win32-x64/vzx-network-proxy.exe');
  const files = { [path.basename(program)]: sha256Hex('original') };
  mkdirSync(path.dirname(program), { recursive: true });
  writeFileSync(path.join(program, '../vzx-manifest.json'), JSON.stringify({ files }));
  const locate = () =>
    proxyExecutable({ platform: 'win32', arch: 'x64', isPackaged: true, resourceRoot });
  writeFileSync(program, 'original');
  expect(await locate()).toBe(program);
  writeFileSync(program, 'changed');
  await expect(locate()).rejects.toThrow('VZX_NETWORK_PROXY_INTEGRITY_FAILED');
});
