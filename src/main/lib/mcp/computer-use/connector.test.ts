import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { orphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { ComputerUseActivity } from './activity.ts';
import { ComputerUseConnector } from './connector.ts';
import type { Machine } from './platform-support.ts';
import { ProviderEntry } from './provider-entry.ts';
import { createTestRuntime, runtimeScript } from './test/test-runtime.ts';

const mac = { platform: 'darwin', arch: 'arm64', release: '23.0.0' };
const windows = { platform: 'win32', arch: 'x64', release: '10.0' };

async function arrange(machine: Machine, { env = {}, isIdentityMode = true } = {}) {
  const mcp = await startTestRuntime();
  const installer = await createTestRuntime(machine.platform, machine.arch, env);
  const { pool, identityConnectorConfigOwner: store, executionPolicy } = mcp.runtime;
  const notices: string[] = [];
  const show = async ({ title }: { title: string }) => {
    notices.push(title);
    return 'closed' as const;
  };
  const t = createTranslator('en');
  const connector = new ComputerUseConnector({
    machine,
    isIdentityMode,
    runtime: installer.runtime,
    entry: new ProviderEntry({ store, pool, accessPolicy: executionPolicy.getSnapshot }),
    activity: new ComputerUseActivity({ notifications: () => ({ show }), t }),
    environment: { fetch, watchdog: orphanWatchdog, workingDirectory: () => temporaryDirectory() },
    syncSkills: async () => {},
    log,
  });
  onTestFinished(() => connector.teardownComputerUseConnector());
  type Operation = Exclude<keyof ComputerUseConnector, 'onChanged'>;
  const call = (operation: Operation, scope = mcp.scope) =>
    runWithChatIdentityScope(scope, (): Promise<unknown> => connector[operation]());
  const status = (scope = mcp.scope) => call('getComputerUseConnectorStatus', scope);
  return { mcp, installer, server: installer.server, notices, call, status };
}

test.each([
  [{ ...mac, platform: 'linux' }, 'not supported on linux. Supported platforms: macOS, Windows'],
  [{ ...mac, release: '22.6.0' }, 'Computer Use requires macOS 14 or later'],
  [{ ...windows, arch: 'ia32' }, 'not supported on win32/ia32'],
])('%j is not supported', async (machine, message) => {
  const { call, status, server } = await arrange(machine);
  await expect(call('enableComputerUseConnector')).rejects.toThrow(message);
  await expect(call('installComputerUseConnector')).rejects.toThrow(message);
  await call('prefetchComputerUseRuntime');
  expect(await status()).toMatchObject({ isSupported: false, registered: false });
  expect(server.requests).toEqual([]);
});

test.each([mac, windows])(
  '$platform is offered no runtime that cannot be verified',
  async (machine) => {
    const { installer, status } = await arrange(machine);
    expect(await status()).toMatchObject({ isSupported: true });
    installer.pinned.sha256 = '';
    expect(await status()).toMatchObject({
      isSupported: false,
      unsupportedReason: 'runtime_not_released',
    });
  },
);

test.each([true, false])(
  'agents have its tools from the install to the disable, also after a restart (identity mode: %s)',
  async (isIdentityMode) => {
    const { mcp, call, status, notices } = await arrange(mac, { isIdentityMode });
    const useTool = () =>
      mcp.openSession().request('tools/call', {
        name: 'computer-use__echo',
        arguments: { text: 'clicked' },
      });
    await call('installComputerUseConnector');
    expect(await status()).toMatchObject({ enabled: true, registered: true, runtimeVersion: '1' });
    expect(await useTool()).toContain('clicked');
    expect(notices).toEqual(['The agent is operating your computer']);

    await call('teardownComputerUseConnector');
    expect(await useTool()).not.toContain('clicked');
    await call('initComputerUseConnectorOnStartup');
    expect(await useTool()).toContain('clicked');

    await call('disableComputerUseConnector');
    await call('initComputerUseConnectorOnStartup');
    expect(await status()).toMatchObject({ enabled: false, registered: false });
    expect(await useTool()).not.toContain('clicked');
  },
);

test('a failed Windows install shows for its own identity only', async () => {
  const { mcp, call, status, server } = await arrange(windows);
  server.files.clear();
  await call('prefetchComputerUseRuntime');
  expect(await status()).toMatchObject({ windowsInstallState: 'not_installed' });
  await expect(call('installComputerUseConnector')).rejects.toThrow('HTTP 404');
  expect(await status()).toMatchObject({ windowsInstallState: 'failed', enabled: false });
  mcp.signInAs('other');
  expect(await status(testIdentityScope('other'))).toMatchObject({
    windowsInstallState: 'not_installed',
    installError: undefined,
  });
});

test('Windows installs and uninstalls it, unless the policy blocks it', async () => {
  const binary = path.join(temporaryDirectory(), 'runtime');
  writeFileSync(binary, runtimeScript, { mode: 0o755 });
  const { mcp, call, status } = await arrange(windows, { env: { COMPUTER_USE_BINARY: binary } });
  await call('installComputerUseConnector');
  expect(await status()).toMatchObject({ windowsInstallState: 'installed', registered: true });
  await call('uninstallComputerUseConnector');
  expect(await status()).toMatchObject({ windowsInstallState: 'not_installed', enabled: false });
  mcp.blockSources('recommended');
  await expect(call('installComputerUseConnector')).rejects.toThrow('ACCESS_DENIED');
});
