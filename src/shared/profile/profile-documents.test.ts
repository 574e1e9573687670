import { expect, test } from 'vitest';
import { AppProfileFacade } from './app-profile.ts';
import { createDefaultProfile } from './default-profile.ts';
import { resolveRuntimeModeDefaults, SHARED_DEFAULT_RUNTIME } from './default-runtime.ts';
import { validateDeploymentServices } from './deployments.ts';
import { OFFICIAL_HOST_RUNTIME_RELEASES } from './manifest/host-runtime-releases.ts';
import { configPathOf, POLICY_ENTRIES, type PolicyEntry } from './manifest/policy-entries.ts';
import { featureOrigins, serviceOrigins } from './origins.ts';
import { flagPolicyKeys, listPolicyKeys } from './policies.ts';
import { profileDefinition } from './profile-definition.ts';
import { runtimeSchema } from './runtime-schema.ts';
import { browserSessionBindingsSchema } from './static-records.ts';

function packagedProfile(modeId?: string): AppProfileFacade {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition, modeId);
  return profile;
}

test('the packaged profile fits its own schemas in every mode', () => {
  const profile = packagedProfile();

  expect(profile.runtimeModes.map(({ id, isDefault }) => [id, isDefault])).toEqual([
    ['standard', true],
    ['ecommerce', false],
  ]);
  for (const { runtime } of profile.runtimeModes) {
    expect(runtimeSchema.parse(runtime)).toEqual(runtime);
  }

  const { auth, endpoints } = profileDefinition.static;
  browserSessionBindingsSchema.parse(auth.browserSessionBindings);
  for (const environment of ['production', 'test', 'staging'] as const) {
    const services = endpoints.deploymentServices?.[environment];
    const login = auth.browserLoginDeployments?.[environment];
    expect(validateDeploymentServices(services, login)).toBe(services);
  }
});

test('every policy key leads to a place that the schema knows', () => {
  const place = (key: string, value: unknown): unknown =>
    configPathOf(key)
      .split('.')
      .reduceRight((inner, name) => ({ [name]: inner }), value);
  // These defaults are not values of the runtime section at their path.
  const exempt = ['flicko.host', 'collaborationSpace.localCredentialHosts', 'desktopPromotion'];
  const entries = Object.entries<PolicyEntry>(POLICY_ENTRIES).filter(
    ([key]) => !exempt.includes(key),
  );
  const documents = [
    ...entries.map(([key, entry]) => place(key, entry.defaultValue ?? entry.defaultId)),
    ...flagPolicyKeys.map((key) => place(key, true)),
    ...listPolicyKeys.map((key) => place(key, ['one'])),
  ];
  for (const document of documents) expect(runtimeSchema.parse(document)).toEqual(document);
});

test('the accessors return the packaged data', () => {
  const profile = packagedProfile('ecommerce');
  expect(profile.plugins.of('migration-source').map(({ id }) => id)).toEqual([
    'cn',
    'international',
    'halvo',
    'didarAz',
    'marlo',
  ]);
  expect(profile.policy.mediaGeneration()?.video?.models).toHaveLength(2);
  expect(profile.policy.mutableHostIntegrationAppIds()).toEqual(['com.nuvikwork.nkoffice']);
  expect(profile.policy.feltoDesktopLogin().origin).toMatch(/^https:/);
  expect(profile.connectors.tambloMcpAllowedOrigins()).toHaveLength(1);
  expect(profile.connectors.tambloMcpAllowedOrigins('test')).toHaveLength(2);
  expect(profile.desktopPromotion.config('production').enabled).toBe(true);
  expect(profile.ui.isVisible('homepage', 'mobileAppDownload')).toBe(false);
  expect(packagedProfile().ui.isVisible('homepage', 'mobileAppDownload')).toBe(true);
  // The mode definitions are JSON and cannot import the origins, so they must be kept in step.
  expect(profile.bizSource('memory', 'apiBaseUrl')).toBe(`${serviceOrigins.account}/api/memory`);
  expect(profile.bizSource('cron', 'promptTemplatesJsonUrl')).toContain(
    featureOrigins.contentNetwork,
  );
});

test('cloud task sources are generated for test and staging', () => {
  const sources = packagedProfile().cloudTasks.configuration()?.sources ?? {};
  expect(Object.keys(sources)).toHaveLength(23);
  expect(sources).toMatchObject({
    testWsUrl: 'wss://work.test.nuvikwork.test/api/chat-ws',
    stagingInitializationUrl: 'https://work.staging.nuvikwork.test/app',
    initializationUrl: 'https://account.nuvikwork.test/app',
  });
});

test.each([
  [{ id: ' Default ' }, true],
  [{ id: 'acme', distribution: 'official' }, true],
  [{ id: 'acme' }, false],
  [{ id: 'NuvikWork', distribution: 'official' }, false],
])('the profile %j gets the official modules: %s', (profile, isExtended) => {
  const added = Object.keys(resolveRuntimeModeDefaults(profile)).filter(
    (module) => !(module in SHARED_DEFAULT_RUNTIME),
  );
  expect(added).toEqual(isExtended ? ['cloudTasks', 'desktopPromotion', 'growth'] : []);
});

test('the international product gets none of the deployments of the Chinese market', () => {
  const { static: settings, runtime } = createDefaultProfile('nuvikwork');
  expect(settings.endpoints.deploymentServices).toBeUndefined();
  expect(settings.endpoints.nuvikwork).not.toHaveProperty('stagingBaseUrl');
  expect(settings.auth.browserLoginDeployments).toBeUndefined();
  expect(settings.auth.browserSessionBindings).toEqual([]);
  expect(settings.auth.localIdentityAuthorities[0]?.id).toBe('nuvikwork-global-prod');
  expect(runtime).not.toHaveProperty('cloudTasks');
  expect(runtimeSchema.parse(runtime)).toMatchObject({
    growth: {},
    skills: { policy: { builtinExcludedIds: ['nk-app'] } },
  });
});

test('the origins that existing users signed in at keep their authority', () => {
  const authorityOf = (origin: string): string[] =>
    profileDefinition.static.auth.localIdentityAuthorities
      .filter(({ origins }) => origins.includes(origin))
      .map(({ id }) => id);
  expect(authorityOf('https://api.nuvikwork.test')).toEqual(['zevudazev-ud-prod']);
  expect(authorityOf('https://work.test.nuvikwork.test')).toEqual(['zevudazev-ud-daily']);
  expect(authorityOf('https://work.staging.nuvikwork.test')).toEqual(['zevudazev-ud-staging']);
});

test('no cookie domain covers the website of another deployment', () => {
  const bindings = profileDefinition.static.auth.browserSessionBindings;
  const leaks = bindings.flatMap(({ cookieDomain, webOrigin }) =>
    bindings.filter(
      (other) => other.webOrigin !== webOrigin && other.webOrigin.endsWith(`.${cookieDomain}`),
    ),
  );
  expect(leaks).toEqual([]);
});

test.each([
  ['https://ACCOUNT.nuvikwork.test/open-platform/v1/nkapp/jwks.json', true],
  ['https://account.nuvikwork.test/open-platform/v1/nkapp/jwks.json#', false],
  [' https://account.nuvikwork.test/open-platform/v1/nkapp/jwks.json', false],
  ['https://a@account.nuvikwork.test/open-platform/v1/nkapp/jwks.json', false],
])('"%s" selects a packaged key set: %s', (url, isFound) => {
  expect(packagedProfile().getBundledNkappSigningKeys(url) !== undefined).toBe(isFound);
});

test('the macOS archives are named after their architecture', () => {
  const { arm64, x64 } = OFFICIAL_HOST_RUNTIME_RELEASES.darwin;
  expect(arm64.python.url).toContain('/cpython-3.12.12-aarch64-apple-darwin-');
  expect(x64.python.url).toContain('/cpython-3.12.12-x86_64-apple-darwin-');
  expect(x64.node.url).toMatch(/\/v22\.19\.0\/node-v22\.19\.0-darwin-x64\.tar\.gz$/);
});
