import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Gets the first groups as arguments, reads "add 123" and "drop 123", and ends the groups that are left when
 * its input closes, which the system does for us however we end.
 */
const script = `
groups=$*
while read -r verb group; do
  left=
  for known in $groups; do [ "$known" = "$group" ] || left="$left $known"; done
  groups=$left
  [ "$verb" = drop ] || groups="$groups $group"
done
[ -n "$groups" ] || exit 0
for group in $groups; do kill -TERM "-$group" 2>/dev/null; done
sleep 1
for group in $groups; do kill -KILL "-$group" 2>/dev/null; done
`;

/**
 * Makes sure that no program outlives this process, not even when it crashes: one small shell waits for
 * that and ends what is left. It runs only while there is a program to wait for.
 */
export class OrphanWatchdog {
  readonly #groups = new Set<number>();
  #watcher: ChildProcess | undefined;

  /** Call it right before a program is started: this process may die before the shell would be there. */
  prepare(): void {
    // Windows has no process groups; there a program ends when its input closes.
    if (process.platform !== 'win32') this.#watcher ??= this.#watch();
  }

  add(group: number): void {
    this.prepare();
    this.#groups.add(group);
    this.#watcher?.stdin?.write(`add ${group}\n`);
  }

  drop(group: number): void {
    if (!this.#groups.delete(group)) return;
    this.#watcher?.stdin?.write(`drop ${group}\n`);
    if (this.#groups.size > 0) return;
    this.#watcher?.stdin?.end();
    this.#watcher = undefined;
  }

  #watch(): ChildProcess {
    // In a group of its own, so that what ends us from a terminal leaves it time to do its work.
    const watcher = spawn(
      '/bin/sh',
      ['-c', script, 'watchdog', ...Array.from(this.#groups, String)],
      {
        detached: true,
        stdio: ['pipe', 'ignore', 'ignore'],
      },
    );
    const forget = (): void => {
      if (this.#watcher === watcher) this.#watcher = undefined;
    };
    watcher.once('error', forget);
    watcher.once('exit', (_code, signal) => {
      // Somebody has killed it, and there are still programs to wait for.
      if (this.#watcher === watcher && signal) this.#watcher = this.#watch();
      else forget();
    });
    // Its exit tells.
    watcher.stdin.on('error', () => {});
    watcher.unref();
    return watcher;
  }
}

export const orphanWatchdog = new OrphanWatchdog();
