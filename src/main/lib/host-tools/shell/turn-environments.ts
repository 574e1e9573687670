import type { Dispose } from '#shared/async/disposable.ts';
import type { ShellExecutionEnvironment } from './execution-environment.ts';

type Variables = Readonly<Record<string, string>>;

/** Describes a running turn's environment for the command-line tools that call back into the application. */
export interface TurnExecutionEnvironmentEntry {
  environment: ShellExecutionEnvironment;
  signal: AbortSignal;
  /** Kept only for "local". */
  processEnv?: Variables;
  /** Kept only for "vm". */
  vmEnvironment?: Variables;
  /** Holds the turn's context for the managed command-line tools. */
  commonCli?: Variables;
}

const entries = new Map<string, TurnExecutionEnvironmentEntry>();

export function getTurnExecutionEnvironment(
  turnKey: string,
): TurnExecutionEnvironmentEntry | undefined {
  return entries.get(turnKey);
}

/**
 * Registers the entry until its signal aborts or the returned function is called. Replaces an entry with the
 * same key.
 */
export function registerTurnExecutionEnvironment(
  turnKey: string,
  { environment, signal, processEnv, vmEnvironment, commonCli }: TurnExecutionEnvironmentEntry,
): Dispose {
  const entry: TurnExecutionEnvironmentEntry = {
    environment,
    signal,
    ...(environment === 'local' && { processEnv: { ...processEnv } }),
    ...(environment === 'vm' && { vmEnvironment: { ...vmEnvironment } }),
    ...(commonCli && { commonCli: { ...commonCli } }),
  };
  const release = (): void => {
    signal.removeEventListener('abort', release);
    if (entries.get(turnKey) === entry) entries.delete(turnKey);
  };
  entries.set(turnKey, entry);
  if (signal.aborted) release();
  else signal.addEventListener('abort', release, { once: true });
  return release;
}
