import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CliInstanceInput } from '../../connector-service/cli/cli-config.ts';
import { startTestMarkets } from '../test/markets.ts';
import { locateBundleRoot } from './bundle-root.ts';
import { httpRuntimeFingerprint, toView } from './cli-descriptor.ts';
import type { ManagedCliRuntime } from './cli-runtime.ts';
import { runHealthCheck } from './health-check.ts';
import { CommonCliLocalImportService } from './local-import.ts';
import { pellumErrorCode } from './pellum-error-code.ts';

const node = process.execPath;

/** Installs a connector with a tool from the market. */
async function startCliConnector({ healthCheckExit = 0, isTampered = false } = {}) {
  const manifest = {
    name: 'Tool',
    runtime: { logicalCommand: 'tool', executable: 'tool.sh', healthCheckArgs: ['check'] },
    skills: [{}],
  };
  const program = `#!/bin/sh\necho "$1 failed" >&2\nexit ${healthCheckExit}\n`;
  const zip = await buildZip({
    'tool/cli-connector.json': JSON.stringify(manifest),
    'tool/tool.sh': program,
  });
  const served = { zip: isTampered ? Buffer.from('something else') : zip, downloads: 0 };
  const markets = await startTestMarkets(await startTestBackend(), {
    answerOutside: () => {
      served.downloads += 1;
      return new Response(new Uint8Array(served.zip));
    },
  });
  const bundle = { artifact: 'https://cli.example/tool.zip', contentHash: sha256Hex(zip) };
  const runtime = {
    buildInstanceConfig: ({ serverName, executionMode }: CliInstanceInput) => ({
      serverName,
      executionMode,
      command: 'tool',
      sourceIdentity: 'tool',
      allowedTargetOrigins: [],
      allowedTargetPathPrefixes: [],
      ...bundle,
    }),
    publish: vi.fn<ManagedCliRuntime['publish']>(async () => {}),
    closeServerLeases: vi.fn<ManagedCliRuntime['closeServerLeases']>(),
    cancelCliStreamingSpools: async () => {},
    removeSkillProjection: vi.fn<ManagedCliRuntime['removeSkillProjection']>(async () => {}),
    installation: undefined as unknown as ManagedCliRuntime['installation'],
  } satisfies ManagedCliRuntime;
  const { managedCli } = markets.markets;
  markets.markets.register('cliRuntime', runtime);
  markets.service.extensions.register({ managedCli });
  const definition: MarketServer = {
    id: 'tool',
    name: 'Tool',
    marketId: 'tool',
    marketItemId: 'tool',
    defaultEnabled: false,
    defaultConfig: {
      url: 'https://api.example/v1',
      gatewayProtocol: 'http',
      cli: { executionContract: { executionMode: 'managed_http_proxy' } },
    },
  };
  await markets.asUser(() =>
    markets.markets.installs.installMarketServer('tool', 'market', undefined, {
      resolvedDefinition: definition,
    }),
  );
  const config = runtime.buildInstanceConfig({
    serverName: 'tool',
    executionMode: 'managed_http_proxy',
    cli: undefined,
  });
  const install = () => markets.asUser(() => managedCli.installCli(config));
  const readState = () => markets.asUser(async () => managedCli.getCliState('tool'));
  return { ...markets, managedCli, runtime, served, config, install, readState };
}

test('a tool is downloaded once, checked, published and withdrawn with its connector', async () => {
  const cli = await startCliConnector();
  expect(cli.runtime.publish).toHaveBeenCalledOnce();
  await Promise.all([cli.install(), cli.install()]);
  expect(cli.served.downloads).toBe(1);
  expect(cli.runtime.publish).toHaveBeenCalledTimes(2);
  const state = (await cli.readState())!;
  expect(toView('tool', state)).toEqual({
    serverName: 'tool',
    status: 'ready',
    command: 'tool',
    skillCount: 1,
  });

  await cli.asUser(async () => cli.managedCli.invalidateCliConnectorLifecycle('tool'));
  expect(await cli.readState()).toMatchObject({ status: 'pending' });
  expect(cli.runtime.closeServerLeases).toHaveBeenCalledWith('tool');
  await cli.install();
  expect(cli.served.downloads).toBe(1);
  await cli.asUser(() => cli.managedCli.teardownCliOnDisable('tool'));
  expect(await cli.readState()).toBeUndefined();
  expect(cli.runtime.removeSkillProjection).toHaveBeenCalledWith('tool');
});

test('a broken tool is not published', async () => {
  const broken = await startCliConnector({ healthCheckExit: 3 });
  await expect(broken.install()).rejects.toThrow('health check exited with code 3: check failed');
  expect(await broken.readState()).toMatchObject({ status: 'failed' });
  expect(broken.runtime.publish).not.toHaveBeenCalled();
});

test('a tampered archive is refused and leaves nothing behind', async () => {
  const tampered = await startCliConnector({ isTampered: true });
  await expect(tampered.install()).rejects.toThrow('DOWNLOAD_DIGEST_MISMATCH');
  expect(readdirSync(path.join(tampered.folder, 'cli-connectors'))).toEqual([]);
});

test('a preparation that is overtaken fails', async () => {
  const { managedCli, config, asUser, runtime } = await startCliConnector();
  runtime.publish.mockImplementationOnce(async () =>
    managedCli.invalidateCliConnectorLifecycle('tool', { preserveMcpAuthorization: true }),
  );
  await expect(
    asUser(() => managedCli.prepareCliOnEnable('tool', config, () => true)),
  ).rejects.toThrow('CLI connector operation was cancelled');
});

test('a bundle may lie in the only directory of its archive', async () => {
  const folder = temporaryDirectory();
  writeFileSync(path.join(folder, 'readme.txt'), '');
  mkdirSync(path.join(folder, 'one'));
  expect(await locateBundleRoot(folder)).toBeUndefined();
  writeFileSync(path.join(folder, 'one', 'cli-connector.json'), '{}');
  expect(await locateBundleRoot(folder)).toBe(path.join(folder, 'one'));
  mkdirSync(path.join(folder, 'two'));
  expect(await locateBundleRoot(folder)).toBeUndefined();
});

test.each([
  [node, ['-e', 'process.exit(process.env.NODE_ENV ? 1 : 0)'], /^{"ok":true}$/],
  [
    node,
    ['-e', 'console.error("x".repeat(9000) + "end"); process.exitCode = 3'],
    /code 3: x{2044}end"}$/,
  ],
  [
    node,
    ['-e', 'process.kill(process.pid, "SIGTERM"); setInterval(() => {}, 1e3)'],
    /signal SIGTERM"}$/,
  ],
  ['/no/such/program', [], /"health check could not start: /],
  // A service that the program starts outlives the check.
  ['sh', ['-c', 'setsid sleep 60 & exit 0'], /^{"ok":true}$/],
])('the health check of %s %j', async (command, args, expected) => {
  expect(JSON.stringify(await runHealthCheck(command, args))).toMatch(expected);
});

const apiError = (data: unknown) => new ApiHttpError({ status: 502, headers: new Headers(), data });

test.each([
  [apiError({ code: 'PELLUM_CANDIDATE_EXPIRED' }), 'PELLUM_CANDIDATE_EXPIRED'],
  [apiError({ detail: { code: 'PELLUM_IDENTITY_CHANGED' } }), 'PELLUM_IDENTITY_CHANGED'],
  [apiError({ code: 'OTHER' }), 'PELLUM_HTTP_502'],
  [new Error('KPW_NOT_READY'), 'KPW_NOT_READY'],
  [new Error('PELLUM_2'), 'PELLUM_REQUEST_FAILED'],
  ['nothing', 'PELLUM_REQUEST_FAILED'],
])('%s has a code for pages', (error, code) => {
  expect(pellumErrorCode(error)).toBe(code);
});

test('a package is imported from a ZIP file of the identity that chose it', async () => {
  const importPackage = vi.fn<() => Promise<string>>(async () => 'imported');
  const assertIdentity = vi.fn<() => void>();
  const service = new CommonCliLocalImportService({
    dialogs: () => ({ open: async () => ['/home/ann/Tool.ZIP'] }),
    installation: () => ({ captureLifecycle: () => ({ assertIdentity }), importPackage }),
  });
  expect(await service.selectPackage('ann')).toEqual({
    filePath: '/home/ann/Tool.ZIP',
    name: 'Tool.ZIP',
  });
  expect(await service.importPackage('/home/ann/Tool.ZIP', 'ann')).toBe('imported');
  for (const file of ['Tool.zip', '/home/ann/tool.tar']) {
    await expect(service.importPackage(file, 'ann')).rejects.toThrow('Invalid CLI ZIP file');
  }
  assertIdentity.mockImplementation(() => {
    throw new Error('IDENTITY_SCOPE_STALE');
  });
  await expect(service.selectPackage('ann')).rejects.toThrow('IDENTITY_SCOPE_STALE');
});

test('only what a request depends on changes the fingerprint', () => {
  const config = { url: 'https://api.example/v1', enabled: true };
  expect(httpRuntimeFingerprint({ ...config, enabled: false })).toBe(
    httpRuntimeFingerprint(config),
  );
  expect(httpRuntimeFingerprint({ ...config, scope: 'all' })).not.toBe(
    httpRuntimeFingerprint(config),
  );
});
