import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { normalizeNuvikWorkBaseUrl } from './base-url.ts';
import { parseAndValidateCustomDomain } from './custom-domain.ts';
import { ServiceEndpoints } from './service-endpoints.ts';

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
])('%s is refused, and nothing else is taken in its place', (address, message) => {
  expect(() => endpointsWith({ NUVIKWORK_BASE_URL: address }).resolveBaseUrl()).toThrow(message);
});

test('the device comes before the profile, and each deployment has its own services', () => {
  const { test: daily } = profileDefinition.static.endpoints.deploymentServices!;
  expect(endpointsWith().resolveBaseUrl()).toBe('https://api.nuvikwork.test');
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
  expect(() => endpointsWith({ DOVRI_ENV: 'dev' }).resolveBaseUrl()).toThrow(
    'Development main service origin is not configured',
  );
});

test('a deployment stays the same while the application runs, and an unknown one is reported', () => {
  const variables = { DOVRI_ENV: 'tset' };
  const log = { ...silentLogger, warn: vi.fn<(message: string) => void>() };
  const endpoints = endpointsWith(variables, log);
  expect(endpoints.getDeploymentEnvironment()).toBe('production');
  expect(log.warn).toHaveBeenCalledOnce();
  variables.DOVRI_ENV = 'test';
  expect(endpoints.resolveBaseUrl()).toBe('https://api.nuvikwork.test');
});

test('requests follow the session, pages for people do not', () => {
  const endpoints = endpointsWith();
  const changed = vi.fn<() => void>();
  endpoints.onSessionOriginChange(changed);
  endpoints.setSessionOriginOverride('https://session.example/a');
  endpoints.setSessionOriginOverride('https://session.example/b');
  expect(changed).toHaveBeenCalledOnce();
  expect(endpoints.getOpenApiBaseOverride()).toBe('https://session.example');
  expect(endpoints.getSkillApiBaseUrl()).toBe('https://session.example/mind');
  expect(endpoints.resolveWebsiteDomain()).toBe('account.nuvikwork.test');
  endpoints.setSessionOriginOverride(undefined);
  expect(endpoints.getSkillApiBaseUrl()).toBe('https://api.nuvikwork.test/mind');
});

test('a session of the premium edition does not learn of the direct services', () => {
  const endpoints = endpointsWith({ DOVRI_ENV: 'test' });
  endpoints.setSessionOriginOverride('https://premium.example', { isPremium: true });
  expect(Object.keys(endpoints.getDeploymentServices() ?? {})).toEqual([
    'configServiceBaseUrl',
    'gatewaySdkEnvironment',
    'voiceSyncEnvironment',
  ]);
});

test('an organisation may use a name of its own; a bad setting changes nothing', () => {
  const endpoints = endpointsWith();
  endpoints.initializeCustomDomain(' HTTPS://Acme.work.nuvikwork.test/path?a ');
  expect(endpoints.resolveOpenApiDomain()).toBe('acme-api.work.nuvikwork.test');
  endpoints.initializeCustomDomain('acme.example');
  expect(endpoints.resolveOpenApiDomain()).toBe('api.nuvikwork.test');
});

test.each([
  ['', '域名必须以 .work.nuvikwork.test 结尾'],
  ['ftp://acme.work.nuvikwork.test', '接入域名仅支持 http 或 https 链接'],
  ['a b', '接入地址格式不正确'],
  [
    '-acme.work.nuvikwork.test',
    '域名前缀 "-acme" 格式不合法，仅允许小写字母、数字和连字符，且不能以连字符开头或结尾',
  ],
])('tells the person what is wrong with "%s"', (input, message) => {
  expect(() => parseAndValidateCustomDomain(input)).toThrow(message);
});
