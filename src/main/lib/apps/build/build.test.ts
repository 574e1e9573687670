import { once } from 'node:events';
import { symlinkSync, writeFileSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { unprivilegedHostStatus } from '#main/lib/host-tools/shell/sandbox-backend.ts';
import { createTestBackend } from '#main/lib/host-tools/sandbox/test/test-backend.ts';
import type { RunResult } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AppLogEntry } from '../logs/app-log-query.ts';
import type { AppBuildJob } from './build-jobs.ts';
import { createAppBuildEnvironment, probeAppBuildSandbox } from './build-sandbox.ts';
import {
  type AppViewInstance,
  closeDevPreviewWithOwner,
  type PreviewViews,
  redactAppBuildLog,
} from './dev-preview.ts';
import { AppBuildInstallationBridge } from './installation-bridge.ts';
import { readAppSdkDocument } from './sdk-document.ts';
import { validateAppSourceSnapshot } from './source-snapshot.ts';
import { downloadAppBuildToolchain } from './toolchain.ts';

describe('a snapshot of sources', () => {
  const file = (name: string, bytes = 1) => ({ path: name, content: 'x'.repeat(bytes) });
  const check = (
    files: ReturnType<typeof file>[],
    appId = 'com.example.notes',
    version = '1.2.3',
  ) => validateAppSourceSnapshot({ appId, version, files });

  test.each([
    'src/console.js',
    'tools/dist.js',
    'src/dist/one.js',
    'build.js',
    'a b/ü.txt',
    'com10.txt',
    `${'a'.repeat(236)}.txt`,
  ])('%j is a source file', (name) => expect(() => check([file(name)])).not.toThrow());

  test.each([
    'src/Con.txt',
    'nul',
    'LPT1.js',
    'dist/main.mjs',
    'dist',
    'node_modules/a.js',
    'build/a',
    'job.json',
    'Receipt.json',
    '/etc/hosts',
    'a//b',
    '../a',
    'a/../b',
    '.env',
    'a/.git/config',
    'a.',
    'a /b',
    String.raw`a\b`,
    'a:b',
    'a\nb',
    '',
    `${'a'.repeat(237)}.txt`,
  ])('%j is refused', (name) => {
    expect(() => check([file(name)])).toThrow('只允许工程内的源码文件');
  });

  test('ids, versions, numbers and sizes are limited', () => {
    const all = Array.from({ length: 100 }, (_, index) => file(`${index}.js`));
    const eight = Array.from({ length: 8 }, (_, index) => file(`${index}.js`, 256_000));
    expect(() => check(all)).not.toThrow();
    expect(() => check([...eight, file('last.js', 2_097_152 - 2_048_000)])).not.toThrow();
    for (const [sentence, ...args] of [
      ['应用 ID 或版本无效', [file('a')], 'com.example.notes.debug'],
      ['应用 ID 或版本无效', [file('a')], 'notes'],
      ['应用 ID 或版本无效', [file('a')], 'com.example.notes', '1.2.3-beta'],
      ['源码文件数量或身份无效', []],
      ['源码文件数量或身份无效', [...all, file('more.js')]],
      ['源码文件数量或身份无效', [file('a'), file('a')]],
      ['源码快照超过容量限制', [file('a', 256_001)]],
      ['源码快照超过容量限制', [...eight, file('last.js', 2_097_153 - 2_048_000)]],
    ] as const) {
      expect(() => check(...(args as unknown as Parameters<typeof check>))).toThrow(sentence);
    }
  });
});

test('a build gets no variable of the user', () => {
  expect(createAppBuildEnvironment('linux', '/opt/node/bin/node', '/job')).toEqual({
    PATH: '/opt/node/bin:/usr/bin:/bin',
    HOME: '/job',
    TMPDIR: '/job',
    LANG: 'en_US.UTF-8',
  });
  const runtime = String.raw`D:\App\node.exe`;
  expect(createAppBuildEnvironment('win32', runtime, 'J', String.raw`C:\Windows`)).toEqual({
    SystemRoot: String.raw`C:\Windows`,
    WINDIR: String.raw`C:\Windows`,
    PATH: String.raw`D:\App;C:\Windows\System32`,
    HOME: 'J',
    USERPROFILE: 'J',
    TEMP: 'J',
    TMP: 'J',
  });
  expect(() => createAppBuildEnvironment('win32', runtime, 'J', 'Windows')).toThrow('SystemRoot');
});

describe('the sandbox of builds', () => {
  const answer = { protocol: 1, filesystem: 'landlock', network: 'denied' };
  const runBash = async () => ({ exitCode: 0 });
  const empty = { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
  const unavailable = { ...createTestBackend(runBash), isAvailable: () => false };
  const probe = (platform: string, backend = unavailable, result: Partial<RunResult> = {}) =>
    probeAppBuildSandbox({
      platform,
      backend: { ...backend, getUnavailableReason: () => 'no runner' },
      run: async () => ({ ...empty, ...result }),
      harmonyProgram: '/app/app-build-sandbox',
    });

  test('each system has a check of its own', async () => {
    const ready = createTestBackend(runBash);
    await probe('darwin');
    await probe('win32', ready);
    await probe('linux', ready);
    await probe('openharmony', ready, { stdout: JSON.stringify(answer) });
    const windows = 'Windows 构建沙箱尚未就绪，请在安全中心完成准备：';
    await expect(probe('win32')).rejects.toThrow(`${windows}no runner`);
    const unprepared = { getHostPreparationStatus: async () => unprivilegedHostStatus('no user') };
    await expect(probe('win32', { ...ready, ...unprepared })).rejects.toThrow(`${windows}no user`);
    const failing = { ...ready, prepareHost: () => Promise.reject(new Error('no bwrap')) };
    await expect(probe('linux', failing)).rejects.toThrow(new Error('no bwrap'));
  });

  test.each<[string, Partial<RunResult>]>([
    ['沙箱隔离探测不匹配', { stdout: JSON.stringify({ ...answer, network: 'allowed' }) }],
    ['沙箱隔离探测不匹配', { stdout: JSON.stringify({ ...answer, more: 1 }) }],
    ['沙箱隔离探测不匹配', { stdout: 'ready' }],
    ['ENOENT', { exitCode: null, stderr: 'ENOENT' }],
  ])('HarmonyOS stays off: %s', async (reason, result) => {
    const message = `鸿蒙独立构建沙箱不可用，保持关闭：${reason}`;
    const promise = probe('openharmony', unavailable, result);
    await expect(promise).rejects.toMatchObject({ code: 'APP_BUILD_UNAVAILABLE', message });
  });
});

test('a document of the SDK is an ordinary file that does not change', async () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'sdk.d.ts');
  writeFileSync(file, 'declare const a: 1;');
  expect(String(await readAppSdkDocument(file, 19))).toBe('declare const a: 1;');
  const refused = { code: 'APP_BUILD_INVALID', message: 'SDK 文档来源不是受控普通文件' };
  await expect(readAppSdkDocument(file, 18)).rejects.toMatchObject(refused);
  await expect(readAppSdkDocument(directory, 1e6)).rejects.toMatchObject(refused);
  symlinkSync(directory, path.join(directory, 'link'));
  const linked = readAppSdkDocument(path.join(directory, 'link/sdk.d.ts'), 100);
  await expect(linked).rejects.toMatchObject(refused);

  writeFileSync(file, Buffer.alloc(20_000_000));
  let isGrowing = true;
  const grow = async (): Promise<void> => {
    // Reading takes longer than each pause, and the look before it does not.
    for (; isGrowing; await delay(3)) await appendFile(file, '//');
  };
  const growing = grow();
  const read = (): Promise<unknown> =>
    readAppSdkDocument(file, 1e9).catch((error: unknown) => error);
  const changed = { code: 'APP_BUILD_CONFLICT', message: 'SDK 文件在读取期间发生变化' };
  await vi.waitFor(async () => expect(await read()).toMatchObject(changed), { timeout: 10_000 });
  isGrowing = false;
  await growing;
});

describe('the download of a toolchain', () => {
  async function serve(answer: RequestListener): Promise<string> {
    const server = createServer(answer).listen(0, '127.0.0.1');
    await once(server, 'listening');
    onTestFinished(() => {
      server.closeAllConnections();
      server.close();
    });
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  }
  const { signal } = new AbortController();
  const download = async (answer: RequestListener, expected = sha256Hex('tools')) =>
    downloadAppBuildToolchain(await serve(answer), expected, signal, fetch);

  test('only the expected archive is taken, without a detour', async () => {
    expect(String(await download((_, response) => response.end('tools')))).toBe('tools');
    const failures = [
      [{ message: '工具链下载 SHA-256 不匹配' }, (_, response) => response.end('other')],
      [{ message: '工具链下载失败：HTTP 404' }, (_, response) => response.writeHead(404).end()],
      [{}, (_, response) => response.writeHead(302, { location: '/tools' }).end()],
    ] as const satisfies [object, RequestListener][];
    for (const [failure, answer] of failures) {
      await expect(download(answer)).rejects.toMatchObject(failure);
    }
  });

  test('an endless one is cancelled', async () => {
    const block = Buffer.alloc(1024 * 1024);
    let isClosed = false;
    const endless = download((_, response) => {
      const send = (): void => {
        while (!isClosed && response.write(block));
      };
      response.on('drain', send).on('close', () => (isClosed = true));
      send();
    });
    await expect(endless).rejects.toThrow('工具链下载超过大小限制');
    await vi.waitUntil(() => isClosed);
  });
});

test('the log of a preview shows its errors, without secrets and names', () => {
  const entry = (message: string, more: Partial<AppLogEntry> = {}): AppLogEntry => ({
    id: '1',
    appId: 'com.example.notes',
    installationId: 'one',
    timestamp: 1,
    source: 'main',
    origin: 'logger',
    level: 'error',
    fields: {},
    message,
    ...more,
  });
  const cases = [
    ['Authorization: Bearer abc.def failed', 'Authorization: Bearer [redacted] failed'],
    ['{"token":"a b","n":1}', '{"token":[redacted],"n":1}'],
    ['password = x, api-key: y; z', 'password = [redacted], api-key: [redacted]; z'],
    ['at /home/ann/notes/a.js and /Users/Bo/b.js', 'at [user]/notes/a.js and [user]/b.js'],
    ['x'.repeat(5000), 'x'.repeat(4000)],
  ];
  for (const [message, shown] of cases) {
    expect(redactAppBuildLog([entry(message!)], 'view')).toEqual([
      { id: '1', timestamp: 1, source: 'main', message: shown },
    ]);
  }
  const ofView = (viewInstanceId?: string) =>
    entry('of a view', { source: 'ui', fields: { viewInstanceId } });
  const printed = { origin: 'stderr', level: 'warn' } as const;
  const records = [
    entry('fine', { level: 'info' }),
    entry('TypeException', printed),
    entry('just a note', printed),
    ofView('view'),
    ofView('other'),
    ofView(),
  ];
  expect(redactAppBuildLog(records, 'view').map(({ message }) => message)).toEqual([
    'TypeException',
    'of a view',
    'of a view',
  ]);
  expect(redactAppBuildLog(Array(30).fill(entry('a')), 'view')).toHaveLength(20);
});

test('a preview closes with the view that has opened it', async () => {
  const events = new Emitter<
    Parameters<Parameters<PreviewViews['registry']['subscribeLifecycle']>[0]>[0]
  >();
  const closeForHost = vi.fn<PreviewViews['mounts']['closeForHost']>(() =>
    Promise.reject(new Error('gone')),
  );
  const views = { registry: { subscribeLifecycle: events.on }, mounts: { closeForHost } };
  const warn = vi.fn<CategoryLogger['warn']>();
  const view = (viewInstanceId: string): AppViewInstance => ({
    appId: viewInstanceId,
    installationId: 'one',
    viewInstanceId,
  });
  const emit = (kind: 'attached' | 'detached' | 'removed', id: string) =>
    events.emit({ kind, scope: { appId: id, installationId: 'one' }, mountId: id });
  const watch = () =>
    closeDevPreviewWithOwner(view('owner'), view('preview'), views, { ...silentLogger, warn });
  watch();
  watch();
  emit('detached', 'owner');
  emit('removed', 'preview');
  emit('removed', 'owner');
  expect(closeForHost).not.toHaveBeenCalled();

  watch();
  emit('removed', 'owner');
  emit('removed', 'owner');
  expect(closeForHost).toHaveBeenCalledOnce();
  expect(closeForHost).toHaveBeenCalledWith('preview', 'preview', expect.anything());
  const fields = { appId: 'preview', viewInstanceId: 'preview', phase: 'owner-removed' };
  await vi.waitFor(() =>
    expect(warn).toHaveBeenCalledWith('开发预览关闭结果未确认', expect.objectContaining(fields)),
  );
  expect(events.hasListeners).toBe(false);
});

test('only the release that was built is opened', async () => {
  const installed = {
    appId: 'com.example.notes',
    installationId: 'one',
    archiveSha256: 'built',
    manifest: { entrypoints: { primaryView: 'list' } },
  };
  const openView = vi.fn<() => Promise<void>>(async () => {});
  const ask = (job: Partial<AppBuildJob>, apps: (typeof installed)[] = [installed]) => {
    const known = { appId: installed.appId, state: 'succeeded', mode: 'release' };
    const retrieve = async () => ({ ...known, artifactSha256: 'built', ...job }) as AppBuildJob;
    const bridge = new AppBuildInstallationBridge({
      jobs: { retrieve },
      listInstalled: async () => apps,
      assertCurrent: () => undefined,
      openView,
    });
    return {
      state: bridge.installation({ jobId: '1' }),
      open: () => bridge.openInstalled({ jobId: '1' }),
    };
  };
  const found = { installationId: 'one', archiveSha256: 'built' };
  expect(await ask({}).state).toEqual({ state: 'matches', ...found });
  expect(await ask({}).open()).toEqual({ requested: true });
  expect(openView).toHaveBeenCalledExactlyOnceWith(installed, 'list');
  const other = ask({ artifactSha256: 'other' });
  expect(await other.state).toEqual({ state: 'different', ...found });
  const missing = ask({}, []);
  const none = { state: 'notInstalled', installationId: '', archiveSha256: '' };
  expect(await missing.state).toEqual(none);
  const running = ask({ state: 'running', artifactSha256: undefined });
  await expect(running.state).rejects.toThrow('构建尚未完成');
  const withoutView = ask({}, [{ ...installed, manifest: {} as never }]);
  for (const refused of [other, missing, running, withoutView, ask({ mode: 'preview' })]) {
    await expect(refused.open()).rejects.toThrow('使用版本与当前产物不匹配');
  }
  expect(openView).toHaveBeenCalledOnce();
});
