import { expect, onTestFinished, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { findExactLanguageDisplayName } from '#shared/skill-hub/display-name.ts';
import { hubDetailPath, hubListPath } from '#shared/skill-hub/paths.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { toDesktop, toDesktopSkill } from './desktop-records.ts';
import { buildMarketPath, resolveMarketCategoryWire } from './market-wire.ts';
import { capturePublicConnectorMarketContext } from './market-context.ts';
import { formatErrorDetail, isNetworkUnavailable } from './network-errors.ts';
import {
  createNativeSkillHubReader,
  fetchNativeExpertKitConnectorRefs,
} from './skill-hub-reader.ts';

async function startHub() {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const state = {
    services: { apiBaseUrl: serviceOrigins.api as string },
  };
  const deps = {
    deploymentServices: () => state.services,
    authRealm: () => 'standard',
    productBaseUrl: () => serviceOrigins.api,
    tokens: () => ({
      ensureFreshAccessToken: async () => accessToken,
      recoverAccessTokenFromUnauthorized: async () => accessToken,
    }),
    fetch: backend.fetch,
  };
  return { backend, state, deps };
}

test('a read ends with the identity and the deployment that it was started for', async () => {
  const { backend, state, deps } = await startHub();
  const signOut = installTestIdentity();
  const { path, query } = buildMarketPath({ kind: 'categories', extensionType: 'connector' });
  const createReader = () => createNativeSkillHubReader(5000, 'standard', undefined, deps);
  expect(await createReader().read(path, query)).toMatchObject({
    items: [{ code: 'documents' }, {}, {}, {}, {}, {}, {}, {}],
  });

  const readWhile = async (change: () => void) => {
    const release = backend.faultInjector.hold({ path });
    const answer = createReader().read(path, query);
    await expect.poll(() => backend.faultInjector.received.length).toBeGreaterThan(0);
    backend.faultInjector.received.length = 0;
    change();
    release();
    return answer;
  };
  backend.faultInjector.received.length = 0;
  await expect(
    readWhile(() => (state.services = { apiBaseUrl: serviceOrigins.account })),
  ).rejects.toThrow('Skill market deployment changed');
  await expect(readWhile(signOut)).rejects.toThrow('IDENTITY_SCOPE_STALE');
  expect(() =>
    createNativeSkillHubReader(5000, undefined, undefined, {
      ...deps,
      deploymentServices: () => undefined,
      authRealm: () => 'premiumIam',
    }),
  ).toThrow('Native Skill Hub requires a configured deployment');
});

test('an expert kit names each of its connectors once', async () => {
  const { backend, deps } = await startHub();
  const path = hubDetailPath('expert_kit', 'kit-1');
  const read = (id = 'kit-1', appModeId?: string) =>
    fetchNativeExpertKitConnectorRefs(id, { timeoutMs: 5000, appModeId }, deps);
  const arrange = (body: unknown, status = 200) =>
    backend.faultInjector.arrange([{ path, body, status }]);
  arrange({ id: 'kit-1', connector_refs: ['notion', 'linear', 'notion'] });
  expect(await read()).toEqual(['notion', 'linear']);
  arrange({ id: 'kit-2' });
  await expect(read()).rejects.toThrow('Expert kit response identity mismatch');
  arrange({}, 500);
  expect(await read()).toEqual([]);
  arrange({}, 500);
  await expect(read('kit-1', 'standard')).rejects.toThrow('500');
  expect(await read('../../users')).toEqual([]);
});

test('the context of a market ends with the selected industry', () => {
  const snapshot = { identityEpoch: 1, industrySelectionRevision: 1, appModeId: 'standard' };
  const activation = new AbortController();
  const capture = (code?: string) =>
    capturePublicConnectorMarketContext(code, {
      readSnapshot: () => ({ ...snapshot }),
      activation: () => activation.signal,
      captureScope: () => testIdentityScope(),
    });
  const context = capture();
  expect([context.code, capture('ecommerce').code]).toEqual(['standard', 'ecommerce']);
  snapshot.industrySelectionRevision = 2;
  expect(context.isIdentityCurrent()).toBe(true);
  expect(() => context.assertCurrent()).toThrow('Industry selection changed');
  const next = capture('ecommerce');
  activation.abort(new Error('CANCELLED'));
  expect(() => next.assertCurrent()).toThrow('CANCELLED');
});

test.each([
  [' office ', { code: 'office', displayNameI18n: {} }],
  [' ', null],
  [
    { code: ' ', display_name_i18n: { zh: ' 办公 ', en: ' ' } },
    { code: '', displayNameI18n: { zh: '办公' } },
  ],
  [{ code: 7, display_name_i18n: [] }, null],
  [7, null],
])('the category %j', (wire, category) => {
  expect(resolveMarketCategoryWire(wire)).toEqual(category);
});

test.each([
  ['zh-HK', { ZH_Hant: '繁', zh: '简' }, '繁'],
  ['zh-TW', { 'zh-hk': '港', 'zh-tw': ' ' }, undefined],
  ['pt-PT', { pt: 'Notas' }, 'Notas'],
  ['zh-CN', { zh: '简' }, undefined],
  ['en', { en: 'Notes' }, undefined],
])('the name in exactly %s', (language, names, name) => {
  expect(findExactLanguageDisplayName(names, language)).toBe(name);
});

test('paths keep ids in their segment', () => {
  const request = { kind: 'detail', resourceType: 'skill', resourceId: '../x' } as const;
  expect(buildMarketPath(request).path).toBe(`${hubListPath('skill')}/..%2Fx`);
});

test('hub records become desktop records', () => {
  const skill = toDesktopSkill({
    id: 's',
    name: 'Notes',
    category: { code: 'office' },
    tags: ['a', 1],
    visible_industries: 'a, a',
    content_updated_at: '2026-01-02T00:00:00Z',
  });
  expect(skill).toMatchObject({
    skill_id: 's',
    category: 'office',
    category_v2: 'office',
    tags: ['a'],
    visibility: 'public',
    created_at: 0,
    updated_at: Date.UTC(2026, 0, 2),
  });
  expect(toDesktop({ id: 'p', name: 'Kit', category: null, modified_at: 5 })).toMatchObject({
    plugin_id: 'p',
    category: undefined,
    version: '',
    updated_at: 5,
  });
});

test('network failures are recognised along their causes', () => {
  const failure = (fields: object) => Object.assign(new Error('x'), fields);
  const loop = failure({});
  loop.cause = loop;
  const refused = failure({ code: 'ECONNREFUSED', port: 443, message: 'refused' });
  expect([loop, 'ECONNREFUSED', new Error('fetch failed')].map(isNetworkUnavailable)).toEqual([
    false,
    false,
    false,
  ]);
  expect(
    [
      failure({ cause: refused }),
      new TypeError('Fetch Failed'),
      failure({ name: 'TimeoutError' }),
    ].map(isNetworkUnavailable),
  ).toEqual([true, true, true]);
  expect(formatErrorDetail(new TypeError('fetch failed', { cause: refused }))).toBe(
    'TypeError: fetch failed [cause: code=ECONNREFUSED, port=443, refused]',
  );
  expect(formatErrorDetail(new Error('plain', { cause: {} }))).toBe('plain');
});
