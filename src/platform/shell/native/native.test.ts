import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { listFolder } from './folders.ts';
import { InstanceLock, type Launch } from './instance-lock.ts';
import { showInFolder, toReachable } from './outside.ts';
import { LockWatch } from './lock-watch.ts';
import { PowerWatch } from './power-watch.ts';
import { type KeyringEntry, SecretBox } from './secret-box.ts';
import { SleepWatch } from './sleep-watch.ts';

/** Puts a fake program with this name first on the search path. */
function provideProgram(name: string, script: string): void {
  const directory = temporaryDirectory();
  writeFileSync(path.join(directory, name), `#!/bin/sh\n${script}\n`);
  chmodSync(path.join(directory, name), 0o755);
  vi.stubEnv('PATH', `${directory}:${process.env.PATH}`);
}

describe('the instance lock', () => {
  const launch: Launch = { argv: ['node', 'app', 'nuvik://settings'], cwd: '/somewhere' };

  it('leads later launches to the first instance, and on when that has ended', async () => {
    const directory = temporaryDirectory();
    const longName = path.join(temporaryDirectory(), 'long-'.repeat(20));
    mkdirSync(longName);
    vi.stubEnv('TMPDIR', longName);
    onTestFinished(() => void vi.unstubAllEnvs());
    const [first, second] = [1, 2].map(() => new InstanceLock({ directory, log })) as [
      InstanceLock,
      InstanceLock,
    ];
    expect([first.request(), first.request(), second.request()]).toEqual([true, true, false]);
    expect(existsSync(readlinkSync(path.join(directory, 'SingletonSocket')))).toBe(true);
    expect(await second.report(launch)).toBeUndefined();
    first.answerLaunch = ({ argv, cwd }) => `${argv.at(-1)} from ${cwd}`;
    expect(await second.report(launch)).toBe('nuvik://settings from /somewhere');

    first.release();
    expect(await second.report(launch)).toBeUndefined();
    expect(readdirSync(directory)).toEqual([]);
    expect(second.request()).toBe(true);
    second.release();
  });
});

describe('stored secrets', () => {
  function createBox(
    openKeyring: () => KeyringEntry,
    keyFile = path.join(temporaryDirectory(), 'key'),
  ) {
    return { box: new SecretBox({ openKeyring, keyFile, log }), keyFile };
  }
  const noKeyring = (): KeyringEntry => {
    throw new Error('No service answers');
  };
  function createKeyring(): () => KeyringEntry {
    let stored: string | null = null;
    return () => ({
      getPassword: () => stored,
      setPassword: (password) => void (stored = password),
    });
  }

  it('say where their key lies and come back after a restart', () => {
    const keyring = createKeyring();
    const sealed = createBox(keyring).box.encrypt('päss');
    expect(createBox(keyring).box.strength).toBe('keyring');
    expect(createBox(keyring).box.decrypt(sealed)).toBe('päss');

    const { box, keyFile } = createBox(noKeyring);
    const weaker = box.encrypt('päss');
    expect([box.strength, statSync(keyFile).mode & 0o777]).toEqual(['file', 0o600]);
    // Once the keyring is back, secrets encrypted with the key file stay readable.
    expect(createBox(keyring, keyFile).box.decrypt(weaker)).toBe('päss');
  });

  it('become readable again when the user allows what they have denied', () => {
    const keyring = createKeyring();
    const sealed = createBox(keyring).box.encrypt('päss');
    let isDenied = true;
    const { box } = createBox(() => (isDenied ? noKeyring() : keyring()));
    expect(() => box.decrypt(sealed)).toThrow('SECRET_KEY_UNAVAILABLE');
    isDenied = false;
    // macOS would otherwise ask at each use.
    expect(() => box.decrypt(sealed)).toThrow('SECRET_KEY_UNAVAILABLE');
    box.retryKeyring();
    expect(box.decrypt(sealed)).toBe('päss');
  });

  it('stay readable when the keyring shows no key for a while', () => {
    let stored: string | null = null;
    let isHidden = false;
    const keyring = (): KeyringEntry => ({
      getPassword: () => (isHidden ? null : stored),
      setPassword: (password) => void (stored = password),
    });
    const { box, keyFile } = createBox(keyring);
    const sealed = box.encrypt('päss');
    isHidden = true;
    const weaker = createBox(keyring, keyFile).box;
    expect(weaker.strength).toBe('file');
    expect(() => weaker.decrypt(sealed)).toThrow('SECRET_KEY_UNAVAILABLE');
    isHidden = false;
    expect(createBox(keyring, keyFile).box.decrypt(sealed)).toBe('päss');

    // The user has replaced the keyring.
    stored = null;
    expect(createBox(keyring, keyFile).box.strength).toBe('file');
    const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 8 * 24 * 60 * 60_000);
    expect(createBox(keyring, keyFile).box.strength).toBe('keyring');
    now.mockRestore();
  });

  it('are refused when changed or when their key is out of reach', () => {
    const { box } = createBox(noKeyring);
    const changed = box.encrypt('secret');
    changed[changed.length - 1]! ^= 1;
    expect(() => box.decrypt(changed)).toThrow('unable to authenticate');
    expect(() => box.decrypt(createBox(createKeyring()).box.encrypt('secret'))).toThrow(
      'SECRET_KEY_UNAVAILABLE',
    );
  });
});

describe('power', () => {
  const watchPower = (platform: NodeJS.Platform = 'linux'): PowerWatch =>
    new PowerWatch({
      platform,
      id: 'test',
      sleep: new SleepWatch({ log }),
      lock: new LockWatch({ platform, sessionBus: { connect: async () => undefined }, log }),
      log,
    });

  it('keeps the system awake for as long as it is asked to', async () => {
    const ended = path.join(temporaryDirectory(), 'ended');
    provideProgram('systemd-inhibit', `cat; touch '${ended}'`);
    const release = await watchPower().keepAwake('A task runs');
    expect(existsSync(ended)).toBe(false);
    release?.();
    await eventually(() => existsSync(ended)).toBe(true);

    provideProgram('systemd-inhibit', 'exit 1');
    expect(await watchPower().keepAwake('A task runs')).toBe(null);
    provideProgram('powershell.exe', `echo "$4" | base64 -d | grep -qa 'K.e.r.n.e.l' && cat`);
    const releaseWindows = await watchPower('win32').keepAwake('A task runs');
    expect(releaseWindows).not.toBe(null);
    releaseWindows?.();
    vi.stubEnv('PATH', temporaryDirectory());
    for (const platform of ['linux', 'darwin', 'win32'] as const)
      expect(await watchPower(platform).keepAwake('A task runs')).toBe(null);
  });

  it('notices that the system has slept', () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'Date', 'performance'] });
    const resumed = vi.fn<(event: { asleepSince: number }) => void>();
    watchPower().onResumed(resumed);
    vi.advanceTimersByTime(60_000);
    expect(resumed).not.toHaveBeenCalled();
    const asleepSince = Date.now();
    vi.setSystemTime(asleepSince + 3_600_000);
    vi.advanceTimersByTime(5000);
    expect(resumed.mock.calls).toEqual([[{ asleepSince }]]);
    vi.useRealTimers();
  });

  it.each([
    ['darwin', '"CGSSessionScreenIsLocked"=Yes', '"IOConsoleUsers" = ()'],
    ['win32', 'True\r\n', 'False\r\n'],
  ])('notices on %s that the user has locked the screen', async (platform, locked, unlocked) => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
    onTestFinished(() => void vi.useRealTimers());
    const answers = [unlocked, locked, locked, unlocked, locked];
    const runProgram = vi.fn<() => Promise<string>>(async () => answers.shift() ?? '');
    const sessionBus = { connect: async () => undefined };
    const onLocked = vi.fn<() => void>();
    const stop = new LockWatch({ platform, sessionBus, runProgram, log }).onLocked(onLocked);
    const counts: number[] = [];
    while (answers.length > 0) {
      vi.advanceTimersByTime(60_000);
      await new Promise(setImmediate);
      counts.push(onLocked.mock.calls.length);
    }
    expect(counts).toEqual([0, 1, 1, 1, 2]);
    stop();
    vi.advanceTimersByTime(60_000);
    expect(runProgram).toHaveBeenCalledTimes(5);
  });
});

it('names files to the file manager without letting their names break the call', async () => {
  const calls = path.join(temporaryDirectory(), 'calls');
  provideProgram('gdbus', `for last; do :; done; printf '%s\\n' "$@" > '${calls}'`);
  await showInFolder(`/home/it's, mine/a b.txt`);
  expect(readFileSync(calls, 'utf8')).toContain(`['file:///home/it%27s,%20mine/a%20b.txt']`);

  vi.stubEnv('PATH', temporaryDirectory());
  await expect(showInFolder('/home/a.txt')).rejects.toThrow('PROGRAM_FAILED');
});

it('leads the links of hosted services to this machine', () => {
  const map = { hosts: { 'account.example': 4000 }, certificateAuthority: '', clientIdentity: '' };
  const reach = (url: string): string => toReachable(url, map);
  expect(reach('https://account.example/sign-in?a=1#b')).toBe(
    'http://127.0.0.1:4000/sign-in?a=1#b',
  );
  expect(reach('https://elsewhere.example/')).toBe('https://elsewhere.example/');
  expect(reach('mailto:someone@account.example')).toBe('mailto:someone@account.example');
});

it('lists a file with hidden characters under a name that shows them', async () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 'invoice\u202Efdp.exe');
  writeFileSync(file, '');
  const shown = { name: String.raw`invoice\u{202e}fdp.exe`, path: file };
  expect((await listFolder(folder, 'en')).entries).toMatchObject([shown]);
  expect((await listFolder(file, 'en')).selected).toBe(shown.name);
});
