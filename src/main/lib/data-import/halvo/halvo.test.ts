import { mkdirSync, renameSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { BUILTIN_MIGRATION_SOURCES } from '#shared/profile/plugin-kinds/migration-source.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { HalvoSource } from '../sources/source-paths.ts';
import { createHalvoData, HalvoData, halvoLine } from '../test/halvo-data.ts';
import { filesOf, readSource, textsOf } from '../test/read-source.ts';
import { createHalvoStrategy } from './halvo-strategy.ts';
import { decodeHalvoInlineBadges } from './inline-badges.ts';
import { artifactUriToAbsolutePath } from './presented-artifacts.ts';
import { convertHalvoSchedule } from './recurrence.ts';

const { signal } = new AbortController();
const sourceOf = (id: string) =>
  BUILTIN_MIGRATION_SOURCES.find((each) => each.id === id) as HalvoSource;

async function open(home: string, id = 'halvo') {
  const strategy = createHalvoStrategy({ home, applicationData: home });
  return (await strategy.open(sourceOf(id), signal))!;
}

test('reads tasks, schedules and runs, and says what is missing', async () => {
  const home = temporaryDirectory();
  createHalvoData(home);
  const source = await open(home);
  const { chats, tasks, runs, issues, workspaces } = await readSource(source);
  expect(Object.keys(chats)).toHaveLength(15);
  expect(textsOf(chats.twice!)).toEqual(['the longer one wins']);
  expect(textsOf(chats.torn!)).toEqual(['你好']);
  expect(textsOf(chats['no-transcript']!)).toEqual([]);
  expect(chats['session-1-0']!.name).toMatch(/^@report\.docx /);
  expect(filesOf(chats['session-1-0']!)).toEqual(['report.md']);
  const placements = Object.values(workspaces).map(({ placement, name }) => [name, placement.kind]);
  expect(placements).toContainEqual(['Documents', 'external']);
  expect(placements).toContainEqual(['gone', 'managed']);
  expect(issues.map(({ code, item }) => `${code} ${path.basename(item)}`).toSorted()).toEqual([
    'SCHEDULE_NOT_CONVERTED broken 汇总',
    'SCHEDULE_NOT_CONVERTED fortnightly 汇总',
    'SCHEDULE_PROMPT_EMPTY broken 汇总',
    'SCHEDULE_VALIDITY_LOST weekly 汇总',
    'TRANSCRIPT_LINES_SKIPPED torn',
    'TRANSCRIPT_MISSING no-transcript',
    'WORKSPACE_MISSING gone',
  ]);
  // What could run at other times than before waits for the user.
  expect(Object.values(tasks).map(({ sourceKey, enabled }) => [sourceKey, enabled])).toEqual([
    ['daily', true],
    ['weekly', false],
    ['fortnightly', false],
    ['once', true],
    ['broken', false],
  ]);
  expect(tasks.fortnightly!.description).toContain('FREQ=WEEKLY;INTERVAL=2;BYDAY=MO');
  expect(runs['run-once']).toMatchObject({ status: 'error', taskSourceKey: 'once' });
  expect(runs['run-daily']).toMatchObject({ status: 'ok', error: null });
  const again = await readSource(source, { imported: Object.keys(chats) });
  expect(again.chats).toEqual({});
  expect(
    Object.keys((await readSource(source, { selection: { mode: 'time', range: 'week' } })).chats),
  ).toEqual([]);
});

test('leaves out a conversation that is too large or unreadable, and brings the others', async () => {
  const home = temporaryDirectory();
  const data = new HalvoData(home);
  data.addSession({ id: 'good' }, ['Hello', 'Hi']);
  data.addSession({ id: 'huge' }, ['Hello']);
  data.addSession({ id: 'link' });
  data.addSession({ id: 'run', title: null }, ['One\n\ntwo @[file:a.txt]']);
  const metadata = JSON.stringify({ session_id: 'run' });
  data.add('automations', { id: 'a', prompt: 'Go', rrule: 'FREQ=HOURLY', status: 'active' });
  data.add('automation_runs', {
    thread_id: 'r',
    automation_id: 'a',
    metadata,
    run_at: 1_767_603_600,
  });
  data.close();
  const projects = path.join(data.root, 'projects/p');
  truncateSync(path.join(projects, 'huge.jsonl'), 300 * 1024 ** 2);
  symlinkSync('/etc/passwd', path.join(projects, 'link.jsonl'));
  const { chats, issues, runs } = await readSource(await open(home));
  expect(Object.keys(chats)).toEqual(['good', 'link', 'run']);
  expect(textsOf(chats.link!)).toEqual([]);
  expect(chats.run).toMatchObject({ name: 'One two @a.txt', isScheduledRun: true });
  expect(runs.r).toMatchObject({ chatSourceKey: 'run', runAt: 1_767_603_600_000 });
  expect(issues.map(({ code }) => code)).toEqual(['CONVERSATION_TOO_LARGE', 'TRANSCRIPT_MISSING']);
  // Without its database, Halvo still has the conversations.
  truncateSync(data.databaseFile, 3000);
  const rescued = await readSource(await open(home));
  expect(rescued.issues.map(({ code }) => code)).toEqual([
    'DATABASE_DAMAGED',
    'CONVERSATION_TOO_LARGE',
  ]);
  expect(Object.values(rescued.chats).map(({ name }) => name)).toEqual(['Hello', 'One two @a.txt']);
});

test('damaged records cost only themselves, and no order', async () => {
  const home = temporaryDirectory();
  const data = new HalvoData(home);
  const [one, two, three] = ['one', 'two', 'three'].map((text) => halvoLine('user', text));
  data.addSession({ id: 'odd' }, [
    one!,
    { ...two, timestamp: undefined },
    { ...three, timestamp: 1e20 },
  ]);
  data.addSession({ id: 'zero\0byte', cwd: 'a\0b' });
  data.close();
  const projects = path.join(data.root, 'projects');
  const { chats } = await readSource(await open(home));
  expect(Object.keys(chats)).toEqual(['odd']);
  expect(textsOf(chats.odd!)).toEqual(['one', 'two', 'three']);
  const times = chats.odd!.messages.map(({ createdAt }) => createdAt);
  expect(new Set(times)).toEqual(new Set([one!.timestamp]));

  // As long as the transcripts cannot be looked for, the tasks wait for a later import.
  renameSync(projects, `${projects}-old`);
  symlinkSync(projects, projects);
  const unreadable = await readSource(await open(home));
  expect(unreadable.chats).toEqual({});
  expect(unreadable.issues).toMatchObject([{ code: 'TRANSCRIPT_UNREADABLE', item: 'odd' }]);
});

test('copies Halvo’s own workspaces with the files that were handed over, and no others', async () => {
  const home = temporaryDirectory();
  const data = new HalvoData(home);
  const first = data.write('Downloads/a/plan.md', 'first');
  const second = data.write('Downloads/b/plan.md', 'second');
  data.write('Halvo/w/notes.md', '');
  mkdirSync(path.join(home, 'Documents'));
  symlinkSync(path.join(home, 'Documents'), path.join(home, 'Halvo/linked'));
  const cwd = path.join(home, 'Halvo/w');
  data.addSession({ id: 's', cwd }, ['Hello', 'Done']);
  data.addSession({ id: 'linked', cwd: path.join(home, 'Halvo/linked') }, ['Hello', 'Done']);
  const key = data.write('.ssh/id_ed25519', 'secret');
  const uris = [
    key,
    first,
    `file://${second}`,
    path.join(cwd, 'notes.md'),
    path.join(cwd, 'gone.md'),
  ];
  data.addArtifacts(
    's',
    uris.map((uri) => ({ uri })),
  );
  data.addArtifacts('linked', [{ uri: first }]);
  data.close();
  const { workspaces, chats, issues } = await readSource(await open(home));
  const { placement } = workspaces[chats.s!.workspaceSourceKey]!;
  const files = placement.kind === 'managed' ? placement.manifest!.files : [];
  const copied = files.map(({ relativePath }) => relativePath).toSorted();
  expect(copied).toEqual([expect.stringMatching(/^[\da-f]{10}-plan\.md$/), 'notes.md', 'plan.md']);
  expect(filesOf(chats.s!)).toEqual(['plan.md', copied[0], 'notes.md']);
  // A link into the user's own folder must not copy that.
  expect(workspaces[chats.linked!.workspaceSourceKey]!.placement.kind).toBe('external');
  expect(issues.map(({ code }) => code)).toEqual([
    'ARTIFACT_MISSING',
    'ARTIFACT_MISSING',
    'ARTIFACT_OUTSIDE_WORKSPACE',
  ]);
});

test('finds the folder of an edition, also one that it shares with the standard edition', async () => {
  const home = temporaryDirectory();
  const strategy = createHalvoStrategy({ home, applicationData: home });
  const isInstalled = (id: string) => strategy.isInstalled(sourceOf(id));
  expect(await strategy.open(sourceOf('halvo'), signal)).toBeNull();
  const data = new HalvoData(home);
  data.addSession({ id: 's' }, ['Hello']);
  data.close();
  expect([await isInstalled('halvo'), await isInstalled('didarAz')]).toEqual([true, false]);
  mkdirSync(path.join(home, 'Halvo AI'));
  const shared = await open(home, 'didarAz');
  expect(shared.sourceInstance).toBe((await open(home)).sourceInstance);
  expect((await readSource(shared)).issues.map(({ code }) => code)).toEqual([
    'FALLBACK_DATA_ROOT_SELECTED',
    'SOURCE_ATTRIBUTION_INFERRED',
  ]);
  const own = new HalvoData(home, '.halvo-ai');
  own.close();
  writeFileSync(path.join(own.root, '.migrated-from'), '.halvo');
  expect((await readSource(await open(home, 'didarAz'))).issues).toMatchObject([
    { code: 'STALE_DATA_ROOT_SKIPPED', item: data.root },
  ]);
});

test('converts recurrence rules that mean the same here, and no others', () => {
  const convert = (rrule: string) => {
    const source = { scheduleType: 'recurring', rrule, scheduledAt: null };
    const { schedule, unresolvedSource } = convertHalvoSchedule(source, 'Asia/Shanghai');
    return unresolvedSource === null && schedule.kind === 'cron' ? schedule.expr : null;
  };
  const rules: Record<string, string | null> = {
    'FREQ=DAILY;BYHOUR=9;BYMINUTE=30': '30 9 * * *',
    'freq=weekly;BYDAY=mo,FR;BYHOUR=17;INTERVAL=1;': '0 17 * * 1,5',
    'FREQ=MONTHLY;BYMONTHDAY=1,15;BYHOUR=8': '0 8 1,15 * *',
    'FREQ=HOURLY;BYMINUTE=0,30': '0,30 * * * *',
    'FREQ=DAILY': null,
    'FREQ=WEEKLY;BYHOUR=9': null,
    'FREQ=MONTHLY;BYDAY=2MO;BYHOUR=9': null,
    'FREQ=MONTHLY;BYMONTHDAY=13;BYDAY=FR;BYHOUR=9': null,
    'FREQ=DAILY;INTERVAL=2;BYHOUR=9': null,
    'FREQ=DAILY;BYHOUR=24': null,
    'FREQ=DAILY;BYHOUR=9;COUNT=3': null,
    'FREQ=YEARLY;BYHOUR=9': null,
    'BYHOUR=9': null,
    '=DAILY': null,
  };
  expect(Object.fromEntries(Object.keys(rules).map((rule) => [rule, convert(rule)]))).toEqual(
    rules,
  );
  const once = {
    scheduleType: 'Once',
    rrule: 'FREQ=DAILY;BYHOUR=9',
    scheduledAt: ' 2099-01-15T08:30:00Z ',
  };
  expect(convertHalvoSchedule(once)).toEqual({
    schedule: { kind: 'at', at: '2099-01-15T08:30:00Z' },
    unresolvedSource: null,
  });
  expect(convertHalvoSchedule({ ...once, scheduledAt: 'soon' }).unresolvedSource).toBe('soon');
});

test('shows references as users know them', () => {
  const texts: Record<string, string> = {
    'See @[file:季度 报告.docx], @[Plan] and @[skill:].':
      'See @季度 报告.docx, @Plan and @[skill:].',
    'a@[file:b] @张伟 @[file:open': 'a@[file:b] @张伟 @[file:open',
    '@share-html:https://x.example/a.html?id=1看@[file:b]': '@https://x.example/a.html?id=1看@b',
  };
  for (const [text, shown] of Object.entries(texts)) {
    expect(decodeHalvoInlineBadges(text)).toBe(shown);
  }
  expect(artifactUriToAbsolutePath('file:///C:/a%20b/c.md', 'win32')).toBe(String.raw`C:\a b\c.md`);
  expect(artifactUriToAbsolutePath('https://x.example/c.md')).toBeNull();
});
