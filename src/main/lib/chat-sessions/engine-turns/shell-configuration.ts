import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorName } from '#shared/errors.ts';

interface ShellInvocation {
  sessionId: string;
  toolCallId: string;
  callScope?: string;
  arguments: Record<string, unknown>;
  signal: AbortSignal;
}

/** The connector of the workspace command-line tool, as far as a turn needs it. */
interface WorkspaceCliConnector {
  classifyCommand(command: string): readonly string[];
  prepareShellConfigDirectory(request: {
    invocation: ShellInvocation;
    onFailure: (error: unknown) => void;
    hasCallScope: boolean;
  }): Promise<string | undefined>;
  reportFailure(call: Omit<ShellInvocation, 'arguments' | 'signal'>, error: unknown): void;
}

interface Turn {
  /** Absent if the turn does not use the connector. */
  connector?: WorkspaceCliConnector;
  skipsShellConfiguration?: boolean;
  log: BoundLogger;
}

/** Returns the configuration directory for a command that runs `kpw`. A failure does not stop the command. */
export async function prepareShellConfigDirectory(
  invocation: ShellInvocation,
  { connector, skipsShellConfiguration, log }: Turn,
): Promise<string | undefined> {
  const { arguments: input, signal, ...call } = invocation;
  if (!connector || skipsShellConfiguration || signal.aborted) return undefined;
  if (typeof input.command !== 'string') return undefined;
  try {
    if (!connector.classifyCommand(input.command).includes('kpw')) return undefined;
    return await connector.prepareShellConfigDirectory({
      invocation,
      onFailure: (error) => connector.reportFailure(call, error),
      hasCallScope: call.callScope !== undefined,
    });
  } catch (error) {
    log.warn('KPW shell invocation setup failed', { errorName: errorName(error) });
    return undefined;
  }
}
