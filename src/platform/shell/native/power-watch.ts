import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Power } from '../api.ts';

const interval = 5000;

interface Deps {
  id: string;
  log: CategoryLogger;
}

export class PowerWatch implements Power {
  readonly #deps: Deps;
  readonly #resumed = new Emitter<{ asleepSince: number }>();
  #isWatching = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onResumed = (listener: (event: { asleepSince: number }) => void): Dispose => {
    if (!this.#isWatching) this.#watchClocks();
    return this.#resumed.on(listener);
  };

  async keepAwake(reason: string): Promise<Dispose | null> {
    const { id, log } = this.#deps;
    // The lock lasts as long as the wrapped program, and `cat` exits whenever this process does.
    const lock = ['--what=idle:sleep', '--mode=block', `--who=${id}`, `--why=${reason}`, 'cat'];
    const child = spawn('systemd-inhibit', lock, { stdio: ['pipe', 'pipe', 'ignore'] });
    try {
      child.stdin.on('error', () => {
        // The program exited before reading; the exit handler reports that.
      });
      child.stdin.write('\n');
      // The echo comes once the lock is held.
      const held = once(child.stdout, 'data').then(() => true);
      if (await Promise.race([held, once(child, 'exit').then(() => false)])) {
        return () => void child.stdin.end();
      }
      log.warn('The system refused to stay awake');
    } catch (error) {
      log.warn('The system cannot be kept awake', { error: errorMessage(error) });
    }
    return null;
  }

  /** Detects sleep: the wall clock keeps running while the monotonic clock stands still. */
  #watchClocks(): void {
    this.#isWatching = true;
    let wall = Date.now();
    let measured = performance.now();
    const look = (): void => {
      const asleepSince = wall;
      const asleep = Date.now() - wall - (performance.now() - measured);
      wall = Date.now();
      measured = performance.now();
      if (asleep > interval) this.#resumed.emit({ asleepSince });
    };
    setInterval(look, interval).unref();
  }
}
