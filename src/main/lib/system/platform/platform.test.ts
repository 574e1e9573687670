import { spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { fromFileUri } from '../file-uri.ts';
import { findSystemGitBashPath, isMsysCompatible, registerManagedGitBash } from './git-bash.ts';
import {
  resolveNewestHnpPackageRoot,
  scanHarmonyHnpBin,
  withHarmonyNpmCompatibilityEnv,
} from './harmony-packages.ts';
import { detectHarmonyVersion } from './harmony-version.ts';
import { type HostSystem, thisHost } from './host-system.ts';
import {
  DarwinPlatformProvider,
  getPlatformProvider,
  LinuxPlatformProvider,
  WindowsPlatformProvider,
} from './platform-provider.ts';
import { parseSystemProxyBypass } from './system-proxy-settings.ts';
import {
  getTaskProcessRoleRegistry,
  registerTaskChildProcess,
  TaskProcessRoleRegistry,
} from './task-process-roles.ts';

const dump = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  __SCOPED__ : <dictionary> {
    0 : ignored
  }
  ExcludeSimpleHostnames : 1
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : a.test
}`;

it.each([
  [DarwinPlatformProvider, dump, ['*.local', '169.254/16', '<local>']],
  [
    WindowsPlatformProvider,
    '    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    ftp=f:1;http=a.test:8080\r\n    ProxyOverride    REG_SZ    b;c\r\n',
    ['b;c'],
  ],
  [
    LinuxPlatformProvider,
    [
      " mode 'manual'",
      " ignore-hosts ['b', 'c']",
      ".http host 'a.test'",
      '.http port 8080',
      ".https host ''",
      '.https port 0',
    ]
      .map((line) => `org.gnome.system.proxy${line}\n`)
      .join(''),
    ['b', 'c'],
  ],
])('reads the proxy settings of system %#', async (Provider, stdout, bypass) => {
  const runProgram = async () => ({
    exitCode: 0,
    stdout,
    stderr: '',
    timedOut: false,
    truncated: false,
  });
  const settings = await new Provider({ ...thisHost, runProgram }).getSystemProxySettings();
  expect(settings).toEqual({ http: 'a.test:8080', bypass });
});

it.each([DarwinPlatformProvider, WindowsPlatformProvider, LinuxPlatformProvider])(
  'a system that is too busy to answer is not one without a proxy: %o',
  async (Provider) => {
    const killed = { exitCode: null, stdout: '', stderr: '', timedOut: true, truncated: false };
    const provider = new Provider({ ...thisHost, runProgram: async () => killed });
    await expect(provider.getSystemProxySettings()).rejects.toThrow('timed out');
  },
);

it('finds no exceptions in a dump that is cut off, automatic or switched off', () => {
  const dumps = [
    dump.slice(0, -1),
    dump.replace('HTTPPort : 8080', 'ProxyAutoConfigEnable : 1'),
    dump.replace('HTTPEnable : 1', 'HTTPEnable : 0'),
  ];
  expect(dumps.flatMap(parseSystemProxyBypass)).toEqual([]);
});

it('keeps one provider for each supported platform', () => {
  expect(getPlatformProvider('darwin')).toBe(getPlatformProvider('darwin'));
  expect(() => getPlatformProvider('aix')).toThrow('Unsupported platform: aix');
});

it('finds the first Git Bash that passes the probe, and probes each one once', () => {
  const [cygwin, git] = [String.raw`D:\cygwin\bin\bash.exe`, String.raw`E:\Git\usr\bin\bash.exe`];
  let isFirstStart = true;
  const runSync = vi.fn<HostSystem['runSync']>((file, args, options) => {
    if (file === 'where.exe') return 'E:\\Git\\cmd\\git.exe\r\n';
    if (args.at(-1) === '/e/Git/usr/bin/bash.exe' && !options?.env?.OsType) {
      if (!isFirstStart) return '';
      isFirstStart = false;
      throw Object.assign(new Error('timeout'), { code: 'ETIMEDOUT' });
    }
    throw new Error('exit 1');
  });
  const host: HostSystem = {
    ...thisHost,
    environment: { GIT_HOME: String.raw`D:\cygwin`, OsType: 'msys' },
    stat: (file) =>
      [cygwin, git].includes(file) ? { size: 1, mtimeMs: 1, ctimeMs: 1 } : undefined,
    runSync,
    now: () => 0,
  };
  const onIncompatible = vi.fn<(path: string) => void>();
  expect(findSystemGitBashPath({}, host)).toBe(cygwin);
  expect(findSystemGitBashPath({ requireMsysCompatibility: true, onIncompatible }, host)).toBe(git);
  expect(onIncompatible.mock.calls).toEqual([[cygwin]]);
  runSync.mockClear();
  const paths = [git, cygwin, String.raw`\\share\bash.exe`];
  expect(paths.map((path) => isMsysCompatible(path, {}, host))).toEqual([true, false, false]);
  expect(runSync).not.toHaveBeenCalled();
});

it('runs commands in the Git Bash of the application if the user has none', () => {
  const runSync = (): string => '';
  const platform = new WindowsPlatformProvider({ ...thisHost, stat: () => undefined, runSync });
  expect(() => platform.getWorkspaceShellExecutable()).toThrow('Git Bash is not installed');
  const managed = String.raw`C:\agent\git\bin\bash.exe`;
  registerManagedGitBash(() => managed);
  expect(platform.getWorkspaceShellExecutable()).toBe(managed);
});

it('finds the newest version of a HarmonyOS package', async () => {
  const root = temporaryDirectory();
  for (const version of ['1.9.0', '1.10.0', '1.2.0']) {
    fs.mkdirSync(`${root}/pkg.org/pkg_${version}/bin/pkg`, { recursive: true });
  }
  expect(await resolveNewestHnpPackageRoot(root, 'pkg')).toBe(`${root}/pkg.org/pkg_1.10.0`);
  expect(scanHarmonyHnpBin(fs, root, 'pkg')).toBe(`${root}/pkg.org/pkg_1.10.0/bin/pkg`);
  expect(scanHarmonyHnpBin(fs, root, 'other')).toBeUndefined();
});

it('reads the HarmonyOS version and adds the start-up hook once', () => {
  const runSync = (file: string) => (file === 'param' ? 'OpenHarmony-6.0.1\n' : 'no such key');
  expect(detectHarmonyVersion(silentLogger, { ...thisHost, runSync })).toBe(6);
  const paths = {
    hookScript: '/h',
    shellEnvironmentScript: '/e',
    node: '/n',
    bash: '/b',
    npmCli: '/m',
    npxCli: '/x',
  };
  const first = withHarmonyNpmCompatibilityEnv({ NODE_OPTIONS: ' --trace ' }, paths);
  expect(withHarmonyNpmCompatibilityEnv(first, paths).NODE_OPTIONS).toBe('--require=/h --trace');
});

it('lists a child process under its role until it ends', async () => {
  const child = spawn(process.execPath, ['-e', '']);
  registerTaskChildProcess(child, { role: 'tool', debugger: { id: 'd' } });
  expect(getTaskProcessRoleRegistry().list()).toMatchObject([{ pid: child.pid, role: 'tool' }]);
  expect(getTaskProcessRoleRegistry().debugger('d')).toEqual({ id: 'd' });
  await once(child, 'exit');
  expect(getTaskProcessRoleRegistry().list()).toEqual([]);
});

it('bounds the list of roles and skips broken sources', () => {
  const registry = new TaskProcessRoleRegistry();
  registry.register(() => {
    throw new Error('broken');
  });
  registry.register(() =>
    Array.from({ length: 3000 }, (_, pid) => ({ pid, role: 'a', observedAt: 0 })),
  );
  expect(registry.list().map(({ pid }) => pid)).toEqual(
    Array.from({ length: 2000 }, (_, index) => index + 1),
  );
});

it.each([
  ['file:///a/b%20c', 'linux', '/a/b c'],
  ['file://server/share', 'linux', '//server/share'],
  ['file:///C:/a/b', 'win32', String.raw`C:\a\b`],
  ['file:///a/100%', 'linux', '/a/100%'],
  ['/a/b%20c', 'linux', '/a/b%20c'],
])('converts %s to a path on %s', (uri, platform, expected) => {
  expect(fromFileUri(uri, platform)).toBe(expected);
});
