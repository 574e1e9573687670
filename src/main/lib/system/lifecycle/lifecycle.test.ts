import { AsyncLocalStorage } from 'node:async_hooks';
import { EventEmitter } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import type { CrashLogger } from './crash-logger.ts';
import { forceKillProcessTree } from './force-kill.ts';
import { LazyService } from './lazy-service.ts';
import { registerErrorHandlers, registerShutdownSignals } from './process-events.ts';
import { QuitSequence } from './quit-sequence.ts';
import { ServiceRegistry } from './service-registry.ts';
import { orderByDependencies, StartupRunner, type StartupTask } from './startup-tasks.ts';
import { TurnServices } from './turn-services.ts';
import { buildFixCommand } from '../identity-startup/user-data-check.ts';

const log = silentLogger;
const wokenBy = 'call: the test';
const never = new Promise<void>(() => {});

afterEach(() => vi.useRealTimers());

describe('services', () => {
  it('start although others fail, and end in reverse order although others hang', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ended: string[] = [];
    const services = new ServiceRegistry({ log });
    const started = (name: string, end?: () => Promise<void>): StartupTask => ({
      name,
      phase: 'core',
      wokenBy,
      start: async () => () => {
        ended.push(name);
        return end?.();
      },
    });
    const failing = async (): Promise<never> => {
      throw new Error('no');
    };
    await new StartupRunner(
      [
        started('first'),
        { name: 'broken', phase: 'core', wokenBy, start: failing },
        { ...started('unwanted'), skipReason: () => 'nobody is signed in' },
        started('hanging', () => never),
        started('failing', failing),
      ],
      { services, log },
    ).run('core');
    expect(services.names).toEqual(['first', 'hanging', 'failing']);
    const shutDown = services.shutDown();
    await vi.advanceTimersByTimeAsync(60_000);
    await shutDown;
    expect(ended).toEqual(['failing', 'hanging', 'first']);
  });

  it('that come up during the shutdown are ended at once', async () => {
    const services = new ServiceRegistry({ log });
    const dispose = vi.fn<() => void>();
    let finishStart = (): void => {};
    const start = async () => {
      await new Promise<void>((resolve) => (finishStart = resolve));
      return dispose;
    };
    const running = new StartupRunner([{ name: 'late', phase: 'core', wokenBy, start }], {
      services,
      log,
    }).run('core');
    await setImmediate();
    await services.shutDown();
    finishStart();
    await running;
    expect(dispose).toHaveBeenCalledOnce();
  });

  it('wait for their dependencies and phase, and stop in reverse list order however fast they start', async () => {
    const events: string[] = [];
    const services = new ServiceRegistry({ log });
    let finishBase = (): void => {};
    const task = (
      name: string,
      more: Partial<StartupTask> = {},
      ready?: Promise<void>,
    ): StartupTask => ({
      name,
      phase: 'core',
      wokenBy,
      async start() {
        await ready;
        events.push(`start ${name}`);
        return () => void events.push(`stop ${name}`);
      },
      ...more,
    });
    const runner = new StartupRunner(
      [
        task('base', {}, new Promise((resolve) => (finishBase = resolve))),
        task('dependent', { after: ['base'] }),
        task('fast'),
        task('later', { phase: 'idle', after: ['base'] }),
      ],
      { services, log },
    );
    const core = runner.run('core');
    await expect.poll(() => events).toEqual(['start fast']);
    finishBase();
    await core;
    expect(events.splice(0)).toEqual(['start fast', 'start base', 'start dependent']);
    await runner.run('idle');
    await services.shutDown();
    expect(events).toEqual([
      'start later',
      'stop later',
      'stop fast',
      'stop dependent',
      'stop base',
    ]);
  });

  it.each<[string, Omit<StartupTask, 'start' | 'wokenBy'>]>([
    ['listed twice', { name: 'a', phase: 'core' }],
    ['cannot wait for "misspelt"', { name: 'b', phase: 'idle', after: ['misspelt'] }],
    ['cannot wait for "a"', { name: 'b', phase: 'core', after: ['a'] }],
    ['cannot wait for "a"', { name: 'b', phase: 'idle', after: ['a'] }],
    ['cannot wait for "a"', { name: 'b', phase: 'turn', after: ['a'] }],
  ])('are refused if one is or says: %s', (message, second) => {
    const start = async (): Promise<void> => {};
    const tasks: StartupTask[] = [
      { name: 'a', phase: 'delayed', wokenBy, start },
      { ...second, wokenBy, start },
    ];
    const services = new ServiceRegistry({ log });
    expect(() => new StartupRunner(tasks, { services, log })).toThrow(message);
  });

  it('are put in an order that their dependencies allow', () => {
    const task = (name: string, ...after: string[]): StartupTask => ({
      name,
      phase: 'core',
      wokenBy,
      after,
      start: async () => {},
    });
    const namesOf = (...tasks: StartupTask[]) => orderByDependencies(tasks).map(({ name }) => name);
    expect(namesOf(task('c', 'b'), task('d'), task('b', 'a'), task('a'))).toEqual([
      'a',
      'b',
      'c',
      'd',
    ]);
    // The runner refuses what no order allows.
    const circle = orderByDependencies([task('a', 'b'), task('b', 'a')]);
    const services = new ServiceRegistry({ log });
    expect(() => new StartupRunner(circle, { services, log })).toThrow('cannot wait for');
  });

  it('of agents start once, without the identity of the turn that needs them first', async () => {
    const identity = new AsyncLocalStorage<string>();
    const identities: unknown[] = [];
    const services = new TurnServices();
    await services.whenStarted();
    const dispose = services.provide(async () => void identities.push(identity.getStore()));
    await identity.run('guest', () => services.whenStarted());
    await services.whenStarted();
    expect(identities).toEqual([undefined]);
    dispose();
  });

  it.each([true, false])(
    'are followed once from their first use (used before: %s), without the identity of the user',
    (isUsedBefore) => {
      const identity = new AsyncLocalStorage<string>();
      const events: unknown[] = [];
      const service = new LazyService(() => events.push('created'));
      const use = (): unknown => identity.run('guest', service.get);
      if (isUsedBefore) use();
      const stop = service.follow(() => {
        events.push(identity.getStore() ?? 'followed');
        use();
        return () => events.push('stopped');
      });
      expect(events.length > 0).toBe(isUsedBefore);
      use();
      stop();
      use();
      expect(events).toEqual(['created', 'followed', 'stopped']);
    },
  );

  it('can be unregistered only through their own registration', () => {
    const services = new ServiceRegistry({ log });
    const unregister = services.register('a', { dispose() {} });
    expect(() => services.register('a', { dispose() {} })).toThrow('SERVICE_ALREADY_REGISTERED');
    unregister();
    services.register('a', { dispose() {} });
    unregister();
    expect(services.names).toEqual(['a']);
  });
});

describe('quitting', () => {
  function prepare(close: (options?: { force?: boolean }) => Promise<boolean>) {
    const services = new ServiceRegistry({ log });
    const exit = vi.fn<() => Promise<void>>(async () => {});
    const restore = vi.fn<() => void>();
    const resources = [
      { name: 'Broken', restore: () => Promise.reject(new Error('no')) },
      { name: 'Database', restore },
    ];
    // The window never reports its state, like one whose browser hangs.
    const getState = () => new Promise<never>(() => {});
    const windows = () => [{ id: 1, page: { id: 2 }, isVisible: true, getState, close }];
    const quit = new QuitSequence({ windows, services, resources, exit, log });
    return { services, exit, quit, restore };
  }

  it('disposes the services after the windows and can then no longer be cancelled', async () => {
    const { services, exit, quit } = prepare(async () => !services.isShuttingDown);
    let wasCancelled: boolean | undefined;
    const dispose = async () => void (wasCancelled = await quit.cancelQuitAndReinit());
    services.register('a', { dispose });
    await quit.requestAppQuit('test');
    expect(wasCancelled).toBe(false);
    expect(exit).toHaveBeenCalledOnce();
  });

  it('goes on although a window fails to close, and stops when one refuses', async () => {
    const broken = prepare(() => Promise.reject(new Error('gone')));
    await broken.quit.requestAppQuit('test');
    expect(broken.exit).toHaveBeenCalled();

    const refusing = prepare(async () => false);
    await refusing.quit.requestAppQuit('test');
    expect(refusing.quit.isQuitting).toBe(false);
    expect(refusing.services.isShuttingDown).toBe(false);
  });

  it('ends the process although the caller fails to restart it', async () => {
    const { exit, quit } = prepare(async () => true);
    const commit = () => Promise.reject(new Error('no'));
    quit.prepareQuitRequest('restart', { commit, cancel() {} });
    await quit.requestAppQuit('restart');
    expect(exit).toHaveBeenCalledOnce();
  });

  it('can be cancelled while windows close, and asked for again', async () => {
    let finishClosing = (_isClosed: boolean): void => {};
    const { quit, exit, restore } = prepare(
      () => new Promise((resolve) => (finishClosing = resolve)),
    );
    const first = quit.requestAppQuit('test');
    const cancelled = quit.cancelQuitAndReinit();
    finishClosing(true);
    expect(await cancelled).toBe(true);
    expect(restore).toHaveBeenCalledOnce();
    expect(quit.isQuitting).toBe(false);
    await first;
    expect(exit).not.toHaveBeenCalled();
    const second = quit.requestAppQuit('test');
    finishClosing(true);
    await second;
    expect(exit).toHaveBeenCalledOnce();
  });

  it('survives the first signal while a service is still stopping', async () => {
    const { services, exit, quit } = prepare(async () => true);
    const process = Object.assign(new EventEmitter(), { exit: vi.fn<() => void>() });
    registerShutdownSignals({
      process: process as never,
      quit,
      isReady: () => true,
      announce: async () => {},
      log,
    });
    services.register('slow', { dispose: () => void process.emit('SIGTERM', 'SIGTERM') });
    await quit.requestAppQuit('all-windows-closed');
    expect(process.exit).not.toHaveBeenCalled();
    expect(exit).toHaveBeenCalledOnce();
  });

  it('is forced past a confirmation that nobody answers', async () => {
    const { exit, quit } = prepare(async (options) => options?.force || never.then(() => false));
    void quit.requestAppQuit('user');
    await quit.requestAppQuit('SIGTERM', { force: true });
    expect(exit).toHaveBeenCalledOnce();
  });

  it('happens at once if the parent process was killed before the application listened', () => {
    const exit = vi.fn<() => void>();
    registerShutdownSignals({
      process: Object.assign(new EventEmitter(), { connected: false, exit }) as never,
      quit: { requestAppQuit: async () => {} },
      isReady: () => false,
      announce: async () => {},
      log,
    });
    expect(exit).toHaveBeenCalledWith(0);
  });

  it('by signal is orderly once and immediate the second time', async () => {
    vi.useFakeTimers({ toFake: ['performance'] });
    let isReady = false;
    const exits: unknown[] = [];
    const process = Object.assign(new EventEmitter(), {
      exit(code: number): never {
        exits.push(code);
        throw new Error('exit');
      },
    });
    const requestAppQuit = vi.fn<() => Promise<void>>(async () => {});
    let announce = (): void => {};
    registerShutdownSignals({
      process: process as never,
      quit: { requestAppQuit },
      isReady: () => isReady,
      announce: () => new Promise((resolve) => (announce = resolve)),
      log,
    });
    expect(() => process.emit('SIGTERM')).toThrow('exit');
    isReady = true;
    process.emit('SIGINT', 'SIGINT');
    expect(requestAppQuit).not.toHaveBeenCalled();
    announce();
    await setImmediate();
    expect(requestAppQuit).toHaveBeenCalledExactlyOnceWith('SIGINT', { force: true });
    process.emit('disconnect');
    // At the end of a session, the parent's signal and that of the terminal follow at once.
    process.emit('SIGTERM', 'SIGTERM');
    process.emit('SIGHUP', 'SIGHUP');
    expect(exits).toEqual([0]);
    vi.advanceTimersByTime(2000);
    expect(() => process.emit('SIGTERM')).toThrow('exit');
    expect(exits).toEqual([0, 1]);
  });
});

it.each([
  [0, '', true],
  [128, 'ERROR: The process "1280" not found.', true],
  [1, 'ERROR: The process with PID 1280 could not be terminated.', false],
  [null, '', false],
])('judges taskkill by its exit code: %s', async (exitCode, stderr, isGone) => {
  const result = { exitCode, stderr, stdout: '', timedOut: exitCode === null, truncated: false };
  const run = vi.fn<RunProgram>(async () => result);
  const deps = { platform: 'win32', run, log, crashLog: log };
  expect(await forceKillProcessTree(1280, 'quit', deps)).toBe(isGone);
  expect(run).toHaveBeenCalledWith('taskkill', ['/pid', '1280', '/F', '/T'], { timeout: 5000 });
});

it('writes uncaught errors to the crash log, even with a circular cause', () => {
  const stream = new EventEmitter();
  const process = Object.assign(new EventEmitter(), { pid: 7, stdout: stream, stderr: stream });
  const crashLog = { ...log, error: vi.fn<CrashLogger['error']>() };
  registerErrorHandlers({ process: process as never, log, crashLog });
  const error = new Error('boom');
  error.cause = error;
  process.emit('uncaughtException', error);
  process.emit('unhandledRejection', 'text');
  expect(crashLog.error.mock.calls).toMatchObject([
    ['[UNCAUGHT-EXCEPTION]', 'boom', { pid: 7, stack: error.stack }],
    ['[UNHANDLED-REJECTION]', 'text', { stack: undefined }],
  ]);
});

it('proposes a repair command that no directory name can change', async () => {
  const directory = `/home/a b/$(id)/\`id\`/'; id; '"\\`;
  const shell = `sudo() { printf '%s\\n' "$@"; }; ${buildFixCommand(directory)}`;
  const { stdout } = await runProgram('sh', ['-c', shell]);
  const lines = stdout.trimEnd().split('\n');
  expect([lines[2], lines.at(-1)]).toEqual([directory, directory]);
  expect(lines).toHaveLength(11);
  expect(() => buildFixCommand('/home/a\rid')).toThrow('USER_DATA_PATH_INVALID');
});
