import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { delay } from '#shared/async/abort.ts';
import type { DesktopApi } from '../src/page-bridge/desktop-api.ts';
import { Device, exitCode } from './device.ts';
import { meetPerson } from './meet-person.ts';
import { Person } from './person.ts';
import startModules from './start-modules.json' with { type: 'json' };

function readSavedBounds(device: Device): unknown {
  const file = path.join(device.userData, 'data/agents.identity-v2.db');
  const database = new Database(file, { readonly: true });
  try {
    const query = database.prepare("SELECT value FROM app_settings WHERE key = 'mainWindowBounds'");
    return JSON.parse((query.pluck().get() as string | undefined) ?? '{}');
  } finally {
    database.close();
  }
}

/** Returns the loaded modules that `start-modules.json` does not name, neither themselves nor by their folder. */
function findNewModules(loaded: readonly string[]): string[] {
  const known = Object.values(startModules).flat();
  return loaded.filter((name) => {
    // Every feature declares its start-up tasks in a small module of its own.
    if (isBuiltin(name) || name.endsWith('/startup.js')) return false;
    return !known.some((entry) => name === entry || name.startsWith(`${entry}/`));
  });
}

describe('on a new device', () => {
  const device = new Device();
  // With the options and variables that users have.
  device.savesProcessorTime = false;
  device.variables = { LANG: 'zh_CN.UTF-8' };
  beforeAll(() => device.startApplication());
  afterAll(() => device.dispose());

  it('starts in the system’s language, also with a browser that lacks its translations', async () => {
    await expect.poll(() => device.page.getByRole('button').allInnerTexts()).toContain('登录');
  });

  it('connects its page, and no frame in it, with the main process', async () => {
    const { page } = device;
    const answers = await page.evaluate(async () => {
      const channel = window.shell.channel('rpc');
      const ask = (id: number, type: string, path: string): Promise<unknown> =>
        new Promise((resolve) => {
          channel.listen((reply) => (reply as { id: number }).id === id && resolve(reply));
          channel.post({ id, type, path });
        });
      return [await ask(-1, 'query', 'app.info'), await ask(-2, 'subscription', 'app.services')];
    });
    expect(answers).toMatchObject([
      { id: -1, data: { version: expect.any(String) } },
      { id: -2, data: expect.arrayContaining(['database']) },
    ]);

    const hasDesktopApi = (): string => `${typeof window.desktopApi} ${typeof window.shell}`;
    expect(await page.evaluate(hasDesktopApi)).toBe('object object');
    // Nobody has signed in on a new device.
    expect(await page.evaluate(() => window.desktopApi?.isStartupAuthorizationSatisfied())).toBe(
      false,
    );
    const runsInjectedScript = await page.evaluate(() => {
      const text = 'document.body.dataset.injected = "1"';
      document.body.append(Object.assign(document.createElement('script'), { text }));
      return 'injected' in document.body.dataset;
    });
    expect(runsInjectedScript).toBe(false);
    await page.evaluate(() => {
      document.body.append(Object.assign(document.createElement('iframe'), { src: '/index.html' }));
    });
    await expect.poll(() => page.frames()[1]?.url()).toContain('/index.html');
    await page.frames()[1]!.waitForLoadState();
    expect(await page.frames()[1]!.evaluate(hasDesktopApi)).toBe('undefined undefined');
    const tuned = device.processes().filter(({ environment }) => /\bMALLOC_/.test(environment));
    expect(tuned.map(({ pid }) => pid)).toEqual([device.application.pid]);
  });

  it('opens its window where it was', async () => {
    const findWindow = async () => {
      const session = await device.page.context().newCDPSession(device.page);
      return { session, ...(await session.send('Browser.getWindowForTarget')) };
    };
    const { session, windowId } = await findWindow();
    const bounds = { left: 40, top: 50, width: 700, height: 500 };
    await session.send('Browser.setWindowBounds', { windowId, bounds });
    await expect.poll(() => readSavedBounds(device)).toMatchObject({ width: 700 });
    expect(await device.quit()).toBe(0);

    await device.startApplication(['nuvikwork://settings/keyboard']);
    expect((await findWindow()).bounds).toMatchObject(bounds);
  });

  it('runs once, hears of the links of every launch, and ends with its window', async () => {
    const { application, page } = device;
    expect(await exitCode(device.launch(['nuvikwork://connectors']))).toBe(0);
    const heard = await page.evaluate(async () => {
      const { desktopApi } = window as unknown as { desktopApi: DesktopApi };
      const targets: unknown[] = [];
      await new Promise<void>((resolve) => {
        desktopApi.onDevizOvevConnectorNavigate((target) => {
          if (targets.push(target) === 2) resolve();
        });
        void desktopApi.notifyDeeplinkRendererReady();
      });
      return targets;
    });
    expect(heard).toEqual([{ settingsTab: 'keyboard' }, { mainView: 'connectors' }]);
    expect(application.exitCode).toBeNull();
    // It quits with its last window.
    await page.close();
    expect(await exitCode(application)).toBe(0);
  });
});

it('opens the profile of an earlier version with its tasks, settings, connectors and skills', async () => {
  const person = new Person();
  const { device } = person;
  onTestFinished(() => device.dispose());
  // Holds the home directory and the services' accounts after some work in the window of commit ff45875's build.
  const profile = path.resolve('e2e/fixtures/earlier-profile.tar.gz');
  execFileSync('tar', ['-xzf', profile, '-C', path.dirname(device.home)]);
  const moduleLog = path.join(device.temporary, 'modules');
  // The user has chosen English, which overrides the system's language.
  device.variables = { LANG: 'zh_CN.UTF-8', NUVIKWORK_MODULE_LOG: moduleLog };
  device.announcesServices = true;
  await device.startServices();
  await device.startApplication();
  await person.composer.waitFor();
  await person.button('Write a report about this folder').waitFor();
  const drawing = await device.page.waitForFunction(
    () => performance.getEntriesByName('first-drawing')[0]?.startTime,
  );
  const drawnAt = await drawing.evaluate((time) => performance.timeOrigin + time!);
  const loaded = readFileSync(moduleLog, 'utf8')
    .trim()
    .split('\n')
    .flatMap((line) => {
      const [time, name = ''] = line.split(' ');
      return Number(time) < drawnAt ? name : [];
    });
  // Import such a module on demand, or add it to the list if the start screen needs it.
  expect(findNewModules(loaded)).toEqual([]);
  // The tables of all texts take several megabytes.
  expect(loaded).not.toContain('src/shared/locale/page-texts.js');
  device.announceServices();

  await person.button('Write a report about this folder').click();
  await person.sees('This folder holds 2 files');
  expect(await person.reads()).toContain('The report is ready');
  await person.button(/Full access/).waitFor();
  expect(await person.page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');

  await person.openView('Skills');
  await person.page.getByRole('tab', { name: 'Installed' }).click();
  await person.sees('Writes offers');

  // The connector's tool returns the key from its encrypted configuration.
  const call = { name: 'mcp__nk-builtin__Diary__open', input: {} };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'It is open.' }]);
  await person.openView('Connectors');
  await person.sees('Connected · 1 tool');
  await person.startTask('Open my diary');
  await person.sees('It is open.');
  const requests = await device.control('requests', { path: '/v1/messages' });
  expect(JSON.stringify(requests)).toContain('Opened with plum-42');
});

it('leaves no process behind, however its command ends', async () => {
  const device = new Device();
  onTestFinished(() => device.dispose());
  const env = { PATH: process.env.PATH, HOME: device.home, TMPDIR: device.temporary };
  for (const signal of ['SIGINT', 'SIGKILL'] as const) {
    const command = spawn(process.execPath, ['scripts/run.mjs'], { env });
    let output = '';
    command.stdout.on('data', (text: Buffer) => (output += text.toString()));
    await expect.poll(() => output).toContain('Open this address');
    command.kill(signal);
    expect(await exitCode(command)).toBe(signal === 'SIGINT' ? 0 : null);
    await expect.poll(() => device.processes()).toEqual([]);
  }
});

it('comes back in the chosen deployment, with the same services and under the same command', async () => {
  const device = new Device();
  onTestFinished(() => device.dispose());
  mkdirSync(device.servicesFolder);
  symlinkSync(device.servicesFolder, path.join(device.home, 'nuvikwork-local-services'));
  const env = {
    PATH: process.env.PATH,
    CHROMIUM: process.env.CHROMIUM,
    HOME: device.home,
    XDG_DATA_HOME: device.home,
    TMPDIR: device.temporary,
    SHELL_MODE: 'headless',
    SHELL_TEST: '1',
    DOVRI_ENV: 'production',
  };
  const command = spawn(process.execPath, ['scripts/run.mjs'], { env, stdio: 'ignore' });
  const pidOf = (program: string) =>
    device.processes().find((running) => running.command.includes(`dist/${program}/index.js`))?.pid;
  // The window does not wait for the services, whose addresses are not known yet on a new device.
  await expect.poll(() => pidOf('local-backend'), { interval: 5 }).toBeDefined();
  process.kill(pidOf('local-backend')!, 'SIGSTOP');
  await device.connect();
  const signedIn = device.signIn();
  await delay(500);
  process.kill(pidOf('local-backend')!, 'SIGCONT');
  await signedIn;
  const [application, services] = [pidOf('main'), pidOf('local-backend')];

  // The relaunch can close the page before the answer arrives. The checks below show that the switch took place.
  await device.rpc.deployment.switch.mutate({ environment: 'staging' }).catch((error: unknown) => {
    if (!String(error).includes('has been closed')) throw error;
  });
  await expect.poll(() => pidOf('main') ?? application, { timeout: 60_000 }).not.toBe(application);
  await device.connect();
  await device.signIn();
  expect(await device.rpc.deployment.get.query()).toMatchObject({ current: 'staging' });
  expect(pidOf('local-backend')).toBe(services);

  command.kill('SIGINT');
  expect(await exitCode(command)).toBe(0);
  await expect.poll(() => device.processes()).toEqual([]);
});

describe('for a signed-in user', async () => {
  const person = meetPerson();
  const { device } = person;

  it('takes a message before the page’s own code has run', async () => {
    await person.composer.waitFor();

    const { page } = person;
    let release = (): void => {};
    const isReleased = new Promise<void>((resolve) => (release = resolve));
    await page.route(/\/assets\/index-[^/]*\.js$/, async (route) => {
      await isReleased;
      await route.continue();
    });
    await page.reload({ waitUntil: 'commit' });
    await page.locator('#start-screen').waitFor();
    expect(await page.locator('#root').innerHTML()).toBe('');
    await page.keyboard.type('Write a poem\nMake it short\nAnd then');
    release();
    await expect.poll(() => person.reads()).toMatch(/Write a poem[^]*Make it short/);
    expect(await person.composer.inputValue()).toBe('And then');
    expect(await page.locator('#start-screen').count()).toBe(0);
  });

  it.skipIf(await findConfinementObstacle())(
    'says in the terminal that background tasks go on after Ctrl+C',
    async () => {
      const { cloudTasks } = device.rpc;
      const { scope } = await cloudTasks.cloudCapabilities.query();
      await device.control('answers', [{ text: 'Sorting', end: 'hang' }]);
      const draft = { draftId: 'd', draftRevision: 0, text: 'Sort the photos' };
      const nothing = { attachmentIds: [], connectorIds: [], skillIds: [] };
      await cloudTasks.createTask.mutate({ scope, attemptId: 'a', ...draft, ...nothing });
      let output = '';
      device.application.stdout!.on('data', (text: Buffer) => (output += text.toString()));
      device.application.kill('SIGINT');
      expect(await exitCode(device.application)).toBe(0);
      expect(output).toContain('Tasks in the background go on');
    },
  );
});
