import { readdirSync } from 'node:fs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestEngines } from '../test/engines.ts';
import { addOwnModel } from '../test/own-model.ts';
import { EngineChoices, getChosenEngine } from './engine-choice.ts';
import { isKimiModelName, selectAutoReviewModel } from './model-choices.ts';
import { findAutoReviewModel } from './review-model.ts';
import { createSdkCatalogProvider } from './sdk-catalog-provider.ts';

test('new conversations run on the chosen engine for as long as it is installed', async () => {
  const engines = await createTestEngines();
  const { modelKey } = await addOwnModel(engines, 'openai');
  const installed = new Set(['dovri-cli', 'opencode', 'codex']);
  const catalog = engines.openCatalog({
    harnesses: {
      isAvailable: (harness) => installed.has(harness),
      getUserChoice: getChosenEngine,
      isMultiHarnessEnabled: () => false,
      isOpenCodeDefault: () => false,
    },
  });
  const choices = new EngineChoices({
    catalog,
    getAvailability: (harness) =>
      installed.has(harness)
        ? { available: true, harness, source: 'installed-program' }
        : { available: false, harness, reason: 'artifact-missing' },
    mayChoose: () => true,
  });
  await engines.asUser(async () => {
    await choices.choose({ modelKey: 'standard', engine: 'codex' });
    await choices.choose({ modelKey, engine: 'opencode' });
    await expect(choices.choose({ modelKey, engine: 'codex' })).rejects.toThrow(
      'ENGINE_CHOICE_UNAVAILABLE',
    );
    expect((await choices.getOverview()).models).toEqual([
      {
        modelKey: 'standard',
        engine: 'codex',
        compatibleEngines: ['dovri-cli', 'opencode', 'codex'],
      },
      { modelKey, engine: 'opencode', compatibleEngines: ['dovri-cli', 'opencode'] },
    ]);
    expect(await catalog.resolveSubAgentPhysicalRoute('default')).toMatchObject({
      apiProtocol: 'anthropic',
    });

    installed.delete('opencode');
    const overview = await choices.getOverview();
    expect(overview.engines).toContainEqual({ id: 'opencode', state: 'missing' });
    expect(overview.models[1]?.engine).toBe('dovri-cli');
  });
});

test('a user of an own-key model is reviewed by it, unless the organisation names a model', async () => {
  const engines = await createTestEngines();
  const { modelKey } = await addOwnModel(engines, 'openai_responses');
  const find = async (selectedModelKey: string | undefined, model = '', contextWindow = 32_768) =>
    (await findAutoReviewModel(engines.catalog, { selectedModelKey, model, contextWindow })).choice
      ?.model;
  expect(await find(modelKey)).toBe(modelKey);
  expect(await find(modelKey, '', 150_000)).toBeUndefined();
  expect([await find(undefined), await find(modelKey, 'standard')]).toEqual([
    'standard',
    'standard',
  ]);
  expect(await find('custom-removed'), 'and by no other once it is gone').toBeUndefined();
});

test('the review model is the cheapest that is large enough, and a configured one has no fallback', () => {
  const sizes = [
    ['small', 10, 0],
    ['b', 100, 1],
    ['a', 100, 1],
    ['dear', 100, 2],
    ['unpriced', 100],
  ] as const;
  const models = sizes.map(([key, maxInputTokens, priceFactor]) => ({
    enable: true,
    key,
    maxInputTokens,
    priceFactor,
  }));
  const select = (model?: string) =>
    selectAutoReviewModel(models, { contextWindow: 50, model })?.model;
  expect([select(), select('unpriced'), select('small')]).toEqual(['a', 'unpriced', undefined]);
});

test('recognises the names of the Kimi family', () => {
  const names = [
    'Kimi K2',
    'moonshotai/kimi-k2.5',
    'kimi_k2p5',
    'Kimi-K2 Thinking',
    'kimi-code',
    'Kimi（fast）',
  ];
  const others = ['kimi-latest', 'kimichat', 'kimi\n', 7];
  expect([...names, ...others].filter((name) => isKimiModelName(name, true))).toEqual(names);
});

test("the agent SDK's catalogue is read without leaving a session behind", async () => {
  const engines = await createTestEngines();
  const { backend, manager } = engines.account;
  const directory = temporaryDirectory();
  vi.stubEnv('TMPDIR', directory);
  onTestFinished(() => void vi.unstubAllEnvs());
  let isSignedIn = true;
  const provider = createSdkCatalogProvider({
    getTransport: () => ({
      baseUrl: engines.gateway.origin,
      fetch: backend.fetch,
      fetchPage: fetch,
    }),
    getAccessToken: async () => (isSignedIn ? manager.ensureFreshAccessToken() : null),
    getLanguage: () => 'en',
    buildEnvironment: async () => ({}),
    log: silentLogger,
  });
  const { models, scope } = await engines
    .openCatalog({ providers: [provider] })
    .getSnapshot({ providerId: provider.id });
  expect(models.map(({ key }) => key)).toEqual(['standard']);

  isSignedIn = false;
  const { signal } = new AbortController();
  await expect(provider.fetch({ scope, signal })).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  expect(readdirSync(directory, { recursive: true })).toEqual([]);
});
