import { expect, test } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { createTestEngines } from '../test/engines.ts';
import { readCatalog } from './catalog-response.ts';

test('reads what servers of all ages send, and leaves out what it cannot use', () => {
  const limits = { context_window: 1000, max_output_tokens: '9', contextWindow: 2000 };
  const route = { model: 'm', protocol: 'anthropic', limits };
  const catalog = readCatalog(
    {
      catalog_version: '7',
      data: {
        nkwork: [
          { key: 'later', order: 2, execution: { harness: 'opencode', ...route } },
          {
            key: 'first',
            order: 1,
            display_name: 'First',
            execution_route: {
              preferred_harness: 'dovri-cli',
              routes: {
                'dovri-cli': route,
                opencode: { ...route, enabled: 'true' },
                codex: { model: 'm' },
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
          },
          { key: 'off', enabled: false },
          { order: 3 },
        ],
      },
      subtask_model_keys: { small: 'first', broken: 7 },
    },
    'nkwork',
  );
  expect(catalog).toMatchObject({ catalogVersion: '7', subtaskModelKeys: { small: 'first' } });
  const [first, later, ...others] = catalog!.models;
  expect(others).toEqual([]);
  expect(first).toMatchObject({
    key: 'first',
    displayName: 'First',
    contextWindow: 2000,
    thinkingLevels: ['little', 'free', 'unset'],
    execution: {
      routes: {
        'dovri-cli': { modelId: 'm', enabled: true, limits: { contextWindow: 2000 } },
        opencode: { enabled: false },
      },
    },
  });
  expect([...first!.thinkingEfforts.values()]).toEqual(['low', null, null]);
  expect(Object.keys(first!.execution.routes)).toEqual(['dovri-cli', 'opencode']);
  expect(later).toMatchObject({ key: 'later', execution: { preferredHarness: 'opencode' } });
  expect(readCatalog('busy', 'nkwork')).toBeUndefined();
});

test('there are models without a network, once there were some with it', async () => {
  const { account, catalog, network, openCatalog } = await createTestEngines();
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
  const forSubAgent = await restarted.resolveSubAgentPhysicalRoute('default');
  expect(forSubAgent.modelId).toBe('practice');

  await account.manager.logout();
  const { unavailableDetails } = await restarted.getDevizOvevModels();
  expect(unavailableDetails).toEqual({ reason: 'model_catalog_identity_not_calibrated' });
});

test('an answer that comes after another identity has signed in is thrown away', async () => {
  const { account, catalog, network } = await createTestEngines();
  const online = network.fetch;
  let answer = (): void => {};
  network.fetch = async (...request) => {
    const response = await online(...request);
    await new Promise<void>((resolve) => (answer = resolve));
    return response;
  };
  const reading = catalog.getSnapshot();
  await eventually(() => account.backend.rehearsal.received.at(-1)?.path).toContain('chat-modes');
  await account.signInAs(account.backend.accounts.identities.at(-1)!.id);
  answer();
  await expect(reading).rejects.toThrow('model_route_catalog_scope_mismatch');
});
