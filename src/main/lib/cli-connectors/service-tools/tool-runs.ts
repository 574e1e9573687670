import { mkdir } from 'node:fs/promises';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { type CliRun, type CliRunOptions, runCli } from '../road/run-cli.ts';
import {
  findWindowsTerminal,
  type OpenTerminal,
  runInTerminal,
  wrapInTerminal,
} from './terminal.ts';
import type { RunTool, ToolService } from './tool-service.ts';

interface RunDeps {
  scope: LocalIdentityScope;
  command: string;
  program: { ensure: () => Promise<{ file: string }> };
  service: Pick<ToolService, 'variablePrefix' | 'getVariables'>;
  /** Holds the tool's data of the identity. */
  directory: string;
  createEnvironment: () => Promise<Record<string, string>>;
  openTerminal?: OpenTerminal;
}

/** The processes of a tool that run with the data of one identity. */
export class ToolRuns {
  readonly #deps: RunDeps;
  readonly #end = new AbortController();
  /** Each settles when a process has ended. */
  readonly #running = new Set<Promise<unknown>>();

  constructor(deps: RunDeps) {
    this.#deps = deps;
  }

  /** Aborts when the processes are ended. */
  get signal(): AbortSignal {
    return this.#end.signal;
  }

  /** Ends all processes, also those that would start later. */
  abort(): void {
    this.#end.abort();
  }

  /** Resolves when no process can write any more. */
  async whenEnded(): Promise<void> {
    await Promise.all(this.#running);
  }

  /** Returns what runs the tool with these options, unless a run has others. */
  bind(common: Partial<CliRunOptions> = {}): RunTool {
    const { scope, program, service, command, directory, createEnvironment } = this.#deps;
    const { openTerminal = findWindowsTerminal() } = this.#deps;
    const { signal: ended } = this;
    return async (args, { inTerminal = false, ...options } = {}) => {
      const { file } = await program.ensure();
      // The directory may have been removed meanwhile.
      if (!ended.aborted) await mkdir(directory, { recursive: true, mode: 0o700 });
      const all = { ...common, ...options };
      const env = Object.entries(all.env ?? (await createEnvironment())).filter(
        ([name]) => !name.toUpperCase().startsWith(service.variablePrefix),
      );
      assertLocalIdentityScope(scope);
      const signals = [ended, common.signal, options.signal].filter(
        (signal) => signal !== undefined,
      );
      const variables = { ...Object.fromEntries(env), ...service.getVariables(directory) };
      const own = { cwd: all.cwd ?? directory, signal: AbortSignal.any(signals) };
      if (inTerminal) {
        const terminalOptions = {
          ...all,
          ...own,
          env: { ...variables, SHELL: '/bin/sh', TERM: 'xterm' },
        };
        return this.#track(
          openTerminal
            ? runInTerminal(openTerminal, file, args, terminalOptions)
            : runCli(...wrapInTerminal(file, args), terminalOptions),
        );
      }
      // Its help calls the tool as it was called.
      return this.#track(runCli(file, args, { ...all, ...own, argv0: command, env: variables }));
    };
  }

  async #track(result: Promise<CliRun>): Promise<CliRun> {
    this.#running.add(result);
    return result.finally(() => this.#running.delete(result));
  }
}
