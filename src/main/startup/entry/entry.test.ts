import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { appendEntryDiagnostic } from '#main/lib/observability/start-log.ts';
import { getExpectedEntryUserDataDirName } from '#main/lib/system/entry-names.ts';
import { sqlitePackage } from '#platform/system/sqlite-package.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { entryText, getEntryLanguage } from './entry-text.ts';
import { applyHarmonyEntryPatches, applyHarmonyUserDirPaths } from './harmony.ts';
import { assertNativeModulesPresent } from './native-modules.ts';
import { resolveEntryUserDataPath } from './user-data.ts';
import { launchWorkerEntry, WORKER_ENTRY_ENV_KEY } from './worker-entry.ts';

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

function createTree(files: Record<string, string>): string {
  const root = temporaryDirectory();
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), content);
  }
  return root;
}

it('gives each channel a directory of its own', () => {
  const names = ['dev', 'canary', 'stable', 'other'].map(getExpectedEntryUserDataDirName);
  expect(names).toEqual(['ZevudAzevUDDev', 'ZevudAzevUDCanary', 'ZevudAzevUD', 'ZevudAzevUD']);
});

it('picks the closest language that has a text', () => {
  const locales = ['zh_Hant_HK', 'zh-Hant-TW', 'zh-CN', 'pt-PT', 'ja', 'fr-FR'];
  expect(locales.map(getEntryLanguage)).toEqual(['zh-HK', 'zh-TW', 'zh', 'pt-BR', 'ja', 'en']);
  const key = 'entry.unknown.title';
  const tables = [{ 'zh-TW': 'tw {a}{a}', zh: 'zh' }, { zh: 'zh', en: 'en' }, { en: 'en' }, {}];
  const texts = tables.map((table) => entryText(key, { a: 1 }, 'zh-HK', { [key]: table }));
  expect(texts).toEqual(['tw 11', 'zh', 'en', key]);
});

it.each([
  ['win32', 0],
  ['darwin', 1],
])('writes diagnostics on %s to the shared directory %i time(s)', (platform, count) => {
  const [own, sharedDirectory] = [temporaryDirectory(), temporaryDirectory()];
  appendEntryDiagnostic('event', {}, { platform, temporaryDirectory: own, sharedDirectory });
  const line = readFileSync(path.join(own, readdirSync(own)[0]!), 'utf8');
  expect(JSON.parse(line)).toMatchObject({ event: 'event', platform, isPackaged: false });
  expect(readdirSync(sharedDirectory)).toHaveLength(count);
});

it.each([
  ['ok', '', 'ok/App', 'initialized ensure.start current.success'],
  ['ok', 'other', 'other', 'ensure.start current.success'],
  ['ok', 'file/x', 'ok/App', 'ensure.start current.failed manual.success'],
  ['file', '', 'file/App', 'initialize.failed ensure.start current.failed manual.failed'],
])('resolves the user data in "%s" with the option "%s"', (appData, given, expected, steps) => {
  const root = createTree({ file: '' });
  const events: string[] = [];
  const result = resolveEntryUserDataPath({
    argv: given ? [`--user-data-dir=${path.join(root, given)}`] : [],
    appData: path.join(root, appData),
    userDataDirName: 'App',
    appendDiagnostic: (event) => events.push(event.replace('entry.userData.', '')),
  });
  expect([path.relative(root, result), events.join(' ')]).toEqual([expected, steps]);
});

it('names the native modules that an installation lacks', () => {
  const installPath = createTree({ [`node_modules/${sqlitePackage}/package.json`]: '{}' });
  const trpcDetails = { kind: 'start', missingModules: '  - @napi-rs/keyring' };
  expect(() => assertNativeModulesPresent(installPath)).toThrow(
    expect.objectContaining({ trpcDetails }),
  );
  expect(() => assertNativeModulesPresent()).not.toThrow();
});

it('runs only the packaged worker script', async () => {
  const script = 'workers/uvt/uvt-worker-bootstrap.mjs';
  const root = createTree({ [script]: 'throw new Error("worker ran")', 'other.mjs': '' });
  symlinkSync(path.join(root, script), path.join(root, 'link'));
  const launch = (entry: string, resources = root) =>
    launchWorkerEntry({ [WORKER_ENTRY_ENV_KEY]: entry }, resources);
  await expect(launch(script)).rejects.toThrow('must be an absolute path');
  await expect(launch(root)).rejects.toThrow('cannot be resolved to a file');
  await expect(launch(`${root}/other.mjs`)).rejects.toThrow('does not match');
  await expect(launch(`${root}/link`, '/nowhere')).rejects.toThrow('is unavailable');
  const environment = { [WORKER_ENTRY_ENV_KEY]: `${root}/link` };
  await expect(launchWorkerEntry(environment, root)).rejects.toThrow('worker ran');
  expect(environment).toEqual({});
});

describe('on HarmonyOS', () => {
  const [persistent, legacy] = ['home/.config/App', 'home/.zevudazevud/App'];

  function redirect(root: string) {
    const environment: NodeJS.ProcessEnv = { DEVIZOVEV_OHOS_HOME: path.join(root, 'home') };
    const events: string[] = [];
    const userData = applyHarmonyUserDirPaths({
      sandbox: path.join(root, 'sandbox'),
      userDataDirName: 'App',
      environment,
      appendDiagnostic: (event) => events.push(event.replace('entry.ohos.', '')),
    });
    const home = path.relative(root, environment.HOME!);
    return { userData: path.relative(root, userData), home, events: events.join(' '), environment };
  }

  it('the build counts as packaged', () => {
    const [environment, build] = [{}, { isPackaged: false }];
    applyHarmonyEntryPatches(environment, build);
    expect([environment, build]).toMatchObject([{ WS_NO_BUFFER_UTIL: '1' }, { isPackaged: true }]);
  });

  it.each([
    [{}, persistent, 'home', 'homeRedirect'],
    [{ [`${legacy}/identity-isolation.flag`]: '7' }, legacy, 'home', 'identitySourceRetained'],
    [{ 'sandbox/data/agents.identity-v2.db': '' }, 'sandbox', 'sandbox', 'identitySourceRetained'],
    [
      {
        [`${legacy}/identity-isolation.flag`]: '7\n',
        [`${legacy}/data/agents.db`]: '',
        'sandbox/a': '',
      },
      persistent,
      'home',
      'legacyUserDataMigrated legacyUserDataCleared homeRedirect',
    ],
    [
      { [`${persistent}/data/agents.db`]: '', 'sandbox/data/agents.identity-v2.db': '' },
      persistent,
      'home',
      'homeRedirect',
    ],
    [{ home: '' }, 'sandbox', 'sandbox', 'homeRedirect.fallback'],
  ])('the data of %j ends up in %s', (files, userData, home, events) => {
    expect(redirect(createTree(files))).toMatchObject({ userData, home, events });
  });

  it('the sandbox is emptied after its data has moved, and a later fallback says where the data is', () => {
    const root = createTree({ 'sandbox/data/agents.db': 'db' });
    redirect(root);
    expect(readFileSync(path.join(root, persistent, 'data/agents.db'), 'utf8')).toBe('db');
    expect(readdirSync(path.join(root, 'sandbox'))).toEqual(['.ohos-user-dir-active']);
    const { environment } = redirect(createTree({ home: '', 'sandbox/.ohos-user-dir-active': '' }));
    expect(environment.DEVIZOVEV_OHOS_DATA_IN_USER_DIR).toBe('1');
  });

  it('a file that was not copied is neither overwritten nor deleted', () => {
    const root = createTree({ 'sandbox/a': 'old', [`${persistent}/a`]: 'new' });
    expect(redirect(root).events).toContain('sandboxUserDataClear.failed');
    const read = (name: string) => readFileSync(path.join(root, name, 'a'), 'utf8');
    expect([read('sandbox'), read(persistent)]).toEqual(['old', 'new']);
  });

  it('a failed copy leaves no database that would pass for a complete one', () => {
    const root = createTree({ 'sandbox/data/agents.db': 'db' });
    execFileSync('mkfifo', [path.join(root, 'sandbox/pipe')]);
    expect(redirect(root).events).toBe('sandboxUserDataMigrate.failed homeRedirect');
    expect(readdirSync(path.join(root, persistent))).toEqual([]);
    expect(existsSync(path.join(root, 'sandbox/data/agents.db'))).toBe(true);
  });
});
