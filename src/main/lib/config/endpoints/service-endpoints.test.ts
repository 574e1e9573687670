import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { normalizeNuvikWorkBaseUrl } from '#shared/base-url.ts';
import { parseAndValidateCustomDomain } from './custom-domain.ts';
import { isDevStackDomain, resolveOpenApiDomain, resolveWebsiteDomain } from './domains.ts';
import { ServiceEndpoints } from './service-endpoints.ts';
import {
  getCentralUpgradeBaseUrl,
  getEffectiveVmVersion,
  getPluginApiBaseUrl,
  getSkillApiBaseUrl,
  getTambloRegistrationBaseUrl,
  getUpgradeQueryUrl,
  readAppMarketplaceApiBaseUrl,
} from './service-urls.ts';

function endpointsWith(
  variables: Record<string, string> = {},
  log = silentLogger,
): ServiceEndpoints {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  return new ServiceEndpoints({
    profile,
    readDeviceEnvironment: () => variables,
    processEnvironment: {},
    log,
  });
}

test.each([
  ['https://API.example:443/', 'https://api.example'],
  ['https://api.example/?', 'https://api.example'],
])('%s is an origin', (address, origin) => {
  expect(normalizeNuvikWorkBaseUrl(address)).toBe(origin);
});

test.each([
  ['api.example', 'NUVIKWORK_BASE_URL must be a valid HTTP URL'],
  ['ftp://api.example', 'NUVIKWORK_BASE_URL must be a valid HTTP URL'],
  ['http://api.example', 'NUVIKWORK_BASE_URL must use HTTPS'],
  ['https://a:b@api.example', 'NUVIKWORK_BASE_URL cannot include credentials, query, or fragment'],
  ['https://api.example/v1', 'NUVIKWORK_BASE_URL must be an origin without a path'],
])('%s is refused, without falling back to another source', (address, message) => {
  expect(() => endpointsWith({ NUVIKWORK_BASE_URL: address }).resolveBaseUrl()).toThrow(message);
});

test('the device comes before the profile, and each deployment has its own services', () => {
  const { test: daily } = profileDefinition.static.endpoints.deploymentServices!;
  expect(endpointsWith().resolveBaseUrl()).toBe('https://account.nuvikwork.test');
  const device = { DOVRI_ENV: 'test', NUVIKWORK_BASE_URL: 'https://own.example' };
  expect(endpointsWith(device).resolveBaseUrl()).toBe('https://own.example');
  expect(endpointsWith({ DOVRI_ENV: 'test' }).resolveBaseUrl()).toBe(daily?.apiBaseUrl);
  expect(endpointsWith({ DOVRI_ENV: 'test' }).getDeploymentServices()).toEqual(daily);
});

test('the development deployment works with the origin of this device only', () => {
  const development = endpointsWith({
    DOVRI_ENV: 'dev',
    NUVIKWORK_BASE_URL: 'https://ignored.example',
    NUVIKWORK_DEVELOPMENT_BASE_URL: 'https://localhost:8443',
  });
  expect(development.resolveBaseUrl()).toBe('https://localhost:8443');
  expect(development.getDeploymentServices()?.apiBaseUrl).toBe('https://localhost:8443');
  expect(development.getBrowserLoginDeployment()?.origin).toBe('https://localhost:8443');
  expect(resolveWebsiteDomain(development)).toBe('localhost:8443');
  const unbound = endpointsWith({ DOVRI_ENV: 'dev' });
  const message = 'Development main service origin is not configured';
  expect(() => unbound.resolveBaseUrl()).toThrow(message);
  expect(() => unbound.getDeploymentServices()).toThrow(message);
});

test('a deployment stays the same while the application runs, and an unknown one is reported', () => {
  const variables = { DOVRI_ENV: 'tset' };
  const log = { ...silentLogger, warn: vi.fn<(message: string) => void>() };
  const endpoints = endpointsWith(variables, log);
  expect(endpoints.getDeploymentEnvironment()).toBe('production');
  expect(log.warn).toHaveBeenCalledOnce();
  variables.DOVRI_ENV = 'test';
  expect(endpoints.resolveBaseUrl()).toBe('https://account.nuvikwork.test');
});

test('API requests follow the session origin, and the website does not', () => {
  const endpoints = endpointsWith();
  const changed = vi.fn<() => void>();
  endpoints.onSessionOriginChange(changed);
  endpoints.setSessionOriginOverride('https://session.example:8443/a');
  endpoints.setSessionOriginOverride('https://session.example:8443/b');
  expect(changed).toHaveBeenCalledOnce();
  expect(endpoints.getOpenApiBaseOverride()).toBe('https://session.example:8443');
  expect(getSkillApiBaseUrl(endpoints)).toBe('https://session.example:8443/mind');
  expect(resolveWebsiteDomain(endpoints)).toBe('account.nuvikwork.test');
  endpoints.setSessionOriginOverride(undefined);
  expect(getSkillApiBaseUrl(endpoints)).toBe('https://api.nuvikwork.test/mind');
});

test('a session of the premium edition does not get the direct origins', () => {
  const endpoints = endpointsWith({ DOVRI_ENV: 'test' });
  endpoints.setSessionOriginOverride('https://premium.example', { isPremium: true });
  expect(Object.keys(endpoints.getDeploymentServices() ?? {})).toEqual([
    'configServiceBaseUrl',
    'gatewaySdkEnvironment',
    'voiceSyncEnvironment',
  ]);
});

test('a custom domain applies, and an invalid one is ignored', () => {
  const endpoints = endpointsWith();
  endpoints.initializeCustomDomain(' HTTPS://Acme.work.nuvikwork.test/path?a ');
  expect(resolveOpenApiDomain(endpoints)).toBe('acme-api.work.nuvikwork.test');
  endpoints.initializeCustomDomain('acme.example');
  expect(resolveOpenApiDomain(endpoints)).toBe('api.nuvikwork.test');
});

test.each([
  ['', '域名必须以 .work.nuvikwork.test 结尾'],
  ['ftp://acme.work.nuvikwork.test', '接入域名仅支持 http 或 https 链接'],
  ['a b', '接入地址格式不正确'],
  [
    '-acme.work.nuvikwork.test',
    '域名前缀 "-acme" 格式不合法，仅允许小写字母、数字和连字符，且不能以连字符开头或结尾',
  ],
])('explains what is wrong with the custom domain "%s"', (input, message) => {
  expect(() => parseAndValidateCustomDomain(input)).toThrow(message);
});

test.each([
  ['production', 'https://models.nuvikwork.test'],
  ['test', 'https://models.test.nuvikwork.test'],
  ['staging', 'https://models.staging.nuvikwork.test'],
  ['dev', 'https://localhost:8443'],
])('"%s" has its own model gateway, also in a premium session', (environment, origin) => {
  const endpoints = endpointsWith({
    DOVRI_ENV: environment,
    NUVIKWORK_DEVELOPMENT_BASE_URL: 'https://localhost:8443',
  });
  expect(endpoints.getModelCatalogEndpoint().origin).toBe(origin);
  endpoints.setSessionOriginOverride('https://premium.example', { isPremium: true });
  expect(endpoints.getModelCatalogEndpoint().origin).toBe(origin);
});

test('a development stack replaces the domains and is logged once', () => {
  const log = { ...silentLogger, warn: vi.fn<(message: string) => void>() };
  const endpoints = endpointsWith({ DOVRI_DEV_STACK: 'stack.example' }, log);
  expect(getSkillApiBaseUrl(endpoints)).toBe('https://stack.example/mind');
  expect(isDevStackDomain(resolveOpenApiDomain(endpoints), endpoints)).toBe(true);
  expect(log.warn).toHaveBeenCalledOnce();
});

test.each<[Record<string, string>, (endpoints: ServiceEndpoints) => string, string]>([
  [{}, getTambloRegistrationBaseUrl, 'https://api.tamblo.test'],
  [{ DOVRI_ENV: 'staging' }, getTambloRegistrationBaseUrl, 'https://api.staging.tamblo.test'],
  [
    { DOVRI_ENV: 'test', DEVIZOVEV_CONNECT_TAMBLO_PRE: 'false' },
    getTambloRegistrationBaseUrl,
    'https://api.tamblo.test',
  ],
  [{ SKILL_API_BASE_URL: 'https://own.example' }, getPluginApiBaseUrl, 'https://own.example'],
  [{ DOVRI_ENV: 'test' }, getUpgradeQueryUrl, 'https://upgrade.staging.nuvikwork.test/v1/query'],
])('resolves a service URL with %j', (variables, resolve, url) => {
  expect(resolve(endpointsWith(variables))).toBe(url);
});

test('an official profile cannot be redirected, except to a valid central upgrade service', () => {
  const endpoints = endpointsWith();
  const central = getCentralUpgradeBaseUrl(endpoints);
  const override = (url: string): void =>
    endpoints.profile.applyRemoteOverride({
      upgrade: { sources: { queryUrl: url, premiumCentralBaseUrl: url } },
    });
  override('https://own.example');
  expect(getUpgradeQueryUrl(endpoints)).not.toContain('own.example');
  expect(getCentralUpgradeBaseUrl(endpoints)).toBe('https://own.example');
  override('http://own.example');
  expect(getCentralUpgradeBaseUrl(endpoints)).toBe(central);
});

test('the marketplace override is read once', () => {
  const variables = { NUVIKWORK_NKAPP_MARKETPLACE_API_BASE_URL: '' };
  const endpoints = endpointsWith(variables);
  const packaged = readAppMarketplaceApiBaseUrl(endpoints);
  variables.NUVIKWORK_NKAPP_MARKETPLACE_API_BASE_URL = 'https://own.example';
  expect(readAppMarketplaceApiBaseUrl(endpoints)).toBe(packaged);
  expect(readAppMarketplaceApiBaseUrl(endpointsWith(variables))).toBe('https://own.example');
});

test.each([
  [{ version: ' 2 ', baseVersion: '1', baseClientBuild: 'b' }, '2'],
  [{ version: '2', baseVersion: '1', baseClientBuild: 'older' }, '1'],
  [{ version: 2, baseVersion: '1', baseClientBuild: 'b' }, '1'],
  [null, '1'],
])('the VM override %j gives version %s', (override, version) => {
  expect(getEffectiveVmVersion(override, { builtInVersion: '1', clientBuildId: 'b' })).toBe(
    version,
  );
});
