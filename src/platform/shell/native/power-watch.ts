import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Power } from '../api.ts';
import type { SleepWatch } from './sleep-watch.ts';

interface Deps {
  platform: NodeJS.Platform;
  id: string;
  sleep: SleepWatch;
  log: CategoryLogger;
}

export class PowerWatch implements Power {
  readonly #deps: Deps;
  readonly onSuspending: Power['onSuspending'];
  readonly onResumed: Power['onResumed'];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.onSuspending = deps.sleep.onSuspending;
    this.onResumed = deps.sleep.onResumed;
  }

  async keepAwake(reason: string): Promise<Dispose | null> {
    const { log } = this.#deps;
    const command = this.#lockCommand(reason);
    if (!command) return null;
    const [program, ...args] = command;
    // The lock lasts as long as the wrapped program, and `cat` exits whenever this process does.
    const child = spawn(program, [...args, 'cat'], { stdio: ['pipe', 'pipe', 'ignore'] });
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

  #lockCommand(reason: string): [program: string, ...args: string[]] | undefined {
    const { platform, id } = this.#deps;
    if (platform === 'darwin') return ['caffeinate', '-i'];
    if (platform !== 'linux') return undefined;
    const names = [`--who=${id}`, `--why=${reason}`];
    return ['systemd-inhibit', '--what=idle:sleep', '--mode=block', ...names];
  }
}
