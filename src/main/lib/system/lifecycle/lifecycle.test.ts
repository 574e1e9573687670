import { EventEmitter } from 'node:events';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger } from '#shared/logger.ts';
import { registerShutdownSignals } from './process-events.ts';
import { QuitSequence } from './quit-sequence.ts';
import { ServiceRegistry } from './service-registry.ts';
import { runStartupTasks, type StartupTask } from './startup-tasks.ts';
import { buildFixCommand } from '../identity-startup/user-data-check.ts';

const log = silentLogger;
const never = new Promise<void>(() => {});

afterEach(() => vi.useRealTimers());

describe('services', () => {
  it('start although others fail, and end in reverse order although others hang', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const ended: string[] = [];
    const services = new ServiceRegistry({ log });
    const started = (name: string, end?: () => Promise<void>): StartupTask => ({
      name,
      start: async () => () => {
        ended.push(name);
        return end?.();
      },
    });
    const failing = async (): Promise<never> => {
      throw new Error('no');
    };
    await runStartupTasks(
      [
        started('first'),
        { name: 'broken', start: failing },
        { ...started('unwanted'), skipReason: () => 'nobody is signed in' },
        started('hanging', () => never),
        started('failing', failing),
      ],
      { services, log },
    );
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
    const running = runStartupTasks([{ name: 'late', start }], { services, log });
    await services.shutDown();
    finishStart();
    await running;
    expect(dispose).toHaveBeenCalledOnce();
  });

  it('leave the registry only by their own hand', () => {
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
  function prepare(close: () => Promise<boolean>) {
    const services = new ServiceRegistry({ log });
    const exit = vi.fn<() => Promise<void>>(async () => {});
    const quit = new QuitSequence({ windows: () => [{ id: 1, close }], services, exit, log });
    return { services, exit, quit };
  }

  it('ends the services after the windows, and then there is no way back', async () => {
    const { services, exit, quit } = prepare(async () => !services.isShuttingDown);
    let wasCancelled: boolean | undefined;
    const dispose = async () => void (wasCancelled = await quit.cancelQuit());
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

  it('can be cancelled while windows close, and asked for again', async () => {
    let finishClosing = (_isClosed: boolean): void => {};
    const { quit, exit } = prepare(() => new Promise((resolve) => (finishClosing = resolve)));
    const first = quit.requestAppQuit('test');
    const cancelled = quit.cancelQuit();
    finishClosing(true);
    expect(await cancelled).toBe(true);
    expect(quit.isQuitting).toBe(false);
    await first;
    expect(exit).not.toHaveBeenCalled();
    const second = quit.requestAppQuit('test');
    finishClosing(true);
    await second;
    expect(exit).toHaveBeenCalledOnce();
  });

  it('by signal is orderly once and immediate the second time', () => {
    let isReady = false;
    let isQuitting = false;
    const exits: unknown[] = [];
    const process = Object.assign(new EventEmitter(), {
      exit(code: number): never {
        exits.push(code);
        throw new Error('exit');
      },
    });
    const requestAppQuit = vi.fn<() => Promise<void>>(async () => void (isQuitting = true));
    registerShutdownSignals({
      process: process as never,
      quit: {
        get isQuitting() {
          return isQuitting;
        },
        requestAppQuit,
      },
      isReady: () => isReady,
      log,
    });
    expect(() => process.emit('SIGTERM')).toThrow('exit');
    isReady = true;
    process.emit('SIGINT', 'SIGINT');
    expect(requestAppQuit).toHaveBeenCalledExactlyOnceWith('SIGINT', { force: true });
    process.emit('disconnect');
    expect(() => process.emit('SIGTERM')).toThrow('exit');
    expect(exits).toEqual([0, 1]);
  });
});

it('proposes a repair command that no directory name can change', async () => {
  const directory = `/home/a b/$(id)/\`id\`/'; id; '"\\`;
  const shell = `sudo() { printf '%s\\n' "$@"; }; ${buildFixCommand(directory)}`;
  const { stdout } = await runProgram('sh', ['-c', shell]);
  const lines = stdout.trimEnd().split('\n');
  expect([lines[2], lines.at(-1)]).toEqual([directory, directory]);
  expect(lines).toHaveLength(7);
  expect(() => buildFixCommand('/home/a\rid')).toThrow('USER_DATA_PATH_INVALID');
});
