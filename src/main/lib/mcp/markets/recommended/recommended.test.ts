import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ConnectorAppIcons } from './app-icons.ts';
import { BrowserDetection } from './browser-detection.ts';
import { ConnectorLifecycle } from '../../lifecycle/connector-lifecycle.ts';
import { createFileIconReader, type ReadFileIcon } from './file-icon.ts';
import { microsoftApplications } from './icon-definitions.ts';
import { collectAppleState, collectMs365State } from './native-connectors.ts';
import { checkPermission, type PlatformPermissionCheck } from './permission-checks.ts';
import { RecommendedConnectors } from './recommended-connectors.ts';

/** Answers a program call whose text contains a key of `outputs`. Every other call fails. */
function programs(outputs: Record<string, string>): RunProgram {
  return async (file, args) => {
    const call = [file, ...args].join(' ');
    const found = Object.entries(outputs).find(([part]) => call.includes(part));
    const result = { stderr: '', timedOut: false, truncated: false };
    return { ...result, exitCode: found ? 0 : 1, stdout: found?.[1] ?? 'ignored' };
  };
}

const value = (text: string) => `\r\nKEY\r\n    (Default)    REG_SZ    ${text}\r\n`;
const skorv = String.raw`"D:\Apps\Skorv\skorv.exe" --single "%1.exe"`;
const handlers = (scheme: string) =>
  `({ LSHandlerRoleAll = "com.apple.mail"; LSHandlerURLScheme = mailto; },
    { LSHandlerRoleAll = "com.microsoft.edgemac";\n LSHandlerURLScheme = ${scheme}; })`;

test.each([
  ['openharmony', {}, [], { type: 'harmony', isDefault: true }],
  [
    'win32',
    {
      ProgId: value('MSEdgeHTM'),
      'chrome.exe': value('C:\\c.exe'),
      'msedge.exe': value('C:\\e.exe'),
    },
    [],
    { type: 'edge', isDefault: true },
  ],
  [
    'win32',
    { ProgId: value('FirefoxURL-3'), 'msedge.exe': value('C:\\e.exe') },
    [],
    { type: 'edge', isDefault: false },
  ],
  [
    'win32',
    { ProgId: value('ChromeHTML'), 'Skorv\\shell': value(skorv) },
    [String.raw`D:\Apps\Skorv\skorv.exe`],
    { type: 'skorv', isDefault: false },
  ],
  [
    'darwin',
    { LSHandlers: handlers('https') },
    ['/Applications/Microsoft Edge.app'],
    { type: 'edge', isDefault: true },
  ],
  [
    'linux',
    { 'xdg-settings': 'chromium.desktop\n' },
    ['/snap/bin/chromium', '/usr/bin/google-chrome'],
    { type: 'chromium', isDefault: true },
  ],
  [
    'linux',
    { 'xdg-settings': 'google-chrome.desktop\n' },
    ['/usr/bin/skorv-browser'],
    { type: 'skorv', isDefault: false },
  ],
  ['linux', {}, [], undefined],
])(
  'the browser to recommend on %s with %j and %j',
  async (platform, outputs, files: string[], expected) => {
    const detection = new BrowserDetection({
      platform,
      runProgram: programs(outputs as Record<string, string>),
      homeDirectory: '/home/ann',
      exists: async (file) => files.includes(file),
    });
    const found = await detection.detectRecommendedBrowser();
    expect(found && { type: found.type, isDefault: found.isDefault }).toEqual(expected);
  },
);

const longIcon = `data:image/png;base64,${'A'.repeat(100)}`;

function createIcons(overrides: Partial<ConstructorParameters<typeof ConnectorAppIcons>[0]>) {
  return new ConnectorAppIcons({
    platform: 'win32',
    runProgram: programs({}),
    readFileIcon: async () => '',
    appleApplications: {},
    microsoftApplications,
    windowsEnvironment: () => ({}),
    temporaryDirectory: temporaryDirectory(),
    exists: async () => false,
    log,
    ...overrides,
  });
}

test('an Apple application icon is converted, and searched again until it is found', async () => {
  const application = path.join(temporaryDirectory(), 'Notes.app');
  const resources = path.join(application, 'Contents', 'Resources');
  mkdirSync(resources, { recursive: true });
  for (const name of ['Document.icns', 'MyAppIcon.ICNS'])
    writeFileSync(path.join(resources, name), '');
  const converted: string[] = [];
  let works = false;
  const icons = createIcons({
    platform: 'darwin',
    appleApplications: { notes: application },
    runProgram: async (_file, args) => {
      converted.push(path.basename(args[3]!));
      if (works) writeFileSync(args[5]!, 'png');
      const exitCode = works ? 0 : 1;
      return { exitCode, stdout: '', stderr: '', timedOut: false, truncated: false };
    },
  });
  expect(await icons.readAppleConnectorAppIcon('notes')).toBeUndefined();
  works = true;
  const found = await icons.readAppleConnectorAppIcon('notes');
  expect(found).toBe(`data:image/png;base64,${Buffer.from('png').toString('base64')}`);
  expect(await icons.readAppleConnectorAppIcon('notes')).toBe(found);
  expect(converted).toEqual(['MyAppIcon.ICNS', 'MyAppIcon.ICNS']);
});

test('a Windows application icon comes from the Start menu, and a missing one is not searched again', async () => {
  const APPDATA = temporaryDirectory();
  const menu = path.join(APPDATA, 'Microsoft', 'Windows', 'Start Menu', 'Programs', 'Office');
  mkdirSync(menu, { recursive: true });
  writeFileSync(path.join(menu, 'OUTLOOK.LNK'), '');
  const readFileIcon = vi.fn<ReadFileIcon>(async () => longIcon);
  const icons = createIcons({ readFileIcon, windowsEnvironment: () => ({ APPDATA }) });
  const found = await icons.getMicrosoftConnectorWindowsAppIcons();
  expect(found).toMatchObject({ ms_mail: longIcon, ms_teams: undefined });
  writeFileSync(path.join(menu, 'Microsoft Teams.lnk'), '');
  expect(await icons.getMicrosoftConnectorWindowsAppIcons()).toEqual(found);
  expect(readFileIcon.mock.calls.every(([file]) => file.endsWith('OUTLOOK.LNK'))).toBe(true);
  const elsewhere = createIcons({ platform: 'linux', readFileIcon });
  expect(Object.values(await elsewhere.getMicrosoftConnectorWindowsAppIcons())).toEqual(
    Array(11).fill(undefined),
  );
});

test('the desktop’s icon of a file is read without its path in a script', async () => {
  const file = String.raw`C:\My $(calc)\"a".lnk`;
  for (const [platform, program] of [
    ['win32', 'powershell.exe'],
    ['darwin', 'osascript'],
  ] as const) {
    const runProgram = vi.fn<RunProgram>(programs({ [program]: 'cG5n\r\n' }));
    const readIcon = createFileIconReader({ platform, runProgram });
    expect(await readIcon(file, 64)).toBe('data:image/png;base64,cG5n');
    const [, args, { env = {} } = {}] = runProgram.mock.calls[0]!;
    expect([...args, env.NUVIKWORK_ICON_FILE]).toContain(file);
    expect(args.some((text) => text !== file && text.includes('calc'))).toBe(false);
  }
  const failing = createFileIconReader({ platform: 'win32', runProgram: programs({}) });
  await expect(failing(file, 64)).rejects.toThrow('failed');
  expect(
    await createFileIconReader({ platform: 'linux', runProgram: programs({}) })(file, 64),
  ).toBe('');
});

test('permissions are checked by the system, and unknown kinds are refused', async () => {
  const checkPlatform = vi.fn<PlatformPermissionCheck>(async () => true);
  const check = (kind: string, runProgram = programs({ osascript: 'System Events' })) =>
    checkPermission(kind, { runProgram, checkPlatform });
  expect(
    await Promise.all(['microphone', 'automation', 'everything'].map((kind) => check(kind))),
  ).toEqual([true, true, false]);
  expect(await check('automation', programs({}))).toBe(false);
  expect(checkPlatform).toHaveBeenCalledExactlyOnceWith('microphone');
});

test('built-in connectors are uninstalled and described by their own area', async () => {
  const lifecycle = new ConnectorLifecycle(() => 'ann');
  const connectors = new RecommendedConnectors(lifecycle);
  lifecycle.markConnectorReadyIfInstalled('agent');
  expect(lifecycle.getConnectorLifecycleRecord('agent').ready).toBe(false);
  lifecycle.markConnectorInstalled('agent');
  const uninstallAgent = vi.fn<() => Promise<void>>(async () =>
    lifecycle.markConnectorNotReady('agent'),
  );
  const dispose = connectors.register('browser', {
    isAgentMode: () => true,
    agentLifecycleId: 'agent',
    uninstallAgent,
    uninstallExtensionRelay: async () => {},
  });
  expect(await connectors.uninstallRecommendedConnector('browser')).toEqual({
    installed: true,
    ready: false,
  });
  dispose();
  expect(await connectors.uninstallRecommendedConnector('browser')).toEqual({
    installed: false,
    ready: false,
  });
  expect(uninstallAgent).toHaveBeenCalledOnce();

  const apple = async () => ({
    connectors: [
      { id: 'notes', enabled: true },
      { id: 'mail', appName: 'Mail', enabled: false },
    ],
  });
  expect(await collectAppleState({ getAppleConnectorsStatus: apple })).toMatchObject({
    enabled: true,
    authState: 'none',
    capabilities: [
      { displayName: { en: 'notes' } },
      { displayName: { en: 'Mail' }, enabled: false },
    ],
  });
  const subConnectors = [
    { id: 'ms_mail', enabled: true },
    { id: 'ms_directory', enabled: true },
  ];
  const state = await collectMs365State({
    getStatus: async () => ({
      enabled: true,
      authState: 'connected',
      orgMode: false,
      subConnectors,
    }),
    isSubConnectorVisible: (id, orgMode) => orgMode || id !== 'ms_directory',
  });
  expect(state).toMatchObject({ authState: 'authenticated', capabilities: [{ id: 'ms_mail' }] });
});
