import { mkdtemp, readFile, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import type { RunShellCommand, ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import {
  parseCapturedEnvironment,
  type StateCapturePaths,
  wrapCommandForStateCapture,
} from './state-capture.ts';

/** Every shell has its own of these. */
const variablesOfOneShell = ['_', 'PWD', 'SHLVL'];

export interface AgentShellDeps {
  launch: RunShellCommand;
  /** Where commands leave their state. */
  temporaryDirectory: () => string;
}

/**
 * Makes the commands of one agent seem typed into one shell, although each has its own: every command
 * starts in the directory and with the variables that the one before it left.
 */
export class AgentShell {
  /** Where the first command starts. */
  readonly home: string;
  readonly #deps: AgentShellDeps;
  #cwd: string;
  readonly #exported = new Map<string, string>();
  readonly #removed = new Set<string>();

  constructor(home: string, deps: AgentShellDeps) {
    this.home = home;
    this.#cwd = home;
    this.#deps = deps;
  }

  /** The directory in which the next command starts: the first one again when the last is gone. */
  async findStartDirectory(): Promise<string> {
    const facts = await stat(this.#cwd).catch(() => undefined);
    if (!facts?.isDirectory()) this.#cwd = this.home;
    return this.#cwd;
  }

  async run(
    request: ShellRequest,
    { keepsState }: { keepsState: boolean },
  ): Promise<{ exitCode: number | null }> {
    const { launch, temporaryDirectory } = this.#deps;
    // Only we can enter it, because variables may hold what is nobody else's business.
    const directory = await mkdtemp(path.join(temporaryDirectory(), 'shell-state-'));
    const paths = {
      commandStatusPath: path.join(directory, 'status'),
      cwdCapturePath: path.join(directory, 'cwd'),
      environmentBeforePath: path.join(directory, 'before'),
      environmentAfterPath: path.join(directory, 'after'),
    };
    try {
      const { exitCode } = await launch({
        ...request,
        env: { ...request.env, ...Object.fromEntries(this.#exported) },
        command: wrapCommandForStateCapture({
          ...paths,
          command: request.command,
          unsetEnvironmentNames: [...this.#removed],
        }),
      });
      // Nothing was written when the command ended its shell by itself, or somebody stopped it.
      const status = await readFile(paths.commandStatusPath, 'utf8').catch(() => '');
      if (exitCode === null || status === '') return { exitCode };
      if (keepsState) await this.#takeOver(paths);
      return { exitCode: Number(status) };
    } finally {
      await rm(directory, { recursive: true, force: true });
    }
  }

  async #takeOver(paths: StateCapturePaths): Promise<void> {
    const read = (file: string) => readFile(file, 'utf8').catch(() => undefined);
    const cwd = await read(paths.cwdCapturePath);
    const environmentBefore = await read(paths.environmentBeforePath);
    const environmentAfter = await read(paths.environmentAfterPath);
    // On a full disk the next command starts where this one did; the command itself has run.
    if (cwd === undefined || environmentBefore === undefined || environmentAfter === undefined) {
      return;
    }
    const before = parseCapturedEnvironment(environmentBefore);
    const after = parseCapturedEnvironment(environmentAfter);
    // Empty when the command has deleted the directory that it stands in.
    if (cwd !== '') this.#cwd = cwd.replace(/\n$/, '');
    for (const name of variablesOfOneShell) {
      before.delete(name);
      after.delete(name);
    }
    for (const [name, value] of after) {
      if (before.get(name) === value) continue;
      this.#exported.set(name, value);
      this.#removed.delete(name);
    }
    for (const name of before.keys()) {
      if (after.has(name)) continue;
      this.#exported.delete(name);
      this.#removed.add(name);
    }
  }
}
