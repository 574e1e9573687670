import { mkdtemp, realpath, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { prepareCommandExecutionEnvironment } from './command-environment.ts';
import { trimEnvironmentState } from './session-environment.ts';
import type { ShellExecutionEnvironment } from './execution-environment.ts';
import type { LaunchResult } from './shell-execution.ts';
import { toWindowsPath } from '#platform/system/shell-paths.ts';
import {
  parseCapturedEnvironment,
  type StateCapturePaths,
  stateDirectoryPrefix,
  wrapCommandForStateCapture,
} from './state-capture.ts';

/** More than a program can start with. A script can make a state file as long as it likes. */
const maxStateFileBytes = 4 * 1024 * 1024;

export interface AgentShellDeps {
  platform?: NodeJS.Platform;
  /** Returns the directory for the state capture files. */
  temporaryDirectory: () => string;
}

interface StateUpdates {
  /** Where the command runs. */
  environment: ShellExecutionEnvironment;
  updateSessionCwd: boolean;
  updateSessionEnvironment: boolean;
}

/**
 * Carries the working directory and exported variables from one command of an agent to the next, although each
 * runs in a new process.
 */
export class AgentShell {
  /** The first command starts in this directory. */
  readonly home: string;
  readonly #deps: AgentShellDeps;
  #cwd: string;
  #lastDirectory: string;
  #environment: ShellExecutionEnvironment | undefined;
  readonly #exported = new Map<string, string>();
  readonly #removed = new Set<string>();

  constructor(home: string, deps: AgentShellDeps) {
    this.home = home;
    this.#cwd = home;
    this.#lastDirectory = home;
    this.#deps = deps;
  }

  /** The variables that earlier commands have exported. */
  get exported(): ReadonlyMap<string, string> {
    return this.#exported;
  }

  /** Where the last command has ended. */
  get lastDirectory(): string {
    return this.#lastDirectory;
  }

  /** Returns the next command's directory, falling back to `home` if it was deleted. */
  async findStartDirectory(): Promise<string> {
    const stats = await stat(this.#cwd).catch(() => undefined);
    if (!stats?.isDirectory()) this.#cwd = this.home;
    return this.#cwd;
  }

  async run(
    request: ShellRequest,
    updates: StateUpdates,
    launch: (request: ShellRequest & { stateDirectory: string }) => Promise<LaunchResult>,
  ): Promise<LaunchResult> {
    const { platform, temporaryDirectory } = this.#deps;
    this.#enter(updates.environment);
    this.#lastDirectory = request.cwd;
    // The directory is private to this user, because variables may hold sensitive values.
    const directory = await mkdtemp(path.join(temporaryDirectory(), stateDirectoryPrefix));
    const paths = {
      commandStatusPath: path.join(directory, 'status'),
      cwdCapturePath: path.join(directory, 'cwd'),
      environmentBeforePath: path.join(directory, 'before'),
      environmentAfterPath: path.join(directory, 'after'),
    };
    try {
      const result = await launch({
        ...request,
        stateDirectory: directory,
        env: prepareCommandExecutionEnvironment(
          request.env ?? {},
          Object.fromEntries(this.#exported),
        ),
        command: wrapCommandForStateCapture(
          {
            ...paths,
            command: request.command,
            unsetEnvironmentNames: [...this.#removed],
          },
          platform,
        ),
      });
      // The status file is missing if the command exited the shell or was killed.
      const status = (await readSmallFile(paths.commandStatusPath, maxStateFileBytes)) ?? '';
      if (result.exitCode === null || !/^\d{1,3}$/.test(status)) return result;
      await this.#applyState(paths, updates);
      return { ...result, exitCode: Number(status) };
    } finally {
      await rm(directory, { recursive: true, force: true });
    }
  }

  /** The shell reports a real path, but everything else knows the task's folder by that of `home`. */
  async #fromRealPath(directory: string): Promise<string> {
    const realHome = await realpath(this.home).catch(() => this.home);
    if (!isPathInside(realHome, directory)) return directory;
    return path.join(this.home, path.relative(realHome, directory));
  }

  /** Variables that a sandboxed command has exported, such as BASH_ENV, must never reach a command on the host. */
  #enter(environment: ShellExecutionEnvironment): void {
    if (environment === this.#environment) return;
    this.#environment = environment;
    this.#exported.clear();
    this.#removed.clear();
  }

  async #applyState(paths: StateCapturePaths, updates: StateUpdates): Promise<void> {
    const [cwd, environmentBefore, environmentAfter] = await Promise.all(
      [paths.cwdCapturePath, paths.environmentBeforePath, paths.environmentAfterPath].map((file) =>
        readSmallFile(file, maxStateFileBytes),
      ),
    );
    // The files may be missing on a full disk. The command still ran, so the previous state is kept.
    if (cwd === undefined || environmentBefore === undefined || environmentAfter === undefined) {
      return;
    }
    const before = parseCapturedEnvironment(environmentBefore);
    const after = parseCapturedEnvironment(environmentAfter);
    // The capture is empty if the command deleted its own working directory.
    if (cwd !== '' && updates.updateSessionCwd) {
      const { platform = process.platform } = this.#deps;
      const directory = cwd.replace(/\n$/, '');
      this.#lastDirectory = await this.#fromRealPath(
        platform === 'win32' ? toWindowsPath(directory) : directory,
      );
      // An agent that has looked around elsewhere expects its own files to arrive in its own folder.
      if (isPathInside(this.home, this.#lastDirectory)) this.#cwd = this.#lastDirectory;
    }
    if (!updates.updateSessionEnvironment || updates.environment !== this.#environment) return;
    for (const [name, value] of after) {
      if (before.get(name) === value) continue;
      this.#exported.set(name, value);
      this.#removed.delete(name);
    }
    for (const name of before.keys()) {
      // Without PATH, bash takes programs from the current folder, where "ls" may be the agent's own.
      if (after.has(name) || name === 'PATH') continue;
      this.#exported.delete(name);
      this.#removed.add(name);
    }
    trimEnvironmentState({ values: this.#exported, unsetNames: this.#removed });
  }
}
