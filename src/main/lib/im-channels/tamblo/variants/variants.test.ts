import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { createTambloApiRequest } from '../api/requests.ts';
import { readTambloConfig } from '../channel-config.ts';
import { startTamblo } from '../test/start-stand-in.ts';
import { corpTambloRuntimeOptions } from './corp-start-guard.ts';
import { resolveTambloGlobalEnvironment } from './global-environment.ts';

const keys = ['ApiBaseUrl', 'OapiBaseUrl', 'StreamGatewayUrl', 'OpenPlatformUrl'];

it('takes the addresses of the international edition from the profile', () => {
  const readProfile = (key: string) => ` https://${key.toLowerCase()}.example/ `;
  const resolve = (mode?: string) =>
    resolveTambloGlobalEnvironment({ readVariable: () => mode, readProfile });
  const { registrationBaseUrl, endpoints } = resolve('TRUE');
  expect(registrationBaseUrl).toBe('https://tambloglobalregistrationbaseurl.example');
  expect(endpoints.apiBaseUrl).toBe('https://tambloglobalapibaseurl.example');
  const preRelease = resolve('true');
  expect(preRelease.registrationBaseUrl).toContain('tambloglobalregistrationprebaseurl');
  expect(preRelease.endpoints.apiBaseUrl).toContain('tambloglobalpreapibaseurl');
});

it.each([
  ['true', 'TAMBLO_PRE_ENDPOINTS_INCOMPLETE'],
  [undefined, 'TAMBLO_ENDPOINTS_INCOMPLETE'],
])('requires every address (pre-release: %s)', (mode, code) => {
  for (const missing of keys) {
    const readProfile = (key: string) => (key.endsWith(missing) ? '' : 'https://a.example');
    const sources = { readVariable: () => mode, readProfile };
    expect(() => resolveTambloGlobalEnvironment(sources)).toThrow(code);
  }
});

it.each([
  ['org-harbour', 'corp-harbour-logistics', null],
  ['org-harbour', 'corp-elsewhere', 'CORP_TAMBLO_ROBOT_NOT_IN_BRAND'],
  ['org-other', 'corp-harbour', 'CORP_TAMBLO_BRAND_NOT_RESOLVED'],
  [null, 'corp-harbour', 'CORP_TAMBLO_BRAND_NOT_RESOLVED'],
])('lets members of %s start a robot of %s: %s', async (organizationId, corpId, expected) => {
  const tamblo = await startTamblo();
  tamblo.corpId = corpId;
  const config = readTambloConfig(tamblo.config);
  const request = createTambloApiRequest(config.endpoints);
  const ctx = { organizationId, request, log: silentLogger };
  expect(await corpTambloRuntimeOptions.onBeforeStart({ config, ctx })).toBe(expected);
});
