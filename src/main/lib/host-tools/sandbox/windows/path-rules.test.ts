import { linkSync, symlinkSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { trimEnvironmentState } from '../../shell/session-environment.ts';
import { writeFiles } from '../test/files.ts';
import { resolveVzxPowerShellNativeCommandAliases } from './images/native-commands.ts';
import {
  type ImageContext,
  resolveVzxHostPathCommandFileRead,
  resolveVzxHostPathProcessImage,
  resolveVzxProcessImage,
} from './images/process-images.ts';
import {
  resolveVzxToolchainStateAccess,
  resolveVzxToolchainStateDirectoryPreparation,
} from './images/toolchain-state.ts';
import {
  collectVzxAncestorMetadataPaths,
  createVzxWindowsExecutionPathFilter,
  resolveVzxPathCapabilities,
} from './path-rules.ts';
import { programImage } from './test/stand-ins.ts';

function setUp() {
  const home = temporaryDirectory();
  const programs = [
    'python/python.exe',
    'venv/Scripts/python3.12.exe',
    'venv/Scripts/pythonx.exe',
    'shell/pwsh.exe',
    'bare/pwsh.exe',
    '.cargo/bin/rustup.exe',
    '.cargo/bin/other.exe',
    '.rustup/toolchains/stable/bin/rustc.exe',
    'tools/tool.exe',
    'apps/package/app.exe',
    'apps/loose.exe',
    '.ssh/tool.exe',
  ];
  const at = writeFiles(home, {
    ...Object.fromEntries(programs.map((name) => [name, programImage])),
    'python/Lib/os.py': '',
    'venv/pyvenv.cfg': `home = ${home}/python\r\n`,
    'shell/pwsh.dll': '',
    'tools/short.exe': programImage.subarray(0, 63),
    'tools/plain.sh': 'echo',
    'tools/run': '#!/bin/sh',
    'tools/run.ps1': '',
    'local/Microsoft/PowerShell/ModuleAnalysisCache': '',
  });
  linkSync(at('.cargo/bin/rustup.exe'), at('.cargo/bin/cargo.exe'));
  symlinkSync(at('apps/package/app.exe'), at('tools/app.exe'));
  symlinkSync(at('apps/loose.exe'), at('tools/loose.exe'));
  const context: ImageContext = {
    platform: 'win32',
    deniedPaths: [at('.SSH')],
    hostPathEntries: [at('tools'), at('.ssh')],
    isPolicyReadable: () => false,
    userProfile: home,
    localAppData: at('local'),
    windowsAppsRoot: at('apps'),
  };
  return { home, at, context };
}

test.each<[string, string?, string[]?]>([
  ['venv/Scripts/python3.12.exe', 'python', ['venv', 'python']],
  ['shell/pwsh.exe', 'powershell', ['shell']],
  ['.cargo/bin/cargo.exe', 'rustup', ['.rustup']],
  ['.rustup/toolchains/stable/bin/rustc.exe', 'rustup', ['.rustup']],
  ['tools/tool.exe', 'host_path', []],
  ['tools/app.exe', 'windows_app_alias', ['apps/package']],
  ['venv/Scripts/pythonx.exe'],
  ['bare/pwsh.exe'],
  ['.cargo/bin/other.exe'],
  ['tools/short.exe'],
  ['tools/loose.exe'],
  ['.ssh/tool.exe'],
])('the image %s resolves to %s', (name, kind, roots) => {
  const { at, context } = setUp();
  const resolve = (given: ImageContext) =>
    resolveVzxProcessImage(at(name), given) ?? resolveVzxHostPathProcessImage(at(name), given);
  const image = resolve(context);
  expect([image?.kind, image?.readRoots]).toEqual([kind, roots?.map(at)]);
  expect(resolve({ ...context, platform: 'linux' })).toBeUndefined();
});

test('only scripts and native commands are found on the path', () => {
  const { at, context } = setUp();
  const readable = ['run', 'run.ps1', 'plain.sh', 'tool.exe'].filter((name) =>
    resolveVzxHostPathCommandFileRead(at(`tools/${name}`), context),
  );
  expect(readable).toEqual(['run', 'run.ps1']);
  expect(
    resolveVzxPowerShellNativeCommandAliases('run; tool -x | missing', [at('tools')], '.PS1; .exe'),
  ).toEqual([{ name: 'tool', path: at('tools/tool.exe') }]);
});

test('a toolchain may write its own state files, unless they are linked', () => {
  const { at, context } = setUp();
  const path = at('local/Microsoft/PowerShell/ModuleAnalysisCache');
  const request = {
    requestId: '1',
    api: 'CreateFileW',
    operation: 'write',
    objectType: 'file',
    imagePath: at('shell/pwsh.exe'),
    path,
  } as const;
  expect(resolveVzxToolchainStateAccess(request, context)).toMatchObject({
    kind: 'powershell',
    path,
  });
  expect(
    resolveVzxToolchainStateAccess(
      { ...request, path: at('local/Microsoft/PowerShell/profile.ps1') },
      context,
    ),
  ).toBeUndefined();
  linkSync(path, at('victim'));
  expect(resolveVzxToolchainStateAccess(request, context)).toBeUndefined();
  const creation = {
    ...request,
    api: 'CreateDirectoryW',
    operation: 'create',
    objectType: 'directory',
    knownFolderContext: 'LocalAppData',
  } as const;
  const prepare = (name: string) =>
    resolveVzxToolchainStateDirectoryPreparation({ ...creation, path: at(name) }, context)?.kind;
  expect(['local/Microsoft/Windows/PowerShell', 'local/Other'].map(prepare)).toEqual([
    'powershell',
    undefined,
  ]);
});

test('grants merge by case, and neither ancestors nor the path reach further than they must', () => {
  const grant = (path: string, access: 'readonly' | 'readwrite') => ({
    path,
    access,
    source: 'test',
  });
  expect(
    resolveVzxPathCapabilities(
      [grant('/A', 'readonly'), grant('/a', 'readwrite'), grant('/x/y', 'readwrite')],
      ['/X'],
    ),
  ).toEqual([{ ...grant('/a', 'readwrite'), lifetime: 'execution' }]);
  expect(
    collectVzxAncestorMetadataPaths(['/users/me', '/users/me/a', '/d/e/f'], [], '/users/me'),
  ).toEqual(['/users/me', '/d', '/d/e']);
  const { home, at } = setUp();
  const passes = createVzxWindowsExecutionPathFilter(
    at('venv'),
    at('git'),
    [at('venv/Scripts')],
    home,
  );
  const entries = ['tools', 'venv/Scripts', 'venv', '.ssh', 'missing', 'tools/run', '.'].map(at);
  expect([...entries, 'tools', `/${at('tools')}`].filter(passes)).toEqual(entries.slice(0, 2));
});

test("a session's variables are trimmed oldest first", () => {
  const state = {
    values: new Map(Object.entries({ A: '1', B: '文文', C: '3' })),
    unsetNames: new Set(['D', 'E']),
  };
  trimEnvironmentState(state, { maxEntries: 4, maxBytes: 8 });
  expect([...state.values.keys(), ...state.unsetNames]).toEqual(['C', 'D', 'E']);
  trimEnvironmentState(state, { maxEntries: 1, maxBytes: 8 });
  expect([...state.values.keys(), ...state.unsetNames]).toEqual(['E']);
});
