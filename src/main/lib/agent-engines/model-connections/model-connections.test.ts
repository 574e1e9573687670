import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { MaasCredentialCache } from '../model-gateway/credential-cache.ts';
import { GatewayCredentials } from '../model-gateway/gateway-credentials.ts';
import { createTestEngines } from '../test/engines.ts';
import { createRuntimeModelConnectionService } from '../runtime-host/connection-service.ts';
import { DirectGatewayConnections } from '../model-gateway/direct-connections.ts';
import {
  type EngineRouteInput,
  resolveEngineModelProtocol,
  resolveEngineProviderKind,
  resolvePrimaryModelRequestContext,
} from '../models/engine-model-connection.ts';
import {
  checkedLoopbackBaseUrl,
  createLocalInferenceProductModelBridge,
  registerLocalInferenceProductModelBridge,
} from './local-inference.ts';
import { ensureMaasTokenHelperWrapper } from '../model-gateway/token-helper.ts';

const route: EngineRouteInput = {
  engine: 'opencode',
  model: 'claude-x',
  modelProtocol: 'openai-chat',
  modelProtocolResolution: 'fixed',
};

test("a fixed protocol wins over the model's name, and an engine refuses what it cannot speak", () => {
  expect(resolveEngineProviderKind(route).providerName).toBe('openai-compatible');
  expect(resolveEngineModelProtocol({ ...route, modelProtocolResolution: 'model' })).toBe(
    'anthropic-messages',
  );
  const gemini = { ...route, engine: 'codex', modelProtocol: 'gemini-generate-content' } as const;
  expect(() => resolveEngineModelProtocol(gemini)).toThrow(
    'Engine "codex" does not support Gemini',
  );
});

test("only the main session's requests with tools have a context", () => {
  const contextOf = (headers: object, tools: unknown[]) =>
    resolvePrimaryModelRequestContext(
      'opencode',
      { runtimeEpochId: 'e', engineSessionId: 's' },
      { headers: { 'x-session-id': 's', ...headers }, body: { tools } },
    );
  expect(contextOf({}, [{}])).toBe('["opencode","e","s"]');
  expect([contextOf({}, []), contextOf({ 'x-parent-session-id': 'p' }, [{}])]).toEqual([
    undefined,
    undefined,
  ]);
});

test('the token helper gets the key of a live session, and nobody else gets any', async () => {
  const { gateway, directory, account } = await createTestEngines();
  const connections = new DirectGatewayConnections({
    scope: captureLocalIdentityScope(),
    gateway,
    ensureHelperWrapper: () =>
      ensureMaasTokenHelperWrapper({ directory: path.join(directory, "it's $HOME") }),
    log: silentLogger,
  });
  onTestFinished(() => connections.close());
  const { apiKey, auth } = await connections.resolveEngineMaasConnection(route, 'live');
  const { command, tokenUrl, tokenAuth } = auth!;
  const env = { ENGINE_MAAS_TOKEN_URL: tokenUrl, ENGINE_MAAS_TOKEN_AUTH: tokenAuth };
  expect((await runProgram('/bin/sh', ['-c', command], { env })).stdout).toBe(apiKey);

  const headers = { 'x-engine-token-auth': tokenAuth };
  expect((await fetch(tokenUrl)).status).toBe(401);
  expect((await fetch(tokenUrl, { headers, method: 'POST' })).status).toBe(404);
  expect(await (await fetch(tokenUrl.replace('live', 'other'), { headers })).text()).toBe(
    'maas key unavailable',
  );
  await account.manager.logout();
  expect(await (await fetch(tokenUrl, { headers })).text()).toBe('maas key error');
});

test('gateway keys survive a restart, encrypted and only for the same gateway', async () => {
  const { customModelDeps, directory } = await createTestEngines();
  const file = path.join(directory, 'keys.enc');
  let issued = 0;
  const getKey = (origin: string) =>
    new GatewayCredentials({
      request: async () => ({ data: { key: `issued-key-${++issued}`, expiresAtMs: 0 } }),
      cache: new MaasCredentialCache({ ...customModelDeps, getFile: () => file }),
      getOrigin: () => origin,
    }).getKey({ scope: captureLocalIdentityScope(), sessionId: 's' });
  await getKey('a');
  expect(await vi.waitFor(() => readFileSync(file, 'latin1'))).not.toContain('issued-key');
  expect(await getKey('a')).toBe('issued-key-1');
  const before = readFileSync(file);
  expect(await getKey('b')).toBe('issued-key-2');
  await vi.waitFor(() => expect(readFileSync(file)).not.toEqual(before));
});

test('the local model joins the catalogue, and its connection ends with its server', async () => {
  const engines = await createTestEngines();
  const { catalog, routes } = engines;
  const without = await catalog.getSnapshot();
  const endpoint = { url: 'http://[::1]:8080/ignored', generation: '1' };
  const model = {
    modelId: 'tiny',
    displayName: 'Tiny',
    manifestVersion: '1',
    contextWindow: 8192,
    maxOutputTokens: 1024,
    isReasoning: false,
  };
  const service = { getState: () => ({}), currentReadyEndpoint: () => ({ ...endpoint }) };
  onTestFinished(
    registerLocalInferenceProductModelBridge(
      createLocalInferenceProductModelBridge({ model, service }),
    ),
  );

  const local = await routes.resolveNewRoute('local-inference');
  expect(local).toMatchObject({ harness: 'opencode', catalogSource: 'local-inference' });
  expect(local.catalogVersion).not.toBe(without.catalogVersion);
  const request = { ...local, runtimeScopeId: 'a', modelProtocol: 'openai-chat' } as const;
  const connection = await createRuntimeModelConnectionService(engines).open(request);
  expect([connection.baseUrl, connection.isCurrent()]).toEqual(['http://[::1]:8080/v1', true]);
  endpoint.generation = '2';
  expect(connection.isCurrent()).toBe(false);

  const stored = { modeKey: local.modeKey, modelExecutionRouteV2: { ...local, modelId: 'older' } };
  await expect(routes.resolveLegacyRoute(stored)).rejects.toThrow('model_route_upgrade_failed');
});

test.each([
  'nonsense',
  'http://localhost:80',
  'http://127.0.0.1',
  'http://127.0.0.1:0',
  'http://u@127.0.0.1:81',
])('refuses the local endpoint %s', (endpoint) =>
  expect(() => checkedLoopbackBaseUrl(endpoint)).toThrow('endpoint'),
);
