import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import type { CustomModel } from '#shared/models/model-list.ts';
import { createTestEngines } from '../test/engines.ts';
import {
  composeCatalogModel,
  normalizeStrategies,
  readAvailableContextWindows,
  toListedModel,
} from './catalog-model.ts';
import { normalizeCatalog } from './catalog-response.ts';
import { parseExecution } from './model-execution.ts';

const limits = { context_window: 1000, max_output_tokens: '9', contextWindow: 2000 };
const route = { model: 'm', protocol: 'anthropic', limits };
const firstModel = {
  key: 'first',
  order: 1,
  display_name: 'First',
  execution_route: {
    preferred_harness: 'dovri-cli',
    routes: {
      'dovri-cli': route,
      opencode: { ...route, enabled: 'true' },
      codex: { model: 'm' },
      zid: { ...route, enabled: false },
      unheard: route,
    },
  },
  thinking_policy: {
    levels: {
      little: { effort: 'minimal' },
      free: { effort: 'auto' },
      unset: {},
      odd: { effort: 'galactic' },
    },
  },
};

test('reads camel-case, snake-case and nested responses', () => {
  const catalog = normalizeCatalog({
    catalog_version: '7',
    data: { nkwork: [firstModel, { key: 'second' }, 'odd'], other: {} },
    subtask_model_keys: { small: 'first', broken: 7 },
  });
  expect(catalog).toMatchObject({
    catalogVersion: '7',
    rawSceneMap: { nkwork: [firstModel, { key: 'second' }] },
    subtaskModelKeys: { small: 'first' },
    issues: [
      { scene: 'nkwork', issue: 'model-invalid' },
      { scene: 'other', issue: 'scene-invalid' },
    ],
  });
  expect(normalizeCatalog('busy')).toBeUndefined();
});

test('composes the capabilities and routes of a model', () => {
  const model = composeCatalogModel(firstModel, 'nkwork')!;
  expect(toListedModel(model)).toMatchObject({
    key: 'first',
    displayName: 'First',
    contextWindow: 2000,
    thinkingLevels: ['little', 'free', 'unset'],
  });
  expect([...model.capabilities.thinkingPolicy.efforts.values()]).toEqual(['low', null, null]);
  expect(Object.keys(model.execution!.routes)).toEqual(['dovri-cli', 'opencode', 'zid']);
  expect(model.execution).toMatchObject({
    preferredHarness: 'dovri-cli',
    routes: { 'dovri-cli': { modelId: 'm' }, opencode: { enabled: false } },
    routeIssues: { codex: 'invalid', zid: 'disabled' },
  });
  expect(parseExecution(firstModel).invalidServerRoute).toBe(true);
  expect(parseExecution({ execution: { harness: 'opencode', ...route } })).toMatchObject({
    definition: { preferredHarness: 'opencode', routes: { opencode: { modelId: 'm' } } },
    invalidServerRoute: false,
  });
  expect(composeCatalogModel({ order: 3 }, 'nkwork')).toBeUndefined();
});

test('drops invalid context windows and flags invalid strategies', () => {
  const windows = [1000, { tokenCount: 1000 }, 0, '5', { token_count: 2000 }];
  expect(
    readAvailableContextWindows({ context_config: { available_context_windows: windows } }),
  ).toEqual([1000, 2000]);
  const safety = { tag: 'enterprise-safety', enabled: true };
  const stateOf = (value: unknown): string =>
    normalizeStrategies(value).auditAttributes.enterpriseSafety.state;
  expect([undefined, [], [safety], [{ ...safety, enabled: false }]].map(stateOf)).toEqual([
    'not-enabled',
    'not-enabled',
    'enabled',
    'not-enabled',
  ]);
  const unreadable = [{}, ['odd'], [{ ...safety, enabled: 1 }], [safety, safety]];
  expect(new Set(unreadable.map(stateOf))).toEqual(new Set(['unknown']));
});

test('serves the stored catalogue offline', async () => {
  const { account, catalog, network, refreshes, openCatalog } = await createTestEngines();
  const online = network.fetch;
  const offline = (): Promise<never> => Promise.reject(new Error('No network'));
  network.fetch = offline;
  expect(await catalog.getDevizOvevModels()).toMatchObject({
    models: [],
    fetchStatus: 'failed',
    unavailableDetails: { reason: 'model_catalog_unavailable' },
  });

  network.fetch = online;
  const { models } = await catalog.getDevizOvevModels();
  expect(models).toMatchObject([{ key: 'standard', isVl: true, contextWindow: 200_000 }]);

  expect(refreshes).toEqual([1]);
  network.fetch = offline;
  const restarted = openCatalog();
  expect(await restarted.getDevizOvevModels()).toMatchObject({ models, fetchStatus: 'success' });
  expect(await restarted.getDevizOvevModels({ forceRefresh: true })).toMatchObject({
    models,
    fetchStatus: 'failed',
    catalogState: { available: true, stale: true },
  });
  const route = await restarted.withExecutionSnapshot((snapshot) =>
    restarted.resolveNewSessionRouteFromSnapshot(snapshot, 'gone'),
  );
  expect(route).toMatchObject({ modeKey: 'standard', modelId: 'practice' });
  const snapshot = await restarted.getSnapshot();
  const { catalog: source } = restarted.resolveCatalogModelAttributionFromSnapshot({
    snapshot,
    route,
  });
  expect(source).toEqual({ scopeId: route.catalogScopeId, version: route.catalogVersion });
  expect(await restarted.resolveCachedNewSessionHarness('standard')).toBe('dovri-cli');
  expect(await restarted.resolveNewRemoteSessionRoute('standard')).toMatchObject({
    route: { modeKey: 'standard' },
  });
  const demanding = restarted.resolveNewRemoteSessionRoute('standard', { thinkingLevel: 'high' });
  await expect(demanding).rejects.toThrow('No network');
  const forSubAgent = await restarted.resolveSubAgentPhysicalRoute('default');
  expect(forSubAgent.modelId).toBe('practice');

  await account.manager.logout();
  const { unavailableDetails } = await restarted.getDevizOvevModels();
  expect(unavailableDetails).toEqual({ reason: 'model_catalog_identity_not_calibrated' });
});

test('asks the server once after each start if the organisation wants that', async () => {
  const { catalog, openCatalog, refreshes } = await createTestEngines();
  await catalog.listModels();
  const careful = openCatalog({ startsWithLiveRead: () => true });
  await careful.listModels();
  await careful.listModels();
  await openCatalog().listModels();
  expect(refreshes).toHaveLength(2);
});

test('a remote session route meets the request or is marked unsupported', async () => {
  const { catalog } = await createTestEngines();
  const ask = catalog.resolveNewRemoteSessionRoute.bind(catalog);
  expect(await ask('standard', { thinkingLevel: 'high' })).toMatchObject({ thinking: 'high' });
  expect(await ask('standard')).toMatchObject({ thinking: 'medium' });
  expect(await ask('standard', { thinkingLevel: 'odd' })).toMatchObject({ unsupported: true });
  expect(await ask('gone', { requireRequestedModel: true })).toMatchObject({ unsupported: true });
});

test('discards a response that arrives after an identity switch', async () => {
  const { account, catalog, network } = await createTestEngines();
  const online = network.fetch;
  let answer = (): void => {};
  const mayAnswer = new Promise<void>((resolve) => (answer = resolve));
  network.fetch = async (...request) => {
    const response = await online(...request);
    await mayAnswer;
    return response;
  };
  const reading = catalog.getSnapshot();
  await eventually(() => account.backend.faultInjector.received.at(-1)?.path).toContain(
    'chat-modes',
  );
  await account.signInAs(account.backend.accounts.identities.at(-1)!.id);
  answer();
  await expect(reading).rejects.toThrow('model_route_catalog_scope_mismatch');
});

test('a read waits for the identity to be calibrated, unless it is aborted', async () => {
  const { account, openCatalog } = await createTestEngines();
  const catalog = openCatalog({ getCalibrationWaitMs: () => 30_000 });
  await account.manager.logout();
  const controller = new AbortController();
  const aborted = catalog.getSnapshot({ signal: controller.signal });
  const waiting = catalog.listModels();
  controller.abort(new Error('Stopped'));
  await expect(aborted).rejects.toThrow('Stopped');
  await account.signInAs('local');
  expect((await waiting).models).toMatchObject([{ key: 'standard' }]);
});

test('each provider has its own snapshot, and a utility lease names the one it came from', async () => {
  const { openCatalog } = await createTestEngines();
  const execution = {
    ...route,
    harness: 'dovri-cli',
    limits: { contextWindow: 9, maxOutputTokens: 3 },
  };
  const provider = (id: string) => ({
    id,
    fetch: async () => ({
      response: { scenes: { nkwork: [{ key: id, execution }] } },
      catalogVersion: `version of ${id}`,
      confirmedAt: new Date().toISOString(),
    }),
  });
  const deps = { providers: [provider('one'), provider('two')], getProviderId: () => 'one' };
  const catalog = openCatalog(deps);
  expect((await catalog.listModels()).models).toMatchObject([{ key: 'one' }]);
  expect((await catalog.listModels({ providerId: 'two' })).models).toMatchObject([{ key: 'two' }]);
  const snapshot = await catalog.getSnapshot();
  const request = { purpose: 'any', level: 'lite', fallbackMode: 'model-api' } as const;
  expect(await catalog.resolveUtilityRoute(request)).toMatchObject({
    modelKey: 'one',
    catalogVersion: 'version of one',
    catalogScopeId: snapshot.scope.scopeId,
  });

  const restricted = openCatalog({ ...deps, getRequiredHarness: () => 'opencode' });
  expect(() => restricted.resolveNewSessionRouteFromSnapshot(snapshot, 'one')).toThrow(
    'model_route_harness_incompatible',
  );
});

test('custom models are listed and routed beside the catalogue, and cannot break the list', async () => {
  const { catalog: plain, openCatalog } = await createTestEngines();
  const snapshot = await plain.getSnapshot();
  const standard = plain.resolveNewSessionRouteFromSnapshot(snapshot, 'standard');
  let list = () => ['standard', 'mine'].map((key) => ({ key }) as CustomModel);
  const catalog = openCatalog({
    customModels: {
      list: () => list(),
      connect: () => undefined,
      resolveRoute: ({ modelKey }) => ({
        ...standard,
        modeKey: modelKey,
        catalogSource: 'local-byok',
      }),
    },
  });
  expect((await catalog.listModels()).customModels).toMatchObject([{ key: 'mine' }]);
  const sourceOf = (key: string) =>
    catalog.resolveNewSessionRouteFromSnapshot(snapshot, key).catalogSource;
  expect(['standard', 'mine'].map(sourceOf)).toEqual(['server', 'local-byok']);
  list = () => {
    throw new Error('Locked');
  };
  expect(await catalog.listModels()).toMatchObject({ customModels: [], fetchStatus: 'success' });
});
