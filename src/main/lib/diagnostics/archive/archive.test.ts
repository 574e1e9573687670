import {
  existsSync,
  mkdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { expect, it } from 'vitest';
import { plantedSecrets } from '#test/planted-secrets.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CollectorConfiguration } from './collector-configuration.ts';
import { archivePendingCrashDumps, sanitizeNodeReport } from './crash-dumps.ts';
import { DiagnosticCollector, type DiagnosticSources } from './diagnostic-collector.ts';
import { sanitizeHarnessLog } from './engine-logs.ts';
import { readSourceFile } from './source-files.ts';
import type { DiagnosticArchiveOptions } from './types.ts';
import { generateDiagnosticArchive } from './zip-archive.ts';

const launchId = '2026-01-03T10-00-00-000Z-1';
const secretLines = plantedSecrets.map(({ text }) => text).join('\n\n');

/** Creates files from their paths and contents. */
function createTree(files: Record<string, string | Buffer>): string {
  const root = temporaryDirectory();
  for (const [name, content] of Object.entries(files)) {
    const file = path.join(root, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  return root;
}

async function collect(
  root: string,
  options: Partial<DiagnosticArchiveOptions> & { listOnly?: boolean } = {},
  {
    configuration = {} as Partial<CollectorConfiguration>,
    ...sources
  }: Partial<DiagnosticSources> & {
    configuration?: Partial<CollectorConfiguration>;
  } = {},
) {
  const workDir = path.join(root, 'project');
  const collector = new DiagnosticCollector(
    { description: '', workDir, ...options },
    {
      userData: path.join(root, 'user'),
      agentHome: path.join(root, 'home'),
      appData: path.join(root, 'home/identity/app-data'),
      isOwnTask: (chatId) => chatId === 'own',
      launchId,
      userDataLogs: [path.join(root, 'tmp/devizovev-userdata-diagnostics.log')],
      getMachineId: () => 'machine',
      readTraceDiagnostics: async (sessionId) => ({ sessionId, note: secretLines }),
      readTrajectory: async (subChatId) => [{ subChatId, error: secretLines }],
      readDeliveries: async () => [],
      readCollaboration: () => undefined,
      readRemoteConnections: () => null,
      network: {
        getState: () => ({ proxy: 'http://me:secret-of-proxy@proxy.example' }),
        getAttempts: () => [{ n: 3 }],
        getStreamEvents: () => [],
        getRuntimeEvents: () => [{ error: secretLines }],
        getProbes: () => [],
        generateReport: () => Promise.reject(new Error('no routes')),
      },
      ...sources,
    },
    configuration,
  );
  await collector.collect();
  const { contents } = collector;
  const files = unzipSync(await generateDiagnosticArchive(contents.entries));
  const texts = Object.entries(files).map(([name, content]) => [name, strFromU8(content)] as const);
  const entries = new Map(texts);
  const metadata = JSON.parse(entries.get('metadata.json') ?? '{}') as Record<string, unknown>;
  return { contents, entries, names: [...entries.keys()], metadata };
}

it('packs logs, settings and state without any of the planted secrets', async () => {
  const settings = JSON.stringify(
    Object.fromEntries(plantedSecrets.map(({ kind, text }) => [kind, text])),
  );
  const report = {
    header: { commandLine: ['x', '--k'] },
    environmentVariables: { A: secretLines },
  };
  const root = createTree({
    [`user/logs/${launchId}/main.log`]: `kept line\n${secretLines}\n`,
    'user/logs/2026-01-02T10-00-00-000Z-1/renderer.log': secretLines,
    'user/logs/updater/2026-01-02/launcher.log': secretLines,
    'user/fatal-artifacts/node-reports/report.1.json': JSON.stringify({
      ...report,
      workers: [report],
      javascriptStack: { message: secretLines },
    }),
    'user/fatal-artifacts/node-reports/report.2.json': '{"environmentVariables":{"A":"hunter2',
    'user/fatal-artifacts/crash-dumps/a.dmp': Buffer.from([0, 1, 2]),
    'tmp/devizovev-userdata-diagnostics.log': `{"event":"x"}\n`,
    'home/identity/app-data/com.example/logs/2025-01-02.3.jsonl': `${JSON.stringify({ text: secretLines })}\n`,
    'home/identity/app-data/com.example/logs/app.jsonl': '{}',
    'home/.harness/opencode/opencode/log/opencode.log': `level=INFO run=662f81e6 message=init\n${secretLines}\n`,
    'home/.harness/vudivadaz/config/own/home/log/run.log': 'own task',
    'home/.harness/vudivadaz/config/other/home/log/run.log': 'task of another account',
    'project/.dovri/settings.json': settings,
    'project/.dovri/settings.local.json': '// A comment\n{"env":{"HARMLESS_NAME":"hunter2"}}',
    'extra/notes/a.txt': secretLines,
    'extra/notes/database': Buffer.from('SQLite\0 password=hunter2'),
  });
  const { entries, names, metadata, contents } = await collect(root, {
    sessionId: 's1',
    includePaths: [{ path: path.join(root, 'extra'), zipPath: 'files' }],
    localConversation: { chatId: 'c1', subChatId: 'sc1' },
    taskDiagnostics: { note: secretLines },
    withCrashDump: true,
  });
  const text = [...entries.values()].join('\n');
  expect(plantedSecrets.filter(({ secret }) => text.includes(secret))).toEqual([]);
  expect(text).not.toMatch(/secret-of-proxy|hunter2|--k|another account/);
  expect(names.toSorted()).toMatchInlineSnapshot(`
    [
      "collaboration/remote-connection-coordination.json",
      "config/project-settings.json",
      "devizovev/root/devizovev-userdata-diagnostics.log",
      "devizovev/runs/2026-01-02T10-00-00-000Z-1/renderer.log",
      "devizovev/runs/2026-01-03T10-00-00-000Z-1/main.log",
      "devizovev/updater/2026-01-02/launcher.log",
      "fatal-artifacts/crash-dumps/a.dmp",
      "fatal-artifacts/inventory.json",
      "fatal-artifacts/node-reports/report.1.json",
      "files/notes/a.txt",
      "harness/opencode/opencode/log/opencode.log",
      "harness/vudivadaz/config/own/home/log/run.log",
      "metadata.json",
      "network/network-state.json",
      "network/probe-results.json",
      "network/recent-attempts.jsonl",
      "network/recent-runtime-events.jsonl",
      "network/recent-streams.jsonl",
      "nuvikwork/apps/com.example/2025-01-02.3.jsonl",
      "session/agent-trace-diagnostics.json",
      "session/agent-trajectory.json",
    ]
  `);
  expect(entries.get(`devizovev/runs/${launchId}/main.log`)).toContain('kept line');
  expect(metadata).toMatchObject({
    session_id: 's1',
    included_run_ids: ['662f81e6'],
    machine_id: 'machine',
    total_files: names.length,
  });
  expect(contents.errors).toMatchInlineSnapshot(`
    [
      "collect network diagnostic report: no routes",
      "skipped files/notes/database (24 bytes): unreadable content",
      "skipped config/project-settings.local.json (48 bytes): unreadable content",
      "skipped fatal-artifacts/node-reports/report.2.json (37 bytes): unreadable content",
    ]
  `);
});

it('follows no links out of a project, the logs or the storage of an engine', async () => {
  const root = createTree({
    'private/settings.json': '{"a":"foreign"}',
    'private/log/x.log': 'foreign',
    'project/.dovri/other': '',
    [`user/logs/${launchId}/main.log`]: 'kept',
    'home/.harness/opencode/opencode/x': '',
  });
  const link = (target: string, place: string): void =>
    symlinkSync(path.join(root, target), path.join(root, place));
  link('private/settings.json', 'project/.dovri/settings.json');
  mkdirSync(path.join(root, 'copy'));
  link('private', 'copy/.dovri');
  link('private/log/x.log', `user/logs/${launchId}/x.log`);
  link('private/log', 'home/.harness/opencode/opencode/log');
  const originalWorkDir = path.join(root, 'copy');
  const { entries, contents } = await collect(root, { originalWorkDir });
  expect([...entries.values()].join('\n')).not.toContain('foreign');
  expect(contents.errors.filter((error) => error.includes('link'))).toEqual([
    `skipped devizovev/runs/${launchId}/x.log (0 bytes): symbolic link`,
    'skipped config/project-settings.json (0 bytes): symbolic link',
    'skipped config/project-settings.json (0 bytes): symbolic link',
    'skipped config/project-settings.local.json (0 bytes): symbolic link',
    expect.stringMatching(/^skipped harness.opencode.opencode.log .*: harness log symbolic link$/),
  ]);
});

it('reads nothing through a folder that became a link after it was checked', async () => {
  const root = createTree({ 'private/settings.json': 'foreign', 'project/a': '' });
  const file = path.join(root, 'project/.dovri/settings.json');
  symlinkSync(path.join(root, 'private'), path.dirname(file));
  const read = readSourceFile(file, { maxSize: 0 }, path.join(root, 'project'));
  await expect(read).rejects.toThrow('Not a regular file');
});

it('lists the files that it would pack, each once', async () => {
  const root = createTree({
    [`user/logs/${launchId}/main.log`]: 'a',
    'project/.dovri/settings.json': '{}',
    'user/fatal-artifacts/crash-dumps/a.dmp': 'a',
  });
  const main = path.join(root, 'user/logs', launchId, 'main.log');
  const includePaths = [{ path: main, zipPath: 'again.log' }];
  const options = { listOnly: true, includePaths, withCrashDump: true };
  const { contents, entries } = await collect(root, options);
  expect(entries.size).toBe(0);
  expect(contents.listedFiles).toEqual([
    { sourcePath: main, zipPath: `devizovev/runs/${launchId}/main.log` },
    {
      sourcePath: path.join(root, 'project/.dovri/settings.json'),
      zipPath: 'config/project-settings.json',
    },
    {
      sourcePath: path.join(root, 'user/fatal-artifacts/crash-dumps/a.dmp'),
      zipPath: 'fatal-artifacts/crash-dumps/a.dmp',
    },
  ]);
});

it('keeps whole lines of the start and the end of a log of 2 GB', async () => {
  const root = createTree({ [`user/logs/${launchId}/main.log`]: 'first\nsecond\n' });
  const log = path.join(root, 'user/logs', launchId, 'main.log');
  truncateSync(log, 2 ** 31);
  writeFileSync(log, 'cut\nlast\n', { flag: 'a' });
  const historicalRunLog = { maxSize: 42, headSize: 9, completeLines: true };
  const { entries } = await collect(root, {}, { configuration: { historicalRunLog } });
  expect(entries.get(`devizovev/runs/${launchId}/main.log`)).toBe(
    'first\n\n\n... [truncated] ...\n\nlast\n',
  );
});

it.each([
  ['too large for the package', { hardPackageSize: 540_000 }, { withCrashDump: true }],
  ['too large for the package', { softPackageSize: 0 }, { withCrashDump: true }],
  ['not wanted by the user', {}, {}],
])('leaves out a crash dump: %s', async (reason, configuration, options) => {
  const root = createTree({ 'user/fatal-artifacts/crash-dumps/a.dmp': Buffer.alloc(20_000) });
  const { entries } = await collect(root, options, { configuration });
  expect(JSON.parse(entries.get('fatal-artifacts/inventory.json')!)).toMatchObject({
    crash_dump_attachment: { status: 'skipped', name: 'a.dmp', size_bytes: 20_000, reason },
  });
});

it('stops optional content at the soft limit and says what is missing', async () => {
  const root = createTree({
    [`user/logs/${launchId}/main.log`]: 'x'.repeat(3000),
    'home/identity/app-data/a/logs/2025-01-02.1.jsonl': 'x'.repeat(3000),
  });
  const configuration = { softPackageSize: 5000 };
  const { names, contents, entries } = await collect(root, {}, { configuration });
  expect(names).toContain(`devizovev/runs/${launchId}/main.log`);
  expect(contents.errors).toContain(
    'skipped nuvikwork/apps/a/2025-01-02.1.jsonl (3000 bytes): package size',
  );
  expect(JSON.parse(entries.get('fatal-artifacts/inventory.json')!)).toMatchObject({
    crash_dump_attachment: { status: 'missing', reason: 'no archived crash dump' },
  });
});

it('finds the latest requests in the three newest logs of this launch', async () => {
  const names = ['main.log', 'main.1.log', 'main.2.log', 'main.3.log', 'renderer.log'];
  const line = (name: string): string => `[network-attempt] {"n":"${name}"}\n[network-attempt] cut`;
  const root = createTree(
    Object.fromEntries(names.map((name) => [`user/logs/${launchId}/${name}`, line(name)])),
  );
  for (const [age, name] of names.entries())
    utimesSync(path.join(root, 'user/logs', launchId, name), 1e9, 1e9 - age);
  const { entries } = await collect(root);
  expect(entries.get('network/recent-attempts.jsonl')).toBe(
    '{"n":"main.2.log"}\n{"n":"main.1.log"}\n{"n":"main.log"}\n{"n":3}\n',
  );
});

it.each([
  ['password=a', /^\[omitted\]$/],
  ['pwd=abc', /^$/],
  ['é line\nkey: 1\npassword=a\npwd=a\n', /^\[truncated\]\n[^\uFFFD]*pwd=\[REDACTED\]\n$/],
])('keeps a redacted log no longer than it was: %j', (log, expected) => {
  const result = sanitizeHarnessLog(Buffer.from(log)).toString();
  expect(Buffer.byteLength(result)).toBeLessThanOrEqual(Buffer.byteLength(log));
  expect(result).toMatch(expected);
});

it('stores what compresses suspiciously well', async () => {
  const content = Buffer.alloc(100_000, 'a');
  const archive = await generateDiagnosticArchive(
    new Map([
      ['a', content],
      ['b', Buffer.from('b')],
    ]),
  );
  expect(archive.length).toBeGreaterThan(content.length);
  expect(content.equals(unzipSync(archive).a!)).toBe(true);
});

it('leaves out a report of the runtime that is no object', () => {
  for (const text of ['[1]', '{"a":', ''])
    expect(sanitizeNodeReport(Buffer.from(text))).toBeUndefined();
});

it('keeps each crash dump once, with its time', async () => {
  const root = createTree({ 'pending/a.dmp': 'a', 'pending/B.DMP': 'b', 'pending/c.txt': '' });
  const [pending, archive] = [path.join(root, 'pending'), path.join(root, 'kept/dumps')];
  utimesSync(path.join(pending, 'a.dmp'), 1e9, 1e9);
  const errors: string[] = [];
  const kept = await archivePendingCrashDumps(pending, archive, errors);
  expect(kept.map((file) => path.basename(file))).toEqual(['B.DMP', 'a.dmp']);
  expect(statSync(path.join(archive, 'a.dmp')).mtimeMs).toBe(1e12);
  writeFileSync(path.join(pending, 'a.dmp'), 'changed');
  symlinkSync(path.join(root, 'missing'), path.join(pending, 'd.dmp'));
  expect(await archivePendingCrashDumps(pending, archive, errors)).toEqual([]);
  expect(readFileSync(path.join(archive, 'a.dmp'), 'utf8')).toBe('a');
  expect(existsSync(path.join(archive, 'd.dmp'))).toBe(false);
  expect(errors).toEqual([expect.stringMatching(/^archive .*d\.dmp: ENOENT/)]);
});
