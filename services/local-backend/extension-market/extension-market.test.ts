import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { hubCategoriesPath, hubDetailPath, hubListPath } from '#shared/skill-hub/paths.ts';
import { startTestBackend } from '../test-backend.ts';
import { digestOf, readText } from './package-files.ts';
import { readZip } from './package-store.ts';

interface Item {
  id: string;
  name: string;
  name_cn?: string;
  description: string;
  description_cn?: string;
  download_url: string;
  file_hash: string;
}

test('serves the packages that come with the application and those in its folder', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken } = backend.signIn();
  const read = async (address: string): Promise<{ items: Item[] } & Item> => {
    const headers = { authorization: `Bearer ${accessToken}` };
    return (await backend.fetch(serviceOrigins.api + address, { headers })).json() as never;
  };
  const { items: skills } = await read(hubListPath('skill'));
  const { items: plugins } = await read(hubListPath('plugin'));
  expect(plugins.map(({ id }) => id)).toEqual(['project-planner']);
  expect(skills.length).toBeGreaterThanOrEqual(4);
  for (const item of [...skills, ...plugins]) {
    expect(item).toMatchObject({ description_cn: expect.stringMatching(/\p{sc=Han}/u) });
    const response = await backend.fetch(item.download_url);
    const zip = new Uint8Array(await response.arrayBuffer());
    expect(digestOf(zip)).toBe(item.file_hash);
  }
  const [skill] = skills;
  const response = await backend.fetch(skill!.download_url);
  const files = readZip(new Uint8Array(await response.arrayBuffer()));
  expect(readText(files, 'SKILL.md')).toContain(`name: ${skill!.name}`);

  const categories = await read(`${hubCategoriesPath}?extension_type=plugin`);
  expect(categories.items).toContainEqual(
    expect.objectContaining({ code: 'planning', item_count: 1 }),
  );
  expect(categories.items).toContainEqual(
    expect.objectContaining({ code: 'writing', item_count: 0 }),
  );

  const folder = path.join(path.dirname(backend.addressMapFile), 'market/skills/own');
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'SKILL.md'), '---\nname: own\n---\n');
  expect((await read(hubDetailPath('skill', 'own'))).name).toBe('own');
  writeFileSync(path.join(folder, 'SKILL.md'), '---\nname: renamed\n---\n');
  expect((await read(hubDetailPath('skill', 'own'))).name).toBe('renamed');

  const invalidYaml = '---\nname: own\ndescription: Use it for: sums\n---\n';
  writeFileSync(path.join(folder, 'SKILL.md'), invalidYaml);
  expect((await read(hubListPath('skill'))).items).toContainEqual(
    expect.objectContaining({ id: 'own', description: 'Use it for: sums' }),
  );
  // The YAML library would need minutes for this.
  const crafted = `---\nname: crafted\nlicense: ${'!a '.repeat(70_000)}\n---\n`;
  writeFileSync(path.join(folder, 'SKILL.md'), crafted);
  expect((await read(hubDetailPath('skill', 'own'))).name).toBe('crafted');
  writeFileSync(path.join(folder, 'SKILL.md'), '---\nname: renamed\n---\n');

  // A package of the user takes the place of a shipped one.
  renameSync(folder, path.join(path.dirname(folder), skill!.id));
  expect((await read(hubDetailPath('skill', skill!.id))).name).toBe('renamed');
});

/** Calls a tool of the connector that comes with the project planner. */
async function callWorkdays(name: string, input: object): Promise<unknown> {
  const program = path.resolve('resources/market/plugins/project-planner/server/workdays.mjs');
  const server = spawn(process.execPath, [program], { stdio: ['pipe', 'pipe', 'inherit'] });
  const request = { id: 1, method: 'tools/call', params: { name, arguments: input } };
  server.stdin.end(`${JSON.stringify(request)}\n`);
  const [output] = await Promise.all([text(server.stdout), once(server, 'close')]);
  const { result } = JSON.parse(output) as {
    result: { content: { text: string }[]; structuredContent?: unknown };
  };
  return result.structuredContent ?? result.content[0]!.text;
}

const holidays = ['2026-12-25', '2027-01-01'];

test.each([
  ['add_working_days', { date: '2026-12-24', days: 1, holidays }, { date: '2026-12-28' }],
  ['add_working_days', { date: '2026-12-28', days: -1, holidays }, { date: '2026-12-24' }],
  ['add_working_days', { date: '2026-12-26', days: 1 }, { date: '2026-12-28' }],
  ['count_working_days', { from: '2026-12-24', to: '2027-01-04', holidays }, { workingDays: 6 }],
  [
    'count_working_days',
    { from: '2026-02-30', to: '2026-03-01' },
    '"2026-02-30" is not a date (YYYY-MM-DD)',
  ],
  [
    'schedule',
    {
      start: '2026-12-24',
      tasks: [
        { id: 'a', days: 1, needs: ['b'] },
        { id: 'b', days: 1, needs: ['a'] },
      ],
    },
    'These tasks wait for each other: a → b → a',
  ],
])('the planner calculates with working days: %s %j', async (tool, input, expected) => {
  expect(await callWorkdays(tool, input)).toEqual(expected);
});

test('the planner finds the critical path', async () => {
  const tasks = [
    { id: 'test', days: 2, needs: ['build', 'texts'] },
    { id: 'build', days: 3 },
    { id: 'texts', days: 1 },
  ];
  const deadline = '2027-01-04';
  const plan = await callWorkdays('schedule', { start: '2026-12-24', deadline, holidays, tasks });
  expect(plan).toEqual({
    end: '2026-12-31',
    workingDays: 5,
    criticalPath: ['build', 'test'],
    tasks: [
      { id: 'test', start: '2026-12-30', end: '2026-12-31', slackDays: 0 },
      { id: 'build', start: '2026-12-24', end: '2026-12-29', slackDays: 0 },
      { id: 'texts', start: '2026-12-24', end: '2026-12-24', slackDays: 2 },
    ],
    deadlineMet: true,
    reserveDays: 1,
  });
});

test('a package whose entries share their bytes and declare none is refused', () => {
  const zip = Buffer.from(zipSync({ 100: [new Uint8Array(1_000_000), { level: 0 }] }));
  const start = zip.indexOf('PK\u0001\u0002');
  const end = zip.indexOf('PK\u0005\u0006');
  const entries = Array.from({ length: 150 }, (_, index) => {
    const entry = Buffer.from(zip.subarray(start, end));
    entry.writeUInt32LE(0, 24);
    entry.write(String(100 + index), 46);
    return entry;
  });
  const tail = Buffer.from(zip.subarray(end));
  tail.writeUInt16LE(entries.length, 8);
  const bomb = Buffer.concat([zip.subarray(0, start), ...entries, tail]);
  expect(() => readZip(bomb)).toThrow('too large');
});
