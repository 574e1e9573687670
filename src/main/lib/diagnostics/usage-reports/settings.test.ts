import { expect, it, vi } from 'vitest';
import { setSetting } from '#main/lib/data/settings/settings.ts';
import { openTestDatabase } from '#test/database.ts';
import { readReportDestination, usageReportSetting } from './settings.ts';

it('signs in only to the collector that the secrets belong to', () => {
  openTestDatabase();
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
