import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Dispose } from '#shared/async/disposable.ts';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Power } from '../api.ts';
import type { LockWatch } from './lock-watch.ts';
import type { SleepWatch } from './sleep-watch.ts';

interface Deps {
  platform: NodeJS.Platform;
  id: string;
  sleep: SleepWatch;
  lock: LockWatch;
  log: CategoryLogger;
}

/** Keeps Windows awake until its input ends. Like `cat`, it repeats what it reads. */
const windowsLock = `
$ErrorActionPreference = 'Stop'
$kernel = Add-Type -PassThru -Name Kernel -Namespace KeepAwake -MemberDefinition '
  [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint state);'
# ES_CONTINUOUS and ES_SYSTEM_REQUIRED
if ($kernel::SetThreadExecutionState([uint32]2147483649) -eq 0) { exit 1 }
[Console]::Out.WriteLine([Console]::In.ReadLine())
[void][Console]::In.ReadToEnd()`;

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
    const { log } = this.#deps;
    const command = this.#lockCommand(reason);
    if (!command) return null;
    const [program, ...args] = command;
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

  #lockCommand(reason: string): [program: string, ...args: string[]] | undefined {
    const { platform, id } = this.#deps;
    if (platform === 'win32') {
      const code = Buffer.from(windowsLock, 'utf16le').toString('base64');
      return [
        resolvePowerShellExecutable(),
        '-NoProfile',
        '-NonInteractive',
        '-EncodedCommand',
        code,
      ];
    }
    if (platform === 'darwin') return ['caffeinate', '-i', 'cat'];
    if (platform !== 'linux') return undefined;
    const names = [`--who=${id}`, `--why=${reason}`];
    return ['systemd-inhibit', '--what=idle:sleep', '--mode=block', ...names, 'cat'];
  }
}
