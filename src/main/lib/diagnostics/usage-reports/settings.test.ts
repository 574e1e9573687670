import { expect, it, onTestFinished, vi } from 'vitest';
import { setSetting } from '#main/lib/data/settings/settings.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity } from '#test/identity.ts';
import { readAuditAddress, readReportDestination, usageReportSetting } from './settings.ts';

it('signs in only to the collector that the secrets belong to', () => {
  openTestDatabase();
  onTestFinished(installTestIdentity());
  vi.stubEnv('NUVIKWORK_ANALYTICS_SECRET', 'theirs');
  vi.stubEnv('NUVIKWORK_ANALYTICS_HEADERS', 'x-key=theirs');
  const signedIn = { authorization: 'Bearer theirs', 'x-key': 'theirs' };
  const use = (address: string, isOn = true) => {
    setSetting(usageReportSetting, { isOn, address });
    return readReportDestination();
  };
  expect(use('')).toBeUndefined();
  expect(use('https://own.example')?.headers, 'no other owner').toEqual(signedIn);
  vi.stubEnv('NUVIKWORK_ANALYTICS_URL', 'https://company.example');
  expect(use('')).toEqual({ url: 'https://company.example', headers: signedIn });
  expect(use('https://own.example')).toEqual({ url: 'https://own.example', headers: {} });
  expect(use('https://company.example', false)).toBeUndefined();
});

it('never sends audit records in the clear', () => {
  openTestDatabase();
  AppProfile.bootstrap(profileDefinition);
  onTestFinished(() => AppProfile.resetRuntimeOverride());
  const name = (reportBaseUrl: string) => {
    AppProfile.applyRemoteOverride({ tracking: { sources: { reportBaseUrl } } });
    return readAuditAddress();
  };
  expect(name('https://audit.example')).toBe('https://audit.example');
  expect(name('http://audit.example')).toBeUndefined();
});
