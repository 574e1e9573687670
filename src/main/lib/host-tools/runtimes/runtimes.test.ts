import {
  chmodSync,
  createWriteStream,
  existsSync,
  linkSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { pipeline } from 'node:stream/promises';
import * as tar from 'tar';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { writeFiles } from '../sandbox/test/files.ts';
import { launchVzxBash } from '../shell/service/launch-bash.ts';
import { ShellExecutionService } from '../shell/service/shell-execution-service.ts';
import { writeHostRuntimeArchive } from './archive.ts';
import { DownloadManager } from './downloads/download-manager.ts';
import { ManagedGitBash } from './git-bash/managed-git-bash.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { cleanupExpiredOhosOutputs } from './harmony/output-retention.ts';
import { prepareOhosShellExecutionEnvironment } from './harmony/plain-shell.ts';
import { initialize } from './harmony/tool-bridge.ts';
import { HostRuntimes } from './host-runtimes.ts';
import { findHostRuntimeInitialization, HostRuntimeInitialization } from './initialization.ts';
import type { RuntimeRelease } from './installation.ts';
import { getLegacyRuntimeSdkRoot } from './legacy-runtime.ts';
import { acquirePreparationLock, tryPreparationLock } from './preparation-lock.ts';
import { withHostRuntimePaths } from './runtime-path.ts';
import { startHostRuntimes } from '../start-runtimes.ts';

const log = createCategoryLogger('Test');
const interpreter = `#!/bin/sh\nprintf '{"executable":"%s","version":"3.12.1"}' "$0"`;
const layouts = {
  darwin: {
    python: ['bin/python', 'bin/python3', 'bin/pip', 'bin/pip3', 'lib/python3.12/os.py'],
    node: ['bin/node', 'bin/npm', 'bin/npx', 'lib/node_modules/npm/bin/npm-cli.js'],
  },
  win32: {
    python: ['python.exe', 'python312.dll', 'Lib/os.py', 'Lib/venv/__init__.py'],
    node: ['node.exe', 'npm.cmd', 'npx.cmd', 'node_modules/npm/bin/npm-cli.js'],
  },
};

function setUp(platform: 'darwin' | 'win32', changes: Partial<RuntimeRelease> = {}, arch = 'x64') {
  const home = temporaryDirectory();
  const at = writeFiles(home, {});
  const publish = (kind: 'python' | 'node'): RuntimeRelease => {
    writeFiles(
      at(`source/bin/${kind}`),
      Object.fromEntries(layouts[platform][kind].map((file) => [file, interpreter])),
    );
    tar.create({ file: at(`${kind}.tgz`), cwd: at('source/bin'), gzip: true, sync: true }, [kind]);
    const sha256 = sha256Hex(readFileSync(at(`${kind}.tgz`)));
    return {
      version: '3.12.1',
      url: `remote-asset://${kind}.tgz`,
      format: 'tar.gz',
      archiveRoot: kind,
      sha256,
    };
  };
  const releases = { python: { ...publish('python'), ...changes }, node: publish('node') };
  const create = (legacyRoot?: string) =>
    new HostRuntimes({
      platform,
      arch,
      home,
      getBinRoot: () => at('bin'),
      getLegacyRoot: () => legacyRoot,
      getReleases: () => ({ ...releases, darwin: { x64: releases } }),
      downloads: new DownloadManager({ log, assetsDirectory: home }),
      log,
    });
  return { at, create, releases };
}

test.each([
  ['darwin', ['python/bin', 'node/bin']],
  ['win32', ['python', 'python/Scripts', 'node']],
] as const)('runtimes are installed once on %s', async (platform, entries) => {
  const { at, create, releases } = setUp(platform);
  const expected = entries.map((entry) => at(`bin/${entry}`));
  expect(await create().prepareHostRuntimes('')).toEqual(expected);
  expect(existsSync(at('bin/python/Scripts/pip.cmd'))).toBe(platform === 'win32');
  releases.python.url = 'remote-asset://gone';
  expect(await create().prepareHostRuntimes('')).toEqual(expected);
});

test.each([
  [{ sha256: '0'.repeat(64) }, 'SHA256 mismatch'],
  [{ sha256: undefined }, 'no pinned digest'],
  [{ archiveRoot: 'other' }, '无效路径'],
  [{ version: '3.13.0' }, 'ENOENT'],
])(
  'a release with %o fails without holding up turns or the other runtime',
  async (changes, error) => {
    const { at, create } = setUp('darwin', changes);
    const initialization = new HostRuntimeInitialization({
      runtimes: create(),
      readShellEnvironment: async () => ({}),
      log,
    });
    const started = initialization.startHostRuntimeInitialization();
    expect(initialization.getHostRuntimeInitializationStatus()).toEqual({
      phase: 'preparing',
      canRetry: false,
    });
    expect(await initialization.waitForHostRuntimeInitialization('vm')).toEqual([]);
    const cancellation = new AbortController();
    const cancelled = initialization.waitForHostRuntimeInitialization('local', cancellation.signal);
    cancellation.abort(new Error('Stopped'));
    await expect(cancelled).rejects.toThrow('Stopped');
    expect(await initialization.waitForHostRuntimeInitialization('vzx')).toEqual([
      at('bin/node/bin'),
    ]);
    expect(initialization.getHostRuntimeInitializationStatus()).toEqual({
      phase: 'failed',
      canRetry: true,
      error: expect.stringContaining(error),
    });
    expect(initialization.startHostRuntimeInitialization()).toBe(started);
    expect(readdirSync(at('bin')).filter((name) => name.includes('python'))).toEqual([]);
  },
);

test('the first command starts the preparation, and a retry puts the missing runtime on the path', async () => {
  const { at, create } = setUp('darwin');
  renameSync(at('python.tgz'), at('later.tgz'));
  const environment = () => ({ PATH: '/usr/bin:/bin' });
  const shell = new ShellExecutionService({
    launch: launchVzxBash,
    temporaryDirectory,
    environment,
    log,
  });
  onTestFinished(startHostRuntimes(async () => ({}), { runtimes: create(), shell }));
  const readPath = async () => {
    const request = {
      command: 'echo "$PATH"',
      cwd: at('source'),
      signal: new AbortController().signal,
    };
    return (await shell.executeTracked('sub', request)).stdout;
  };
  const before = await readPath();
  expect(before).toContain(at('bin/node/bin'));
  expect(before).not.toContain(at('bin/python/bin'));
  renameSync(at('later.tgz'), at('python.tgz'));
  expect(await findHostRuntimeInitialization()?.retryHostRuntimePreparation()).toMatchObject({
    phase: 'ready',
  });
  expect(await readPath()).toContain(at('bin/python/bin'));
});

test('the status reports a processor without a release instead of throwing', async () => {
  const runtimes = setUp('darwin', {}, 'arm64').create();
  const initialization = new HostRuntimeInitialization({
    runtimes,
    readShellEnvironment: async () => ({}),
    log,
  });
  expect(await initialization.startHostRuntimeInitialization(Promise.resolve())).toEqual([]);
  expect(initialization.getHostRuntimeInitializationStatus()).toMatchObject({
    phase: 'failed',
    canRetry: false,
  });
});

test("without a download, the user's own Python or an unlinked older copy is used", async () => {
  const { at, create } = setUp('win32', { sha256: undefined });
  expect(await create().prepareHostRuntimes(at('source/bin/python'))).toContain(
    at('source/bin/python'),
  );
  symlinkSync(at('source'), at('linked'));
  await expect(create(at('linked')).prepareHostRuntimes('')).rejects.toThrow('no pinned digest');
  expect(await create(at('source')).prepareHostRuntimes('')).toContain(at('bin/python'));
  await expect(setUp('darwin', {}, 'arm64').create().prepareHostRuntimes('')).rejects.toThrow(
    '缺少当前平台的宿主运行时资源',
  );
});

test.runIf(existsSync('/usr/bin/python3'))(
  'the Python of macOS counts only with the developer tools, which it would offer to install',
  async () => {
    const { at, create } = setUp('darwin', { sha256: undefined });
    const prepare = () => create().prepareHostRuntimes('/usr/bin');
    vi.stubEnv('PATH', at('tools'));
    onTestFinished(() => void vi.unstubAllEnvs());
    await expect(prepare()).rejects.toThrow('no pinned digest');
    writeFiles(at('tools'), { 'xcode-select': '#!/bin/sh\necho /Library/Developer' });
    chmodSync(at('tools/xcode-select'), 0o755);
    expect(await prepare()).toContain('/usr/bin');
  },
);

test('archives with a link are refused, and never overwrite a file', async () => {
  const at = writeFiles(temporaryDirectory(), { 'root/a': 'a', 'root/c': 'c' });
  linkSync(at('root/a'), at('root/b'));
  tar.create({ file: at('a.tgz'), cwd: at('.'), sync: true }, ['root/a', 'root/b', 'root/c']);
  await expect(
    writeHostRuntimeArchive(
      at('a.tgz'),
      at('tar'),
      { format: 'tar.gz', archiveRoot: 'root' },
      true,
    ),
  ).rejects.toThrow('链接');
  expect(existsSync(at('tar'))).toBe(false);
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from('zipped'), 'root/x/a');
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(at('a.zip')));
  const unzip = () =>
    writeHostRuntimeArchive(at('a.zip'), at('zip'), { format: 'zip', archiveRoot: 'root' }, true);
  await unzip();
  expect(readFileSync(at('zip/x/a'), 'utf8')).toBe('zipped');
  await expect(unzip()).rejects.toThrow('EEXIST');
});

test('the lock admits one holder, and its file alone blocks nobody', async () => {
  const file = `${temporaryDirectory()}/lock`;
  const release = await acquirePreparationLock(file);
  await expect(acquirePreparationLock(file, 0)).rejects.toThrow('等待宿主运行时安装锁超时');
  release();
  (await acquirePreparationLock(file, 0))();
});

test('the path is merged, and only an isolated identity has an older directory', () => {
  expect(
    withHostRuntimePaths({ Path: String.raw`c:\py;;D:\x` }, [String.raw`C:\Py`], 'win32'),
  ).toEqual({ PATH: String.raw`C:\Py;D:\x` });
  const find = (deviceSdkDirName: string, id = '123e4567-e89b-12d3-a456-426614174000') =>
    getLegacyRuntimeSdkRoot(
      { mode: 'isolated', deviceSdkDirName, sdkDirName: `${deviceSdkDirName}.identity-env/${id}` },
      '/home',
    );
  expect([find('.app'), find('.app', 'x'), find('.app/..'), find('.a.Identity-Env')]).toEqual([
    '/home/.app',
    undefined,
    undefined,
    undefined,
  ]);
});

/** Fails twice, leaving debris, and then writes an installation. */
const extractor = `#!/bin/sh
echo >> "$0.calls"; cd "\${3#-o}"
[ "$(wc -l < "$0.calls")" -lt 3 ] && touch debris && exit 2
mkdir bin cmd; echo '#!/bin/sh' | tee bin/bash.exe > cmd/git.exe; chmod +x bin/* cmd/*`;

test.each([
  ['pending', 3],
  ['ready', 0],
])(
  'Git Bash is prepared under the lock, with an older copy that is %s',
  async (state, extractions) => {
    const home = temporaryDirectory();
    const older = ['bin/bash.exe', 'cmd/git.exe', 'usr/bin/ls.exe'].map((file) => [
      `old/vzx/runtime/git/${file}`,
      '#!/bin/sh',
    ]);
    const at = writeFiles(home, {
      ...Object.fromEntries(older),
      'old/vzx/runtime/git/.installation-state': state,
      '7za.exe': extractor,
      '7za.exe.calls': '',
      'git.7z': 'archive',
      'git-bash.json': JSON.stringify({
        url: 'remote-asset://git.7z',
        sha256: sha256Hex('archive'),
      }),
    });
    const release = tryPreparationLock(at('agent/vzx/runtime/.locks/git-bash.sqlite'));
    const gitBash = new ManagedGitBash({
      platform: 'win32',
      home,
      getAgentHome: () => at('agent'),
      getLegacyRoot: () => at('old'),
      findSystemGitBashPath: () => null,
      resourceDirectory: home,
      downloads: new DownloadManager({ log, assetsDirectory: home }),
      wait: async () => release?.(),
      log,
    });
    expect(gitBash.findVzxGitBashPathSync()).toBeNull();
    const preparation = gitBash.prepareManagedGitBash();
    expect(gitBash.prepareManagedGitBash()).toBe(preparation);
    const bashPath = at('agent/vzx/runtime/git/bin/bash.exe');
    expect([await preparation, gitBash.findVzxGitBashPathSync()]).toEqual([bashPath, bashPath]);
    expect(gitBash.preparation).toEqual({ status: 'succeeded', bashPath });
    expect(readFileSync(at('7za.exe.calls'))).toHaveLength(extractions);
    expect(existsSync(at('agent/vzx/runtime/git/debris'))).toBe(false);
  },
);

test('a shell on HarmonyOS finds the own programs before those of the system', async () => {
  const bin = getDevizovevPath('bin');
  const env = { PATH: '/usr/bin', A: '1' };
  const prepareNpmShell = async (request: { env: Record<string, string> }) => ({
    ...request.env,
    npm: 'own',
  });
  const legacy = { prepareNpmShell, isHarmonyLegacyShimLayout: () => true };
  expect(await prepareOhosShellExecutionEnvironment('/work', env, legacy)).toEqual({
    A: '1',
    npm: 'own',
    PATH: `${bin}:${bin}/ext:/data/app/bin:/usr/bin`,
    TMPDIR: getDevizovevPath('tmp'),
    PWD: '/work',
  });
  const { PATH } = await prepareOhosShellExecutionEnvironment('/work', {});
  expect(PATH).toBe(`${bin}:/data/app/bin`);
});

test('the HarmonyOS bridge serves a shell that has its token', async () => {
  const { bridge } = await initialize(temporaryDirectory(), {
    executeOhosShell: async ({ command }) => ({
      exitCode: 0,
      stdout: `shell ${command};`,
      stderr: '',
    }),
    executeOhosCommand: async ({ argv }) => ({ exitCode: 7, stdout: argv.join('|'), stderr: '' }),
  });
  onTestFinished(bridge.close);
  const run = (command: string) =>
    runProgram('bash', ['--norc', '-c', command], {
      env: { PATH: `/usr/bin:/bin:${process.env.PATH}`, ...bridge.variables },
    });
  expect(await run('ohos_shell -c "a b"; ohos_shell ls "c d"')).toMatchObject({
    exitCode: 7,
    stdout: 'shell a b;ls|c d',
  });
  expect(await run('NK_OHOS_TOOLS_TOKEN=wrong ohos_shell ls')).toMatchObject({
    exitCode: 126,
    stdout: '',
  });
});

test('only expired logs of sessions are removed', async () => {
  const name = `${'a'.repeat(36)}.log`;
  const root = temporaryDirectory();
  const files = [`1/${name}`, `2/${name}`, '3/notes.log', `${'A'.repeat(64)}/${name}`];
  const at = writeFiles(root, Object.fromEntries(files.map((file) => [file, ''])));
  for (const file of files.toSpliced(1, 1)) utimesSync(at(file), 0, 0);
  await cleanupExpiredOhosOutputs(root, Date.now(), log);
  expect(files.filter((file) => existsSync(at(file)))).toEqual(files.slice(1));
  expect(existsSync(at('1'))).toBe(false);
});
