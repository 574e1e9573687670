import type { Dispose } from '#shared/async/disposable.ts';
import type { ShellExecutionEnvironment } from './execution-environment.ts';

type Variables = Readonly<Record<string, string>>;

/** In which surroundings the commands of a running turn work, for programs that they call back into. */
export interface TurnExecutionEnvironmentEntry {
  environment: ShellExecutionEnvironment;
  signal: AbortSignal;
  /** Only for "local". */
  processEnv?: Variables;
  /** Only for "vm". */
  vmEnvironment?: Variables;
  /** What the managed command-line tools know of the turn. */
  commonCli?: Variables;
}

const entries = new Map<string, TurnExecutionEnvironmentEntry>();

export function getTurnExecutionEnvironment(
  turnKey: string,
): TurnExecutionEnvironmentEntry | undefined {
  return entries.get(turnKey);
}

/** Until the turn ends or the returned function is called. A later one with the same key takes its place. */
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
