import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { createTestEngines, type TestEngines } from '../test/engines.ts';
import { readPendingModelRoute, sessionCatalogProvider } from './route-state-rules.ts';
import { readSessionModelExecutionRouteState } from './session-route-store.ts';
import { SessionModelRouteService } from './session-model-route-service.ts';

/** Arranges the next response of the catalogue service. */
function arrangeCatalog({ account }: TestEngines, version: string, models: object): void {
  const limits = { contextWindow: 1000, maxOutputTokens: 100 };
  const nkwork = Object.entries(models).map(([key, execution], order) => ({
    key,
    order,
    availableContextWindows: [500, 1000],
    thinkingPolicy: {
      defaultLevel: 'some',
      levels: { some: { effort: 'low' }, much: { effort: 'high' }, [key]: {} },
    },
    execution: { harness: 'dovri-cli', apiProtocol: 'anthropic', limits, ...execution },
  }));
  const body = { catalogVersion: version, scenes: { nkwork } };
  account.backend.faultInjector.arrange([{ path: '/models/v2/chat-modes', status: 200, body }]);
}

function stored(): { modelLevel: string | null; ext: Record<string, unknown> } {
  const row = getDatabase().select().from(subChats).where(eq(subChats.id, 'sub-chat')).get()!;
  return { modelLevel: row.modelLevel, ext: JSON.parse(row.ext!) };
}

test('a new conversation gets the requested model or the default one', async () => {
  const engines = await createTestEngines();
  const { asUser, routes } = engines;
  arrangeCatalog(engines, '1', { a: { modelId: 'model-a' }, b: { modelId: 'model-b' } });
  const create = async (
    wanted: Parameters<typeof routes.resolveNewSubChatModelExecutionFields>[0],
  ) => {
    const fields = await asUser(() => routes.resolveNewSubChatModelExecutionFields(wanted));
    return { modelLevel: fields.modelLevel, ...JSON.parse(fields.ext) };
  };
  expect(await create({ modelLevel: 'b', thinkingLevel: null, ext: { mine: 1 } })).toMatchObject({
    mine: 1,
    modelLevel: 'b',
    modelExecutionRoute: { version: 1, modeKey: 'b', harness: 'dovri-cli', modelId: 'model-b' },
    modelExecutionRouteV2: { version: 2, modeKey: 'b', catalogVersion: '1' },
    modelThinking: { level: 'some', effort: 'low', route: { modeKey: 'b' } },
  });
  expect(await create({ preferredModel: 'b' })).toMatchObject({ modelLevel: 'b' });
  expect(await create({ preferredModel: 'gone' })).toMatchObject({ modelLevel: 'a' });
  expect(await create({ modelLevel: 'gone' })).toMatchObject({ modelLevel: 'a' });
  await expect(create({ modelLevel: 'a', thinkingLevel: 'b' })).rejects.toMatchObject({
    code: 'PRECONDITION_FAILED',
  });
});

test('a new conversation uses the default thinking level if its model offers it', async () => {
  const engines = await createTestEngines();
  const { asUser, catalog } = engines;
  arrangeCatalog(engines, '1', { a: { modelId: 'model-a' } });
  const thinkingOf = async (level: string | undefined) => {
    const routes = new SessionModelRouteService({
      catalog,
      getModelLevel: () => undefined,
      getThinkingLevel: () => level,
      getContextWindow: () => undefined,
      log: silentLogger,
    });
    const { ext } = await asUser(() => routes.resolveNewSubChatModelExecutionFields({}));
    return JSON.parse(ext).modelThinking;
  };
  expect(await thinkingOf('much')).toMatchObject({ level: 'much' });
  expect(await thinkingOf('of another model')).toMatchObject({ level: 'some' });
  expect(await thinkingOf(undefined)).toMatchObject({ level: 'some' });
});

test('applies the preferred context window if the model offers it', async () => {
  const engines = await createTestEngines();
  const { asUser, catalog } = engines;
  arrangeCatalog(engines, '1', { a: { modelId: 'model-a' } });
  const limitsWith = async (contextWindow: number): Promise<object> => {
    const routes = new SessionModelRouteService({
      catalog,
      getModelLevel: () => undefined,
      getThinkingLevel: () => undefined,
      getContextWindow: () => contextWindow,
      log: silentLogger,
    });
    const { ext } = await asUser(() => routes.resolveNewSubChatModelExecutionFields({}));
    return JSON.parse(ext).modelExecutionRouteV2.limits;
  };
  expect(await limitsWith(500)).toMatchObject({ contextWindow: 500 });
  expect(await limitsWith(7)).toMatchObject({ contextWindow: 1000 });
});

test('a conversation keeps its model, and follows it into a new catalogue', async () => {
  const engines = await createTestEngines();
  const { asUser, catalog, routes } = engines;
  const resolve = async (): Promise<ModelExecutionRouteV2> =>
    (await asUser(() => routes.resolveSessionRoute('sub-chat'))).route;
  const set = (values: { modelLevel?: string; ext?: string }) =>
    getDatabase().update(subChats).set(values).where(eq(subChats.id, 'sub-chat')).run();

  arrangeCatalog(engines, '1', { a: { modelId: 'model-a' }, b: { modelId: 'model-b' } });
  set({ modelLevel: 'b', ext: '{"mine":1}' });
  const first = await resolve();
  expect(first).toMatchObject({ modeKey: 'b', routeSource: 'legacy', catalogVersion: '1' });
  expect(stored()).toMatchObject({
    modelLevel: 'b',
    ext: { mine: 1, modelExecutionRouteV2: first },
  });
  expect(await resolve()).toEqual(first);

  arrangeCatalog(engines, '2', { b: { modelId: 'model-b2' }, c: { modelId: 'model-c' } });
  await catalog.getSnapshot({ strategy: 'live' });
  expect(await resolve()).toMatchObject({ modelId: 'model-b2', catalogVersion: '2' });

  arrangeCatalog(engines, '3', {
    c: { apiProtocol: 'gemini-generate-content', modelId: 'c' },
    d: { modelId: 'd' },
  });
  await catalog.getSnapshot({ strategy: 'live' });
  await expect(resolve()).rejects.toThrow('model_route_catalog_scope_mismatch');
  expect(stored().ext).toMatchObject({ modelExecutionRouteV2: { modelId: 'model-b2' } });

  const switchTo = (targetModeKey: string, autoFallback: boolean) =>
    asUser(() => routes.switchModel({ subChatId: 'sub-chat', targetModeKey, autoFallback }));
  await expect(switchTo('c', false)).rejects.toThrow('model_route_protocol_unsupported');
  expect(await switchTo('c', true)).toMatchObject({ status: 'switched', route: { modeKey: 'd' } });
  expect(await resolve()).toMatchObject({ modeKey: 'd' });

  set({ ext: '{"modelExecutionRouteV2":{"version":2}}' });
  await expect(resolve()).rejects.toThrow('model_route_upgrade_failed');
});

test('a preferred model that cannot run falls back to the default model', async () => {
  const engines = await createTestEngines();
  arrangeCatalog(engines, '1', { a: { modelId: 'a' }, b: { modelId: 'b', limits: {} } });
  const fields = await engines.routes.resolveNewSubChatModelExecutionFields({
    preferredModel: 'b',
  });
  expect(fields.modelLevel).toBe('a');
});

test('a pending model selection takes effect with the next turn', async () => {
  const engines = await createTestEngines();
  const { asUser, routes } = engines;
  const execution = { harness: 'opencode' };
  arrangeCatalog(engines, '1', {
    a: { ...execution, modelId: 'a' },
    b: { ...execution, modelId: 'b' },
  });
  const modelExecutionRouteV2 = { ...(await routes.resolveNewRoute('a')), harness: 'opencode' };
  getDatabase()
    .update(subChats)
    .set({ modelLevel: 'a', sessionId: 's', ext: JSON.stringify({ modelExecutionRouteV2 }) })
    .run();
  const switchTo = async (targetModeKey: string) =>
    (await asUser(() => routes.switchModel({ subChatId: 'sub-chat', targetModeKey }))).status;

  expect([await switchTo('b'), await switchTo('b'), await switchTo('a')]).toEqual([
    'switched',
    'unchanged',
    'switched',
  ]);
  expect(stored().ext).not.toHaveProperty('pendingModelExecutionRouteV2');

  await switchTo('b');
  expect(stored()).toMatchObject({
    modelLevel: 'b',
    ext: {
      modelExecutionRouteV2: { modeKey: 'a' },
      pendingModelExecutionRouteV2: { modeKey: 'b' },
    },
  });
  const { route } = await asUser(() => routes.resolveSessionRoute('sub-chat'));
  expect(route).toMatchObject({ modelId: 'b', harness: 'opencode' });
  expect(stored().ext).not.toHaveProperty('pendingModelExecutionRouteV2');
});

test('the stored state decides on pending routes, providers and model locks', async () => {
  const { asUser, routes } = await createTestEngines();
  const { route, thinking } = await routes.resolveNewRouteWithThinking('standard', 'high');
  const stateWith = (ext: object) => {
    const values = { modelLevel: 'standard', sessionId: 's', ext: JSON.stringify(ext) };
    getDatabase().update(subChats).set(values).run();
    return asUser(() => readSessionModelExecutionRouteState('sub-chat'))!;
  };
  const pendingOn = (harness: string) => {
    const moved = { ...route, harness };
    return readPendingModelRoute(
      stateWith({ modelExecutionRouteV2: moved, pendingModelExecutionRouteV2: moved }),
    );
  };
  expect(pendingOn('opencode')).toMatchObject({ harness: 'opencode' });
  expect(() => pendingOn('codex')).toThrow('model_route_upgrade_failed');

  const state = stateWith({ modelExecutionRouteV2: route, modelThinking: thinking });

  const policy = { legacySessionsUseSdkCatalog: true };
  const legacy = stateWith({});
  const states = [
    state,
    { ...state, isCronChat: true },
    legacy,
    { ...legacy, isAppAgentChat: true },
  ];
  const providers = states.map((each) => sessionCatalogProvider(each, 'dovri-cli', policy));
  expect(providers).toEqual([undefined, 'zezezizi', 'zezezizi', undefined]);

  stateWith({ modelExecutionRouteV2: { ...route, modeKey: 'local-inference' } });
  const switching = asUser(() => routes.switchModel({ subChatId: 'sub-chat', targetModeKey: 'a' }));
  await expect(switching).rejects.toThrow('LOCAL_MODEL_SESSION_MODEL_LOCKED');
});
