import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { ListedModel, ModelList } from '#shared/models/model-list.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';
import { commitCronHarnessChange, CronModels, normalizeBase64Data } from './payload.ts';
import { minute, TestScheduler } from './test/test-scheduler.ts';

function routeOf(modeKey: string): ModelExecutionRouteV2 {
  return {
    version: 2,
    modeKey,
    harness: 'dovri-cli',
    modelId: modeKey,
    apiProtocol: 'anthropic',
    limits: {},
    catalogVersion: '1',
    catalogScopeId: 'scope',
    routeSource: 'test',
    catalogSource: modeKey === 'own' ? 'local-byok' : 'server',
    resolvedAt: '2027-01-01T00:00:00.000Z',
  };
}

function createModels(
  refreshStatus: ModelList['catalogState']['refreshStatus'] = 'success',
): CronModels {
  const models = [{ key: 'fast', displayName: 'Fast' }] as ListedModel[];
  const catalogState = { available: true, stale: false, refreshStatus };
  return new CronModels({
    listModels: async () => ({ models, customModels: [], fetchStatus: 'success', catalogState }),
    // Like the catalogue, this falls back to the default model for a key that it does not know.
    resolveNewRoute: async (key = 'fast') => routeOf(key === 'gone' ? 'fast' : key),
    areOwnKeyModelsAllowed: () => false,
    log: silentLogger,
  });
}

test('a payload is bound to its model, and never to a substitute or a forbidden one', async () => {
  const bind = (model: string) =>
    createModels().bindCronPayloadModelExecution(
      { message: 'Go', model },
      { fallbackModel: 'fast', preservedRoute: routeOf('other') },
    );
  expect(await bind(' ')).toMatchObject({
    version: 2,
    model: 'fast',
    modelExecutionRouteV2: { modeKey: 'fast' },
  });
  await expect(bind('gone')).rejects.toThrow('model_catalog_unavailable');
  await expect(bind('own')).rejects.toThrow('CRON_OWN_KEY_MODEL_REFUSED');
});

test('a run fails for an unlisted model, unless the list could not be refreshed', async () => {
  const payload = { message: 'Go', model: 'unlisted' };
  await expect(createModels().resolveRun(payload)).rejects.toThrow('model_catalog_unavailable');
  expect(await createModels('failed').resolveRun(payload)).toMatchObject({ label: 'unlisted' });
  expect(await createModels().resolveRun({ message: 'Go' })).toMatchObject({ label: 'Fast' });
});

test('a route change loses against an edit, and fails for a deleted task', async () => {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const id = await clock.create({ kind: 'every', everyMs: minute });
  clock.asUser((service) => {
    const { tasks } = clock.scheduler;
    const read = tasks.find(id)!;
    expect(commitCronHarnessChange(tasks, read, routeOf('first'))).toBe(true);
    expect(commitCronHarnessChange(tasks, read, routeOf('second'))).toBe(false);
    expect(service.getTask(id).payload.model).toBe('first');
    service.deleteTask(id);
    expect(() => commitCronHarnessChange(tasks, read, routeOf('third'))).toThrow('unavailable');
  });
});

test('image data must be canonical Base64', () => {
  expect(['QUJD\nRA==', 'QQ'].map(normalizeBase64Data)).toEqual(['QUJDRA==', 'QQ']);
  for (const text of ['', 'QUJDR', 'QR', 'QU-D', 'QQ===']) {
    expect(() => normalizeBase64Data(text, 2)).toThrow('images[2].base64Data is not valid base64');
  }
});
