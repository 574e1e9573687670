import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Power } from '../api.ts';
import type { LockWatch } from './lock-watch.ts';
import type { SleepWatch } from './sleep-watch.ts';
import { nativeSystem } from './systems.ts';

interface Deps {
  platform: NodeJS.Platform;
  id: string;
  sleep: SleepWatch;
  lock: LockWatch;
  log: CategoryLogger;
}

export class PowerWatch implements Power {
  readonly #deps: Deps;
  readonly onSuspending: Power['onSuspending'];
  readonly onResumed: Power['onResumed'];
  readonly onLocked: Power['onLocked'];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.onSuspending = deps.sleep.onSuspending;
    this.onResumed = deps.sleep.onResumed;
    this.onLocked = deps.lock.onLocked;
  }

  async keepAwake(reason: string): Promise<Dispose | null> {
    const { platform, id, log } = this.#deps;
    const [program, ...args] = nativeSystem(platform).keepAwake(id, reason);
    // The lock lasts as long as the program, which exits whenever this process does.
    const child = spawn(program, args, {
      stdio: ['pipe', 'pipe', 'ignore'],
      windowsHide: true,
    });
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
}
