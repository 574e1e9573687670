import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { WindowsAppRegistration } from './app-registration.ts';
import { createShortcutFiles, type Shortcut, type ShortcutFiles } from './shortcut-files.ts';

const classId = '{1}';
const emptyShortcut: Shortcut = {
  target: '',
  cwd: '',
  args: '',
  icon: 'old.ico',
  iconIndex: 3,
  description: 'Old',
  appUserModelId: '',
  toastActivatorClsid: '',
};

/** An installed copy in a folder, with shortcuts that are JSON files. */
function install({ hasLauncher = false } = {}) {
  const root = temporaryDirectory();
  const written: Record<string, unknown> = {};
  const calls: string[][] = [];
  const stored = new Map<string, Shortcut>();
  const put = (file: string, fields: Partial<Shortcut>): string => {
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, '');
    stored.set(file, { ...emptyShortcut, ...fields });
    return file;
  };
  if (hasLauncher) writeFileSync(path.join(root, 'Launcher.exe'), '');
  const icon = path.join(root, 'window-icon.ico');
  const shortcuts: Pick<ShortcutFiles, 'read' | 'write'> = {
    async read(file) {
      const shortcut = stored.get(file);
      if (!shortcut) throw new Error('Not a shortcut');
      return shortcut;
    },
    async write(file, mode, fields) {
      written[file] = { mode, ...fields };
      return true;
    },
  };
  const runProgram: RunProgram = async (file, args) => {
    calls.push([file, ...args]);
    return { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
  };
  const executable = path.join(root, '1.2.3', 'app.exe');
  const registration = new WindowsAppRegistration({
    appId: 'com.example',
    name: 'Example',
    installation: { isPackaged: true, platform: 'win32', executable, appPath: root },
    environment: { APPDATA: path.join(root, 'a'), PUBLIC: path.join(root, 'p') },
    desktopDirectory: path.join(root, 'p', 'Desktop'),
    iconPath: icon,
    shortcuts,
    runProgram,
    log: silentLogger,
  });
  return { root, registration, put, written, calls, executable, icon };
}

it('looks for shortcuts in the menus and on the desktops, each place once', () => {
  const { root, registration } = install();
  const paths = registration.getShortcutCandidatePaths().map((file) => path.relative(root, file));
  expect(paths).toEqual([
    'a/Microsoft/Windows/Start Menu/Programs/Example/Example.lnk',
    'a/Microsoft/Windows/Start Menu/Programs/Example.lnk',
    'p/Desktop/Example.lnk',
  ]);
});

it('adds a shortcut to the Start menu only if the application has none there', async () => {
  const { registration, put, written } = install();
  const [installed, own, onDesktop] = registration.getShortcutCandidatePaths();
  put(onDesktop!, {});
  await registration.registerShortcuts(classId);
  expect(written).toMatchObject({ [onDesktop!]: { mode: 'update' }, [own!]: { mode: 'replace' } });

  delete written[own!];
  put(installed!, {});
  await registration.registerShortcuts(classId);
  expect(Object.keys(written)).toEqual([onDesktop, installed]);
});

it('repairs a shortcut and keeps what else it holds', async () => {
  const { root, registration, put, written, executable } = install();
  const own = put(path.join(root, 'own.lnk'), { target: '/old/app.exe', cwd: '/work', args: '-x' });
  const empty = put(path.join(root, 'empty.lnk'), {});
  expect(await registration.repairShortcut(own, classId)).toBe(true);
  expect(await registration.repairShortcut(empty, classId)).toBe(true);
  expect(written[own]).toEqual({
    mode: 'update',
    target: '/old/app.exe',
    cwd: '/work',
    args: '-x',
    icon: '',
    iconIndex: 0,
    description: 'Old',
    appUserModelId: 'com.example',
    toastActivatorClsid: classId,
  });
  expect(written[empty]).toMatchObject({ target: executable, cwd: path.dirname(executable) });
  expect(await registration.repairShortcut(path.join(root, 'missing.lnk'), classId)).toBe(false);
  writeFileSync(path.join(root, 'damaged.lnk'), '');
  expect(await registration.repairShortcut(path.join(root, 'damaged.lnk'), classId)).toBe(false);
});

it('starts the launcher, without arguments, where there is one', async () => {
  const { root, registration, put, written } = install({ hasLauncher: true });
  const own = put(path.join(root, 'own.lnk'), { target: '/old/app.exe', cwd: '/work', args: '-x' });
  await registration.repairShortcut(own, classId);
  const launcher = { target: path.join(root, 'Launcher.exe'), cwd: root };
  expect(written[own]).toMatchObject({ ...launcher, args: '' });
  expect(await registration.ensurePerUserStartMenuShortcut(classId)).toBe(true);
  const menu = registration.getPerUserStartMenuShortcutPath()!;
  expect(written[menu]).toMatchObject({ ...launcher, mode: 'replace', description: 'Example' });
});

it('registers the icon if there is one', async () => {
  const { registration, calls, icon } = install();
  await registration.registerApplicationIcon();
  expect(calls).toEqual([]);
  writeFileSync(icon, '');
  await registration.registerApplicationIcon();
  const key = String.raw`HKCU\Software\Classes\AppUserModelId\com.example`;
  expect(calls).toEqual([
    ['reg.exe', 'add', key, '/v', 'IconUri', '/t', 'REG_SZ', '/d', icon, '/f'],
  ]);
});

it('passes the values to PowerShell as data', async () => {
  const scripts: string[] = [];
  const output = JSON.stringify({ ...emptyShortcut, target: 'C:/App/应用.exe' });
  const files = createShortcutFiles(async (_file, args) => {
    scripts.push(Buffer.from(args.at(-1)!, 'base64').toString('utf16le'));
    return { exitCode: 0, stdout: `${output}\r\n`, stderr: '', timedOut: false, truncated: false };
  });
  expect((await files.read("C:/'; exit; '.lnk")).target).toBe('C:/App/应用.exe');
  expect(scripts[0]).not.toContain('exit;');
});
