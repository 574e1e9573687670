import { existsSync, mkdirSync, readFileSync, renameSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { OpenTarget } from '#shared/files/file-actions.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { withSystemFileAccess } from '../access/system-file-access.ts';
import type { LocalDevToolInfo } from './dev-tools/definitions.ts';
import { discoverLocalDevTools } from './dev-tools/discover.ts';
import type { ProbeHost } from './dev-tools/probe.ts';
import { resolveHostPath } from './host-path.ts';
import { openLinuxDefaultPath, runGio } from './linux/gio.ts';
import { LinuxFileApplicationProvider } from './linux/linux-provider.ts';
import { MacFileApplicationProvider } from './mac-provider.ts';
import type { FileApplicationProvider } from './provider.ts';
import { RegisteredTargets } from './registered-targets.ts';
import { SystemFileApplicationService } from './system-file-application-service.ts';
import { WindowsFileApplicationProvider } from './windows-provider.ts';

function put(file: string, content: string, mode = 0o644): string {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content, { mode });
  return file;
}

function createService(provider: FileApplicationProvider) {
  const registered = {
    list: async () => [],
    openRegisteredTarget: async () => ({ success: true as const }),
  };
  return new SystemFileApplicationService({ platform: 'linux', provider, registered });
}

/** Has the given files, and answers each command line that contains one of the keys of `outputs`. */
function createHost(files: string[], outputs: Record<string, string>): ProbeHost {
  return {
    env: { Programs: 'C:\\Apps' },
    home: '/Users/ann',
    exists: (file) => files.includes(file),
    listDirectory: async (folder) =>
      files.filter((file) => path.dirname(file) === folder).map((file) => path.basename(file)),
    async runProgram(program, args) {
      const stdout = Object.entries(outputs).find(([key]) =>
        [program, ...args].join(' ').includes(key),
      )?.[1];
      return {
        exitCode: stdout ? 0 : 1,
        stdout: stdout ?? '',
        stderr: '',
        timedOut: false,
        truncated: false,
      };
    },
  };
}

test.skipIf(!existsSync('/usr/bin/gio'))(
  'lists and launches the programs that the real gio knows',
  async () => {
    const home = temporaryDirectory();
    const receipt = path.join(home, 'receipt');
    for (const id of ['writer', 'halvo']) {
      const entry = `[Desktop Entry]\nType=Application\nName=Writer\nName[sr@latin]=Moj\\spisac\nExec=cp %f ${receipt}\n[Other]\nName[sr_RS]=No`;
      put(path.join(home, `applications/${id}.desktop`), entry);
    }
    put(
      path.join(home, 'mimeapps.list'),
      '[Default Applications]\ntext/plain=writer.desktop\n[Added Associations]\ntext/plain=halvo.desktop;writer.desktop;',
    );
    const env = {
      PATH: process.env.PATH,
      XDG_DATA_HOME: home,
      XDG_CONFIG_HOME: home,
      LANGUAGE: 'sr_RS.UTF-8@latin:de',
    };
    const provider = new LinuxFileApplicationProvider({
      env,
      run: (args) => runGio(args, env),
      configDirectory: () => home,
    });
    const service = createService(provider);
    const file = put(path.join(home, '-a $(b).txt'), 'Hello');

    const { applications } = await service.listApplications(file);
    expect(applications[0]).toMatchObject({ name: 'Moj pisac', isDefault: true });
    expect(await service.openIdentityFileWithApp(file, 'halvo.desktop', () => {})).toEqual({
      success: false,
      reason: 'invalid_app',
    });
    await expect(provider.open(file, 'other.desktop')).rejects.toThrow('not registered');
    expect(await service.openIdentityFileWithApp(file, 'writer.desktop', () => {})).toEqual({
      success: true,
    });
    await vi.waitFor(() => expect(readFileSync(receipt, 'utf8')).toBe('Hello'), 10_000);
  },
);

test('launches nothing for a replaced or changed file, and does not cache a failed list', async () => {
  const file = put(path.join(temporaryDirectory(), 'a.txt'), 'one');
  const target = { identifier: 'writer' };
  let [queries, launches] = [0, 0];
  let beforeLaunch = (): void => {};
  const service = createService({
    async list() {
      if (++queries === 1) throw new Error('busy');
      return {
        apps: [{ ...target, name: 'Writer', path: '', icon: null }],
        defaultAppIdentifier: null,
      };
    },
    async open(_file, _id, hooks) {
      beforeLaunch();
      await hooks?.beforeLaunch?.();
      launches += 1;
    },
  });
  expect((await service.listApplications(file)).success).toBe(false);
  const { dev, ino } = statSync(file, { bigint: true });
  const pinned = { realPath: file, dev: String(dev), ino: String(ino) };
  await expect(service.openMountedTarget(pinned, target, sha256Hex('two'))).rejects.toThrow(
    'changed',
  );
  expect(await service.openMountedTarget(pinned, target, sha256Hex('one'))).toEqual({
    success: true,
  });
  beforeLaunch = () => renameSync(put(`${file}.new`, 'one'), file);
  expect(await service.openIdentityTarget(file, target, () => {})).toMatchObject({
    reason: 'access_denied',
  });
  expect(await service.openMountedTarget(pinned, target, sha256Hex('one'))).toMatchObject({
    reason: 'access_denied',
  });
  expect({ queries, launches }).toEqual({ queries: 2, launches: 1 });
});

test('a folder opens only in the tools for whole projects', async () => {
  const folder = temporaryDirectory();
  const editor = { target: { type: 'registered', id: 'code' }, name: 'Code', icon: null } as const;
  const opened: string[][] = [];
  const service = new SystemFileApplicationService({
    platform: 'linux',
    registered: {
      list: async () => [editor],
      async openRegisteredTarget(id, file) {
        opened.push([id, file]);
        return { success: true };
      },
    },
  });
  expect((await service.listApplications(folder)).applications).toEqual([editor]);
  const open = (target: OpenTarget) => service.openFolder(folder, target, () => {});
  expect(await open({ type: 'registered', id: 'other' })).toMatchObject({ reason: 'invalid_app' });
  expect(await open(editor.target)).toEqual({ success: true });
  expect(opened).toEqual([['code', folder]]);
});

test.each([
  ['exit 4', 30_000, 'open_failed', 'GIO_OPEN_EXIT_4'],
  ['kill -TERM $$', 30_000, 'open_unknown', 'GIO_OPEN_SIGNAL_SIGTERM'],
  ['exec /bin/sleep 60', 50, 'open_unknown', 'GIO_OPEN_RECEIPT_TIMEOUT'],
])('the default opener reports "%s"', async (script, timeoutMs, reason, error) => {
  const PATH = temporaryDirectory();
  put(path.join(PATH, 'gio'), `#!/bin/sh\n${script}`, 0o755);
  expect(await openLinuxDefaultPath('/a', undefined, { env: { PATH }, timeoutMs })).toEqual({
    success: false,
    reason,
    error,
  });
});

test.each([
  ['/sessions/s/mnt/a/b', 'vm', '/work/a/b'],
  ['/sessions/s/mnt/out/b', 'vm', '/x/out/b'],
  ['/sessions/s/mnt/twin/b', 'vm', null],
  ['/sessions/s/mnt/../b', 'vm', null],
  ['/sessions/s/mnt/a', 'local', null],
  ['relative', 'local', null],
])('resolves %s in %s', (file, environment, expected) => {
  const context = {
    worktreePath: '/work',
    outputDirectory: '/x/out',
    additionalDirectories: ['/y/twin', '/z/twin'],
  };
  expect(resolveHostPath(file, context, environment, () => '/sessions/s/mnt')).toBe(expected);
});

test('offers an editor that is installed while the application runs', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const tools: LocalDevToolInfo[] = [];
  const targets = new RegisteredTargets({
    discoverTools: async () => [...tools],
    launchTool: async () => true,
    openDefault: async () => ({ success: true }),
    showInFolder: async () => {},
  });
  expect(await targets.list('/work')).toEqual([]);
  tools.push({ id: 'code', name: 'Code', appPath: '/usr/bin/code', icon: null, installed: true });
  vi.advanceTimersByTime(6 * 60_000);
  expect(await targets.list('/work')).toMatchObject([{ name: 'Code' }]);
});

test('discovers tools on macOS and Windows', async () => {
  const found = async (platform: string, host: ProbeHost) =>
    (await discoverLocalDevTools(platform, host)).flatMap(({ appPath }) => appPath ?? []);
  const bundles = ['/Volumes/x/Xcode.app', '/Applications/PyCharm CE.app'];
  expect(
    await found(
      'darwin',
      createHost([...bundles, '/Applications/RiderX.app'], {
        '"Xcode.app"': `/gone/Xcode.app\n${bundles[0]}`,
      }),
    ),
  ).toEqual(bundles);
  const programs = ['C:\\Code\\Code.exe', 'C:\\Apps\\Sub lime\\sublime_text.exe'];
  const host = createHost([...programs, 'C:\\Code\\x\\bin\\code.cmd'], {
    '$PATH:code': 'C:\\Code\\x\\bin\\code.cmd\r\n',
    'App Paths\\sublime_text.exe':
      '    (Default)    REG_EXPAND_SZ    %Programs%\\Sub lime\\sublime_text.exe -n\r\n',
  });
  expect(await found('win32', host)).toEqual(programs);
});

test('Windows offers the programs of the registry, and macOS notices a removed one', async () => {
  const host = createHost(['C:\\W\\write.exe'], {
    '.txt\\UserChoice': '    ProgId    REG_SZ    Text.1\r\n',
    'HKCR\\Text.1\\shell': '    (Default)    REG_SZ    "C:\\W\\write.exe" "%1"\r\n',
  });
  const windows = new WindowsFileApplicationProvider({ host, spawnDetached: async () => true });
  expect(await windows.list('C:\\a.txt')).toMatchObject({
    apps: [{ name: 'write' }],
    defaultAppIdentifier: 'C:\\W\\write.exe',
  });

  const stderr =
    'LSCopyApplicationURLsForBundleIdentifier() failed while trying to determine the application with bundle identifier a.b.\n';
  const mac = new MacFileApplicationProvider({
    host,
    open: () => Promise.reject(Object.assign(new Error('gone'), { code: 1, stderr })),
  });
  const onUnavailable = vi.fn<() => void>();
  await expect(mac.open('/a', 'a.b', { onUnavailable })).rejects.toThrow('gone');
  await expect(mac.open('/a', 'other', { onUnavailable })).rejects.toThrow('gone');
  expect(onUnavailable).toHaveBeenCalledOnce();
});

test('a refusal on macOS shows the guide, and is reported even if the guide fails', async () => {
  const guide = vi.fn<() => Promise<void>>().mockRejectedValue(new Error('no window'));
  const refuse = () => Promise.reject(Object.assign(new Error('no'), { code: 'EPERM' }));
  await expect(
    withSystemFileAccess(refuse, undefined, { platform: 'darwin', guide }),
  ).rejects.toMatchObject({ code: 'FILE_ACCESS_DENIED' });
  expect(guide).toHaveBeenCalledOnce();
});
