import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';

/**
 * The script takes the first process groups as arguments and reads "add 123" and "drop 123" lines. It kills the
 * remaining groups when its input closes, which happens however this process ends. A last line "expect <marker>"
 * means that this process died while spawning; that child is found by the marker in its environment.
 */
const script = `
groups=$*
marker=
while read -r verb group; do
  marker=
  if [ "$verb" = expect ]; then marker=$group; continue; fi
  left=
  for known in $groups; do [ "$known" = "$group" ] || left="$left $known"; done
  groups=$left
  [ "$verb" = drop ] || groups="$groups $group"
done
if [ -n "$marker" ]; then
  for file in $(grep -lsaF "$marker" /proc/[0-9]*/environ); do
    file=\${file#/proc/}
    groups="$groups \${file%/environ}"
  done
fi
[ -n "$groups" ] || exit 0
for group in $groups; do kill -TERM "-$group" 2>/dev/null; done
sleep 1
for group in $groups; do kill -KILL "-$group" 2>/dev/null; done
`;

/**
 * Keeps child processes from outliving this process, even after a crash. A small shell waits for this process to
 * end and kills what is left. The shell runs only while there are children.
 */
export class OrphanWatchdog {
  readonly #groups = new Set<number>();
  readonly #platform: string;
  #watcher: ChildProcess | undefined;

  constructor({ platform = process.platform } = {}) {
    this.#platform = platform;
  }

  /**
   * Announces a child that is about to be spawned, and returns variables to add to its environment. On Linux they
   * identify the child if this process dies before `add`.
   */
  prepare(): Record<string, string> {
    const marker = randomUUID();
    this.#start();
    this.#watcher?.stdin?.write(`expect ${marker}\n`);
    return { NUVIKWORK_SPAWN_ID: marker };
  }

  add(group: number): void {
    this.#start();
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

  #start(): void {
    // Windows has no process groups; there a child exits when its input closes.
    if (this.#platform !== 'win32') this.#watcher ??= this.#watch();
  }

  #watch(): ChildProcess {
    // The shell gets its own process group, so that Ctrl+C in a terminal does not kill it with us.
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
      // The shell was killed while children are still running, so it is started again.
      if (this.#watcher === watcher && signal) this.#watcher = this.#watch();
      else forget();
    });
    // The exit handler deals with a shell that has ended.
    watcher.stdin.on('error', () => {});
    watcher.unref();
    return watcher;
  }
}

export const orphanWatchdog = new OrphanWatchdog();
