import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { effectiveWorkbenchesPath, type WorkbenchPageAnswer } from '#shared/workbenches/market.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { findShippedPackages } from '../extension-market/package-store.ts';
import { startTestBackend } from '../test-backend.ts';

test('the market lists the packages of both folders in pages, and serves each under its digest', async () => {
  const folder = temporaryDirectory();
  const own = path.join(folder, 'workbenches/glossary');
  mkdirSync(own, { recursive: true });
  const manifest = { id: 'com.example.glossary', name: 'Glossary', version: '2.0.0' };
  writeFileSync(path.join(own, 'manifest.json'), JSON.stringify(manifest));
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const list = async (page: number): Promise<WorkbenchPageAnswer> => {
    const query = `pagination.current_page=${page}&pagination.page_size=1`;
    const url = `${serviceOrigins.api}${effectiveWorkbenchesPath}?${query}`;
    const headers = { authorization: `Bearer ${accessToken}` };
    return (await (await backend.fetch(url, { headers })).json()) as WorkbenchPageAnswer;
  };
  const pages = [await list(1), await list(2)];
  expect(pages.flatMap(({ workbenches }) => workbenches)).toMatchObject([
    { ...manifest, isOfficial: false },
    { id: 'com.nuvikwork.meeting-times', isOfficial: true },
  ]);
  expect(pages[1]?.page).toMatchObject({ current_page: 2, total_size: 2, last_page: 2 });
  const { downloadUrl = '', fileSize } = pages[0]!.workbenches[0]!;
  const archive = await (await backend.fetch(downloadUrl)).arrayBuffer();
  expect(archive.byteLength).toBe(fileSize);
  const answer = await backend.fetch(downloadUrl.replace(/\w{5}\.zip$/, 'other.zip'));
  expect(answer.status).toBe(404);
});

interface Tool {
  name: string;
  run: (input: object) => Promise<{ times: { start: string; outside: string[] }[] }>;
}

/** Starts the shipped workbench over records in memory. */
async function startMeetingTimes(): Promise<Record<string, Tool['run']>> {
  const file = path.join(findShippedPackages('workbenches'), 'meeting-times/dist/workbench.mjs');
  const { workbench } = (await import(pathToFileURL(file).href)) as {
    workbench: { ensureRuntime: (host: object) => Promise<void> };
  };
  const records = new Map<string, unknown>();
  const tools: Record<string, Tool['run']> = {};
  await workbench.ensureRuntime({
    registerTool: ({ name, run }: Tool) => void (tools[name] = run),
    registerAppMessageHandler() {},
    data: {
      read: async (key: string) => records.get(key),
      async update(key: string, change: (value: unknown) => unknown) {
        records.set(key, change(records.get(key)));
        return records.get(key);
      },
    },
  });
  return tools;
}

test('meeting times follow the clocks of everybody, also when only some have summer time', async () => {
  const { save_people: save, find_meeting_times: find } = await startMeetingTimes();
  const people = [
    { name: 'Ana', timeZone: 'Europe/Berlin' },
    { name: 'Joe', timeZone: 'America/New_York' },
  ];
  await save!({ people });
  // New York changes its clocks two weeks before Berlin.
  const findFirst = async (firstDay: string, names?: string[]) =>
    (await find!({ firstDay, days: 1, names })).times[0];
  expect(await findFirst('2027-03-10')).toMatchObject({ start: '2027-03-10T14:00:00.000Z' });
  expect(await findFirst('2027-03-17')).toMatchObject({ start: '2027-03-17T13:00:00.000Z' });
  expect(await findFirst('2027-03-13')).toBeUndefined();

  await save!({ people: [{ name: 'Li', timeZone: 'Asia/Shanghai', from: '10:00', to: '18:00' }] });
  expect(await findFirst('2027-03-10', ['li', 'Joe'])).toMatchObject({ outside: ['Joe', 'Li'] });
  await expect(find!({ firstDay: '2027-03-10', names: ['Bo'] })).rejects.toThrow('Not on the list');
  const unknown = save!({ people: [{ name: 'Bo', timeZone: 'Mars' }] });
  await expect(unknown).rejects.toThrow('Unknown time zone');
});
