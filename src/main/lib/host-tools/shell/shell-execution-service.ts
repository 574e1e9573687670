import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellRequest } from '#platform/agent-sdk/tools/shell-command.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AgentShell, type AgentShellDeps } from './agent-shell.ts';
import { launchVzxBash } from './launch-bash.ts';
import { buildShellEnvironment } from './shell-environment.ts';

interface ShellSession {
  /** By the call that started the agent, because several agents work at the same time. */
  shells: Map<string | null, AgentShell>;
  running: Set<(reason: unknown) => void>;
  /** Where commands have started and ended, until somebody asks for it. */
  directories: Map<string, string[]>;
}

interface Deps extends AgentShellDeps {
  /** What every command finds. */
  environment: () => Record<string, string>;
  log: CategoryLogger;
}

/** Runs the shell commands of all conversations. */
export class ShellExecutionService {
  readonly #deps: Deps;
  readonly #sessions = new Map<string, ShellSession>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async executeTracked(
    subChatId: string,
    request: ShellRequest,
  ): Promise<{ exitCode: number | null }> {
    const { parentToolUseId = null, inBackground = false, onOutput } = request;
    const session = this.#sessionOf(subChatId);
    const shell = this.#shellOf(session, parentToolUseId, request.cwd);
    const cwd = await shell.findStartDirectory();
    session.directories.set(request.command, [cwd]);
    const { signal, abort } = linkedAbort(request.signal);
    session.running.add(abort);
    try {
      const env = { ...this.#deps.environment(), ...request.env };
      const result = await shell.run(
        { ...request, cwd, env, signal },
        { keepsState: !inBackground },
      );
      if (inBackground) return result;
      const next = await shell.findStartDirectory();
      session.directories.set(request.command, [cwd, next]);
      if (next !== cwd) onOutput(`\n[The next command starts in ${next}]\n`);
      return result;
    } finally {
      session.running.delete(abort);
    }
  }

  /** Where the next command would start of the agent that this call has started; null: of the main agent. */
  findStartDirectory(
    subChatId: string,
    cwd: string,
    parentToolUseId: string | null,
  ): Promise<string> {
    return this.#shellOf(this.#sessionOf(subChatId), parentToolUseId, cwd).findStartDirectory();
  }

  /** Stops every command of the conversation and forgets where it stood. */
  cancelSession(subChatId: string, reason: string): void {
    const session = this.#sessions.get(subChatId);
    if (!session) return;
    this.#sessions.delete(subChatId);
    const facts = { subChat: subChatId.slice(-8), running: session.running.size, reason };
    this.#deps.log.info('Shell session ended', facts);
    for (const abort of session.running) abort(new Error(reason));
  }

  /** The directories in which the conversation's last run of that command started and ended; told once. */
  takeDirectories(subChatId: string, command: string): string[] {
    const session = this.#sessions.get(subChatId);
    const directories = session?.directories.get(command) ?? [];
    session?.directories.delete(command);
    return directories;
  }

  #sessionOf(subChatId: string): ShellSession {
    const known = this.#sessions.get(subChatId);
    if (known) return known;
    const session = {
      shells: new Map(),
      running: new Set<() => void>(),
      directories: new Map(),
    };
    this.#sessions.set(subChatId, session);
    return session;
  }

  #shellOf({ shells }: ShellSession, agent: string | null, home: string): AgentShell {
    const known = shells.get(agent);
    // The user may have moved the conversation to another directory.
    if (known?.home === home) return known;
    const shell = new AgentShell(home, this.#deps);
    shells.set(agent, shell);
    return shell;
  }
}

export const shellExecutionService = new ShellExecutionService({
  launch: launchVzxBash,
  temporaryDirectory: () => getShell().app.temporaryDirectory,
  environment: buildShellEnvironment,
  log: createCategoryLogger('Shell'),
});
