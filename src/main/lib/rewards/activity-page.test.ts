import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import type { ShellWindow } from '#platform/shell/api.ts';
import { createTestShell, type TestShell } from '#platform/shell/test-shell.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import type { ActivityPageEvent } from '#shared/rewards/records.ts';
import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { captureMivatroIdentity } from './activity-identity.ts';
import { showReferralPage } from './activity-page.ts';
import { getMivatroToken } from './activity-token.ts';

vi.setConfig({ testTimeout: 90_000, hookTimeout: 90_000 });

let shell: TestShell;
let account: TestAccount | undefined;

beforeAll(async () => {
  shell = createTestShell(
    'headless',
    { 'index.html': '<!doctype html><title>Page</title>' },
    { readAddressMap: () => account?.backend.addressMap },
  );
  await shell.shell.app.start();
});
afterAll(() => shell.stop());

test('the page of the programme acts for the user until another document takes its place', async () => {
  const folder = temporaryDirectory();
  writeFileSync(path.join(folder, 'marketing.json'), JSON.stringify({ referral: {} }));
  account = await signInTestAccount('local', { folder });
  const { manager } = account;
  const activity = { accounts: () => manager, getApiOrigin: () => serviceOrigins.api };
  const { identity } = captureMivatroIdentity(activity);
  const { guests, windows } = shell.shell;
  const window: ShellWindow = await windows.open({ role: 'workspace', address: '/index.html' });
  let guest: Guest | undefined;
  onTestFinished(guests.onOpened((opened) => void (guest = opened)));
  const ended = new AbortController();
  const entry = `${featureOrigins.activities}/referral`;
  const events: ActivityPageEvent[] = [];
  const opened: string[] = [];
  const shown = (async () => {
    const pages = showReferralPage(
      { identity, entry_url: entry },
      { host: window.page, slot: 'referral' },
      ended.signal,
      {
        guests,
        openExternal: async (url) => void opened.push(url),
        getToken: (frame, session) => getMivatroToken(frame, session, activity, () => undefined),
      },
    );
    for await (const event of pages) events.push(event);
  })();
  await eventually(() => events).toEqual([{ type: 'loaded' }]);
  const page = guest!;
  const readLink = () => page.evaluate('document.querySelector("#link").value');
  await eventually(readLink).toMatch(/^https:\/\/activities\.nuvikwork\.test\/join\/\w{8}$/);

  const parameters = { prompt: 'Make slides' };
  await page.evaluate(
    `nuvikworkActivity.request('startTask', ${JSON.stringify(parameters)}).then(() => true)`,
  );
  await eventually(() => events.at(-1)).toEqual({ type: 'start-task', parameters });
  await page.load('https://docs.tamblo.test/').catch(() => {});
  expect(page.address).toBe(entry);
  expect(opened).toEqual([]);
  await page.reload();
  await eventually(readLink).toContain('/join/');
  expect(events.filter(({ type }) => type === 'unavailable')).toEqual([]);

  await page.load(`${entry}?again`);
  const readStatus = () => page.evaluate('document.querySelector("#status").textContent');
  await eventually(readStatus).toContain('Mivatro session changed');
  ended.abort();
  await shown;
  expect(page.isClosed).toBe(true);
});
