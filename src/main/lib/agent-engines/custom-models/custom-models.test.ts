import { expect, test } from 'vitest';
import { createServiceClient } from '#main/auth/api/service-client.ts';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { modelLevelSetting } from '#main/lib/data/settings/model-preferences.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { CHAT_MODES_PATH } from '#shared/cloud-sessions/protocol.ts';
import { silentLogger } from '#shared/logger.ts';
import type { CustomModelInput } from '#shared/models/custom-models.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { createTestEngines } from '../test/engines.ts';
import { BackgroundTaskClient } from './background-tasks.ts';
import { ConfiguredModels, type CustomModelDeps } from './configured-models.ts';
import { CustomModelService } from './custom-model-service.ts';
import { byokCustomModels } from './schema.ts';
import { fetchServerModels } from './server-checks.ts';

const apiKey = 'plum-secret-0123456789';
const ok = { text: 'OK' };

async function setUp(script: Answer[], overrides: Partial<CustomModelDeps> = {}) {
  const engines = await createTestEngines();
  const server = await startModelServer(script, { apiKey, formats: ['openai', 'anthropic'] });
  const service = new CustomModelService({ ...engines.customModelDeps, ...overrides });
  const input: CustomModelInput = {
    address: server.baseUrl,
    apiKey,
    model: 'served',
    format: 'openai',
    contextWindow: 32_768,
    isVl: false,
    isReasoning: false,
  };
  const save = (change: Partial<CustomModelInput> = {}) =>
    engines.asUser(() => service.save({ ...input, ...change }));
  const add = async (change?: Partial<CustomModelInput>): Promise<string> => {
    const result = await save(change);
    if ('code' in result) throw new Error(`${result.code}: ${result.detail}`);
    return result.key;
  };
  return { ...engines, server, service, input, save, add };
}

test.each<[string, Partial<CustomModelInput>, Answer, string]>([
  ['API_KEY_REQUIRED', { address: 'models.example', apiKey: '' }, ok, ''],
  ['API_KEY_REQUIRED', { apiKey: '' }, ok, 'Incorrect API key'],
  ['API_KEY_INVALID', { apiKey: 'another-key' }, ok, 'Incorrect API key: [API key]'],
  ['API_KEY_INVALID', { apiKey: 'two\nlines' }, ok, ''],
  ['MODEL_REQUIRED', { model: '' }, ok, ''],
  ['MODEL_INVALID', { model: 'other' }, { status: 404, error: 'No such thing' }, 'No such thing'],
  ['VALIDATION_FAILED', {}, { status: 400, error: 'Not today' }, 'Not today'],
  ['VALIDATION_FAILED', {}, { status: 402, error: 'Top up first' }, 'Top up first'],
  ['VALIDATION_UNAVAILABLE', {}, { status: 503, error: 'Loading' }, 'Loading'],
  ['ENDPOINT_UNREACHABLE', { address: '127.0.0.1:2' }, ok, 'no connection to 127.0.0.1:2'],
  ['ENDPOINT_UNREACHABLE', { address: 'https://me:pw@models.example' }, ok, 'password'],
])('answers %s for %j and stores nothing', async (code, change, answer, words) => {
  const { save, service } = await setUp([answer]);
  expect({ detail: '', ...(await save(change)) }).toEqual({
    code,
    detail: expect.stringContaining(words) as string,
  });
  expect(service.list()).toEqual([]);
});

test.each<[Partial<CustomModelInput>, unknown]>([
  [{}, { names: ['served'] }],
  [{ apiKey: 'another-key' }, { code: 'API_KEY_INVALID' }],
  [{ apiKey: '' }, { code: 'API_KEY_REQUIRED' }],
  [{ address: '127.0.0.1:2' }, { code: 'ENDPOINT_UNREACHABLE' }],
])('says at once why a server lists no models: %j', async (change, answer) => {
  const { service, input } = await setUp([]);
  expect(await service.listServerModels({ ...input, ...change })).toEqual(answer);
});

test.each([
  [
    [{ id: 'one' }, { id: 'two' }],
    ['one', 'two'],
  ],
  [Array.from({ length: 100_000 }, (_, index) => ({ id: `${index}` })), []],
  [[{ id: 'x'.repeat(1_000_000) }], []],
])('offers no list that would stop the window (%#)', async (data, offered) => {
  const server = { url: 'http://models.example', format: 'openai', apiKey } as const;
  const fetch = async () => Response.json({ data });
  const models = await fetchServerModels({ ...server, fetch });
  expect(models.map(({ id }) => id)).toEqual(offered);
});

test('hands a model over for tasks in the background, and takes it back when it is removed', async () => {
  const { account, asUser, add, service, customModelDeps } = await setUp([ok]);
  const models = new ConfiguredModels(customModelDeps);
  const tasks = new BackgroundTaskClient({
    service: createServiceClient({ baseUrl: serviceOrigins.api, createSession: () => account.api }),
    readModel: (key) => models.readForBackgroundTasks(key),
    log: silentLogger,
  });
  const readModes = async () => {
    const headers = { authorization: `Bearer ${account.manager.getAccessToken()}` };
    return (await account.backend.fetch(serviceOrigins.api + CHAT_MODES_PATH, { headers })).json();
  };
  const key = await add();
  await asUser(() => tasks.setModel(key, true));
  // Another computer of the user does not have the model.
  await asUser(() => tasks.listModels([]));
  expect(await readModes()).toMatchObject({ modes: [{ mode: key, name: 'served' }] });
  asUser(() => service.delete(key));
  await expect(asUser(() => tasks.setModel(key, true))).rejects.toThrow('model_route_missing');
  await asUser(() => tasks.listModels([]));
  expect(await readModes()).toEqual({ modes: [] });
});

test('tells an unsuitable format from a server that is down, and names the one that works', async () => {
  const { save } = await setUp([ok]);
  expect(await save({ format: 'openai_responses' })).toEqual({
    code: 'FORMAT_UNSUITABLE',
    workingFormat: 'openai',
    detail: expect.stringContaining('No route for /v1/responses') as string,
  });
});

test('finds a server on this computer, and what its model can do', async () => {
  const { asUser, customModelDeps } = await createTestEngines();
  const script = [{ thinking: 'Hm.', text: 'OK' }, ok];
  const server = await startModelServer(script, {
    formats: ['openai'],
    loadedContext: 16_384,
    readsImages: false,
  });
  const localPorts = [2, Number(new URL(server.baseUrl).port)];
  const service = new CustomModelService({ ...customModelDeps, localPorts });
  const [found] = await service.findLocalServers();
  expect(found).toEqual({ address: `${server.baseUrl}/v1`, models: ['served'] });

  const guess = { format: 'anthropic', contextWindow: 128_000, isVl: true, isReasoning: false };
  const input = { address: found!.address, apiKey: '', model: 'served', ...guess, detects: true };
  await asUser(async () => {
    expect(await service.save(input as CustomModelInput)).toHaveProperty('key');
    expect(service.list()).toMatchObject([
      { format: 'openai', contextWindow: 16_384, isVl: false, isReasoning: true },
    ]);
  });
});

test('stores nothing without encryption, and contacts no forbidden server', async () => {
  const fail = (): never => {
    throw new Error('The keyring is locked');
  };
  const { save, service, server } = await setUp([ok], {
    getSecrets: () => ({ encrypt: fail, decrypt: fail }),
    isEndpointAllowed: (address) => !address.endsWith('/v1'),
  });
  expect(await save({ address: `${server.baseUrl}/v1` })).toMatchObject({
    code: 'VALIDATION_FAILED',
  });
  expect(server.received).toEqual([]);
  expect(await save()).toEqual({ code: 'STORAGE_ERROR' });
  expect([service.list(), getSetting(modelLevelSetting)]).toEqual([[], null]);
});

test('the first model is the default until it is removed, and no record shows the key', async () => {
  const { add, service, catalog, server } = await setUp([ok, ok]);
  const first = await add({ address: `${server.baseUrl}/v1/chat/completions` });
  const second = await add({ format: 'anthropic' });
  expect(getSetting(modelLevelSetting)).toBe(first);

  const { customModels } = await catalog.listModels();
  expect(customModels).toMatchObject([
    { byokModelKey: first, provider: 'openai', parameterKeys: ['api_key'] },
    { byokModelKey: second, provider: 'anthropic', format: 'anthropic' },
  ]);
  const rows = getDatabase().select().from(byokCustomModels).all();
  expect(JSON.stringify([customModels, service.list(), rows])).not.toContain(apiKey);

  service.delete(first);
  expect(getSetting(modelLevelSetting)).toBe(second);
  service.delete(second);
  expect(getSetting(modelLevelSetting)).toBeNull();
});

test('an edit keeps the key for the same server and never sends it to another', async () => {
  const { add, service } = await setUp([ok, ok]);
  const key = await add();
  await add({ key, apiKey: '', isVl: true });
  expect(service.list()).toMatchObject([{ key, isVl: true, hasApiKey: true }]);

  const other = await startModelServer([ok]);
  await add({ key, apiKey: '', address: other.baseUrl });
  expect(other.received[0]?.headers.authorization).toBeUndefined();
  expect(service.list()).toMatchObject([{ key, hasApiKey: false }]);
});

test('an open engine no longer reaches a server that has been forbidden', async () => {
  const { add, asUser, customModelDeps } = await setUp([ok]);
  const key = await add();
  const connect = (isAllowed: boolean) =>
    asUser(() =>
      new ConfiguredModels({ ...customModelDeps, isEndpointAllowed: () => isAllowed }).connect(key),
    );
  expect(connect(true)).toMatchObject({ payload: { model: 'served' } });
  expect(connect(false)).toBeUndefined();
});

test('another identity can neither see, use nor remove a model', async () => {
  const { add, service, account, customModelDeps, input } = await setUp([ok]);
  const key = await add();
  await account.signInAs(account.backend.accounts.identities.at(-1)!.id);
  expect(service.list()).toEqual([]);
  expect(new ConfiguredModels(customModelDeps).connect(key)).toBeUndefined();
  const edit = () => service.save({ ...input, key, apiKey: '' });
  expect(await runWithChatIdentityScope(captureLocalIdentityScope(), edit)).toMatchObject({
    code: 'API_KEY_REQUIRED',
  });
  service.delete(key);
  await account.signInAs('local');
  expect(service.list()).toHaveLength(1);
});

test('a conversation, its sub-agents and its hidden calls follow the stored model', async () => {
  const engines = await setUp([ok, { text: 'A title' }, ok]);
  const { add, routes, catalog, service, asUser } = engines;
  const key = await add();
  const resolve = () => asUser(() => routes.resolveSessionRoute('sub-chat'));
  await asUser(() => routes.switchModel({ subChatId: 'sub-chat', targetModeKey: key }));
  const { route, ownKey, thinking } = await resolve();
  expect(route).toMatchObject({ apiProtocol: 'openai', limits: { contextWindow: 32_768 } });
  expect([ownKey?.payload.api_key, thinking]).toEqual([apiKey, undefined]);

  const askForTitle = () =>
    asUser(() =>
      engines.utilityModels.query({
        // The catalogue has a dedicated route for this purpose, which must not be used.
        purpose: 'promotion-qualification',
        level: 'lite',
        systemPrompt: 'Write a title.',
        prompt: 'Plan my holiday',
        maxTokens: 50,
        timeoutMs: 30_000,
        owner: { scope: captureLocalIdentityScope(), sessionId: 'sub-chat' },
        subChatId: 'sub-chat',
      }),
    );
  expect((await askForTitle()).assistantText).toBe('A title');

  await add({ key, model: 'thinker', isReasoning: true });
  expect(await resolve()).toMatchObject({
    route: { modelId: 'thinker' },
    thinking: { effort: 'medium' },
  });
  expect(() => catalog.connectParentOwnKeyRoute(route)).toThrow('Parent BYOK model has changed');

  getDatabase().update(byokCustomModels).set({ encryptedParameters: '{}' }).run();
  await expect(resolve()).rejects.toThrow('CUSTOM_MODEL_KEY_UNAVAILABLE');
  service.delete(key);
  expect(() => catalog.connectParentOwnKeyRoute(route)).toThrow('Parent BYOK model is unavailable');
  await expect(resolve()).rejects.toThrow('model_route_catalog_scope_mismatch');
  await expect(askForTitle()).rejects.toThrow('model_route_missing');
  const create = () =>
    asUser(() => routes.resolveNewSubChatModelExecutionFields({ modelLevel: key }));
  await expect(create(), 'a new task asks for it').rejects.toThrow('model_route_missing');
});
