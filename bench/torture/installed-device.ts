import type { ChildProcess } from 'node:child_process';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { Device, exitCode, killProcess, type RunningProcess } from '../../e2e/device.ts';

const timeoutMs = 90_000;

/** Returns whether this is the application or one of the programs that start it. */
export const isApplication = ({ command }: RunningProcess): boolean =>
  /\/main\/index\.js|\/scripts\/run\.mjs|\/installation\/nuvikwork$/.test(command);

/** Returns where the copy is installed: outside the home directory, whose disk is too small. */
export const installationOf = ({ home }: Device): string =>
  path.join(path.dirname(home), 'installation');

/** Runs an installed copy, which starts its own services, in place of the build from the sources. */
export class InstalledDevice extends Device {
  override launch(_args?: string[], variables?: NodeJS.ProcessEnv): ChildProcess {
    const launcher = path.join(installationOf(this), 'nuvikwork');
    return this.launchPackaged(launcher, { NUVIKWORK_BACKEND_TEST_ACCOUNTS: '1', ...variables });
  }

  override async startApplication(args?: string[]): Promise<void> {
    await super.startApplication(args);
    await this.#waitForServices();
  }

  /** The application starts them. */
  override async startServices(): Promise<void> {}

  override crash(): void {
    // One that is ending may have started the next.
    for (let found; (found = this.processes().filter(isApplication)).length > 0;)
      for (const { pid } of found) killProcess(pid);
  }

  override async crashServices(): Promise<void> {
    this.signalServices('SIGKILL');
    await this.#waitForServices();
  }

  /** Reaches also those of an earlier start, which stay for tasks in the background. */
  override signalServices(signal: NodeJS.Signals): void {
    for (const { pid, command } of this.processes())
      if (command.includes('/local-backend/index.js')) process.kill(pid, signal);
  }

  override async quit(): Promise<number | null> {
    // The launcher itself does not pass the signal on.
    const starter = this.processes().find(({ command }) => command.includes('/scripts/run.mjs'));
    if (starter) process.kill(starter.pid, 'SIGTERM');
    const what = 'The end of the application';
    return withDeadline(timeoutMs, () => exitCode(this.application), { what });
  }

  async #waitForServices(): Promise<void> {
    await withDeadline(
      timeoutMs,
      async (signal) => {
        for (;;) {
          try {
            return await this.configureServices();
          } catch {
            await delay(50, signal);
          }
        }
      },
      { what: 'The start of the services' },
    );
  }
}
