import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { FeedbackSubmissionResult } from '#shared/diagnostics/feedback.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { DiagnosticArchiveOptions } from '../archive/types.ts';
import type { FeedbackPackages } from '../feedback/packages.ts';
import { CrashReports } from './crash-reports.ts';
import { tidyNodeReports } from './fatal-artifacts.ts';
import { SessionRecord, type SessionFacts } from './session-record.ts';
import {
  findSystemCrashReport,
  formatSystemCrashReportForFeedback,
  parseIpsTimestamp,
  readHeaderJson,
  type SystemCrashReport,
} from './system-crash-report.ts';

type Submission = Parameters<FeedbackPackages['submit']>[0];

const startedAt = '2026-03-01T08:00:00.000Z';
const nextStart = '2026-03-02T08:00:00.000Z';
const session: SessionFacts = {
  startedAt,
  version: '1.2.3',
  platform: 'linux',
  osVersion: '6.1',
  pid: 41,
};
const ended = { ...session, endedAt: '2026-03-01T09:00:00.000Z' };
const delivered: FeedbackSubmissionResult = {
  success: true,
  pending: false,
  requestId: 'r1',
  state: 'completed',
};

function createReports(
  previous: SessionFacts | undefined,
  {
    bootTime = 0,
    result = delivered,
    systemReport,
  }: {
    bootTime?: number;
    result?: FeedbackSubmissionResult | Error;
    systemReport?: SystemCrashReport;
  } = {},
) {
  const userData = temporaryDirectory();
  const collected: Partial<DiagnosticArchiveOptions>[] = [];
  const submitted: Submission[] = [];
  const discarded: string[] = [];
  const kept: unknown[] = [];
  const reports = new CrashReports({
    userData,
    session: {
      previous,
      startedAt: nextStart,
      keepPrevious: (offer) => void kept.push(offer?.crashed),
    },
    packages: () => ({
      async create(_request, options = {}) {
        collected.push(options);
        const packageId = `package-${collected.length}`;
        return { packageId, fileName: 'a.zip', size: 1, fileCount: 1, errors: [] };
      },
      async discard(packageId) {
        discarded.push(packageId);
      },
      async submit(request) {
        submitted.push(request);
        if (result instanceof Error) throw result;
        return result;
      },
    }),
    getAccountScope: () => 'scope',
    isHidden: () => false,
    findSystemReport: async () => systemReport,
    getBootTime: () => bootTime,
    log: silentLogger,
  });
  /** Leaves a file as a crash does. */
  const leave = (name: string, at = startedAt, content = 'x'): string => {
    const file = path.join(userData, name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
    utimesSync(file, new Date(at), new Date(at));
    return file;
  };
  return { reports, leave, userData, collected, submitted, discarded, kept };
}

it('offers a report of a session that was killed, or in which a part has crashed', async () => {
  const offer = async (
    previous: SessionFacts | undefined,
    { files = [], at, bootTime }: { files?: string[]; at?: string; bootTime?: number } = {},
  ) => {
    const { reports, leave } = createReports(previous, { bootTime });
    files.forEach((name) => leave(name, at));
    const found = await reports.getOffer();
    return found && [found.crashed, found.hasMemoryDump];
  };
  const pageDump = { files: ['shell/browser/pending/a.DMP'] };
  expect(await offer(undefined, pageDump)).toBeNull();
  expect(await offer(ended)).toBeNull();
  expect(await offer(session)).toEqual(['application', false]);
  expect(await offer(session, { bootTime: Date.parse(startedAt) + 1 }), 'power failure').toBeNull();
  const undecided = { ...session, hasCrashed: true };
  expect(await offer(undecided, { bootTime: Date.parse(nextStart) })).toEqual([
    'application',
    false,
  ]);
  expect(await offer(ended, pageDump)).toEqual(['part', true]);
  expect(await offer(ended, { ...pageDump, at: '2026-03-01T07:59:59.999Z' })).toBeNull();
  expect(await offer(ended, { ...pageDump, at: nextStart })).toBeNull();
  for (const [pid, crashed] of [
    [41, 'application'],
    [42, 'part'],
  ]) {
    const name = `report.20260301.090000.${pid}.0.001.json`;
    const report = { files: [`fatal-artifacts/node-reports/${name}`] };
    expect(await offer(ended, report)).toEqual([crashed, false]);
  }
  const others = {
    files: ['fatal-artifacts/node-reports/report..json', 'shell/browser/pending/a'],
  };
  expect(await offer(ended, others)).toBeNull();
});

it('sends nothing by itself, and the memory dump only if the user includes it', async () => {
  const { reports, leave, userData, collected, submitted, discarded } = createReports(session, {
    systemReport: { captureTime: 'now', topFrames: ['node abort'] },
  });
  leave('shell/browser/pending/a.dmp');
  await reports.getOffer();
  expect([collected, submitted]).toEqual([[], []]);
  expect(existsSync(path.join(userData, 'fatal-artifacts/crash-dumps/a.dmp'))).toBe(true);

  const { packageId } = await reports.createPackage(false);
  await reports.createPackage(true);
  expect(collected).toEqual([{ withCrashDump: false }, { withCrashDump: true }]);

  const answers = await Promise.allSettled([
    reports.send({ withMemoryDump: false, packageId }),
    reports.send({ withMemoryDump: true }),
  ]);
  const refused = { reason: { code: 'CRASH_REPORT_ANSWERED' } };
  expect(answers, 'two windows').toMatchObject([{ value: delivered }, refused]);
  expect(submitted).toHaveLength(1);
  expect(submitted[0]).toMatchObject({ accountKey: 'scope', packageId, screenshots: [] });
  expect(submitted[0]!.description.split('\n').slice(1)).toEqual([
    '',
    `Previous session: started at ${startedAt}, version 1.2.3, linux 6.1`,
    '',
    '[macOS System Crash Report]',
    'incident: unknown',
    'captured_at: now',
    'app_version: unknown (unknown)',
    'bundle_id: unknown',
    'exception: unknown',
    'top_frames: node abort',
  ]);
  expect(discarded, 'the page discards what it has shown').toEqual([]);
  expect(await reports.getOffer()).toBeNull();
  const again = reports.send({ withMemoryDump: false });
  await expect(again).rejects.toMatchObject(refused.reason);
});

it('keeps the offer but not the package after a failure', async () => {
  const refusal = { success: false, pending: false, message: 'disk full' } as const;
  const refused = createReports(session, { result: refusal });
  expect(await refused.reports.send({ withMemoryDump: true })).toEqual(refusal);
  const failed = createReports(session, { result: new Error('no storage') });
  await expect(failed.reports.send({ withMemoryDump: true })).rejects.toThrow('no storage');
  for (const { reports, discarded, kept } of [refused, failed]) {
    expect(discarded).toEqual(['package-1']);
    expect(await reports.getOffer()).not.toBeNull();
    reports.dismiss();
    expect(await reports.getOffer()).toBeNull();
    expect(kept).toEqual(['application', undefined]);
  }
});

it('keeps the latest memory dumps only', async () => {
  const { reports, leave, userData } = createReports(session);
  for (let day = 10; day <= 21; day++) {
    leave(`shell/browser/pending/${day}.dmp`, `2026-02-${day}T08:00:00.000Z`);
  }
  leave('fatal-artifacts/crash-dumps/old.dmp', '2026-02-01T08:00:00.000Z');
  await reports.getOffer();
  const kept = readdirSync(path.join(userData, 'fatal-artifacts/crash-dumps'));
  expect(kept.toSorted()).toEqual(Array.from({ length: 10 }, (_, index) => `${index + 12}.dmp`));
});

it('keeps few reports of the runtime, without the environment', async () => {
  const { leave, userData } = createReports(session);
  const environment = '"environmentVariables": {"API_KEY": "secret"}';
  const leaveReport = (name: string, content: string, at = startedAt) =>
    leave(`fatal-artifacts/node-reports/report.${name}.json`, at, content);
  const whole = leaveReport('1', `{${environment}}`);
  const torn = leaveReport('2', `{${environment}`);
  const old = leaveReport('0', '{}', '2026-02-01T08:00:00.000Z');
  for (let count = 3; count <= 10; count++) leaveReport(String(count), '{}');
  await tidyNodeReports(userData);
  expect(JSON.parse(readFileSync(whole, 'utf8'))).toEqual({});
  expect(statSync(whole).mtime.toISOString()).toBe(startedAt);
  expect([torn, old].map((file) => existsSync(file))).toEqual([false, false]);
});

it('knows whether the session before has ended, and asks about a crash until it is decided', () => {
  const file = path.join(temporaryDirectory(), 'session.json');
  const start = (day: number) =>
    new SessionRecord({
      file,
      current: { ...session, startedAt: `2026-03-0${day}T08:00:00.000Z` },
    });
  const dayOf = ({ previous }: SessionRecord) => previous?.startedAt.slice(8, 10);
  expect(start(1).previous).toBeUndefined();
  // The first was killed.
  const second = start(2);
  expect([dayOf(second), second.previous?.endedAt]).toEqual(['01', undefined]);
  second.setQuitting(true);
  const third = start(3);
  expect([dayOf(third), third.previous?.endedAt]).toEqual(['01', undefined]);
  third.keepPrevious({ crashed: 'application' });
  third.setQuitting(true);
  const fourth = start(4);
  expect([dayOf(fourth), fourth.previous?.hasCrashed]).toEqual(['01', true]);
  fourth.keepPrevious(null);
  fourth.setQuitting(true);
  const fifth = start(5);
  expect([dayOf(fifth), fifth.previous?.endedAt]).toEqual(['04', expect.any(String)]);
  fifth.keepPrevious(null);
  fifth.setQuitting(true);
  fifth.setQuitting(false);
  const sixth = start(6);
  expect([dayOf(sixth), sixth.previous?.endedAt], 'cancelled quit').toEqual(['05', undefined]);
  writeFileSync(file, '{"startedAt":');
  expect(start(7).previous).toBeUndefined();
});

it.each([
  ['2024-05-06 07:08:09.5 +0800', '2024-05-05T23:08:09.500Z'],
  [' 2024-05-06T07:08:09-05:30', '2024-05-06T12:38:09.000Z'],
  ['2024-05-06 07:08:09.12345 +08', '2024-05-05T23:08:09.123Z'],
  ['2024-05-06 07:08:09', null],
  ['2024-13-06 07:08:09 +08', null],
  ['yesterday', null],
])('parses the time %s of a system crash report', (text, expected) => {
  const at = parseIpsTimestamp(text);
  expect(at && new Date(at).toISOString()).toBe(expected);
});

it('finds what macOS reports about the main process of the session, and nothing else', async () => {
  const directory = temporaryDirectory();
  const write = (name: string, timestamp: string, body: object) => {
    const header = { timestamp, incident_id: name, app_version: '20.1', bundleID: 'node' };
    writeFileSync(path.join(directory, name), `${JSON.stringify(header)}\n${JSON.stringify(body)}`);
  };
  const body = {
    pid: 41,
    captureTime: '2026-03-01 10:00:00.0000 +0100',
    exception: { type: 'EXC_CRASH', signal: 'SIGABRT' },
    termination: { indicator: 'Abort trap: 6' },
    usedImages: [{ name: 'libsystem_kernel.dylib' }],
    threads: [
      { frames: [{ symbol: 'wait', imageIndex: 0 }] },
      { triggered: true, frames: [{ symbol: 'kill', imageIndex: 0 }, { imageOffset: 7 }] },
    ],
  };
  write('old.ips', '2026-03-01 08:00:00.00 +0100', body);
  write('other-program.ips', '2026-03-01 10:00:00.00 +0100', { ...body, pid: 42 });
  writeFileSync(path.join(directory, 'torn.ips'), '{"timestamp":');
  const find = (platform: string) => findSystemCrashReport(session, { platform, directory });
  expect(await find('darwin')).toBeUndefined();
  write('ours.ips', '2026-03-01 10:00:00.00 +0100', body);
  expect(await find('linux')).toBeUndefined();
  expect(formatSystemCrashReportForFeedback((await find('darwin'))!).split('\n')).toEqual([
    'incident: ours.ips',
    'captured_at: 2026-03-01 10:00:00.0000 +0100',
    'app_version: 20.1 (unknown)',
    'bundle_id: node',
    'exception: EXC_CRASH / SIGABRT',
    'termination: Abort trap: 6',
    'top_frames: libsystem_kernel.dylib kill | unknown +7',
  ]);
  expect(await readHeaderJson(path.join(directory, 'torn.ips'))).toBeNull();
  expect(await readHeaderJson(path.join(directory, 'missing.ips'))).toBeNull();
});
