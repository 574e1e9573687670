import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { projectStableClientErrorCodeToApiError } from '#main/lib/chat-sessions/sdk-events/api-error-projection.ts';
import type { CliRun } from '../../road/run-cli.ts';
import type { CliInvocation } from '../../road/transports.ts';
import { captureKpwLocalOperation } from '../site/local-operation.ts';
import {
  kpwExceptionOutcome,
  type KpwCallOutcome,
  profileFailureProgress,
  readCallOutcome,
} from './call-outcome.ts';
import { startKpwCallTracking } from './call-tracking.ts';
import {
  findForeignSegment,
  type KpwCommandSequence,
  parseHostSafeKpwCommandSequence,
  toDisplayCommand,
} from './command-sequence.ts';
import { KpwExecutionSession } from './execution-session.ts';
import { readFailureType, redactSensitiveText } from './kpw-output.ts';
import { captureKpwExecutionAuth } from './managed-auth.ts';
import { askForGrant, parsePatStderr } from './personal-grants.ts';
import {
  formatKpwProfileFailure,
  KpwProfilePrecheckError,
  safeKpwProfileFailure,
} from './profile-error.ts';
import { buildKpwEnv } from './run-kpw.ts';

const maxInputArguments = 256;
const kpwNotAuthenticatedCode = 99402;

interface Deps {
  /** Defaults to the installed program. */
  program?: string;
  askForGrant: typeof askForGrant;
  startTracking: typeof startKpwCallTracking;
  showNotAuthenticated: (subChatId: string) => void;
}

const defaultDeps: Deps = {
  askForGrant,
  startTracking: startKpwCallTracking,
  showNotAuthenticated,
};

/** Runs what the agent has typed, with the organisation's credential or the user's own sign-in. */
export async function handleKpwBash(
  invocation: CliInvocation,
  deps: Partial<Deps> = {},
): Promise<CliRun> {
  const { args, line, input, call } = invocation;
  if (input && (args.length >= maxInputArguments || !call.subChatId)) {
    throw new Error('KPW_STDIN_INVALID: standard input requires valid argv and a bound task');
  }
  const sequence = line === undefined ? { commands: [[...args]], operators: [] } : readLine(line);
  return new KpwCall(invocation, sequence, { ...defaultDeps, ...deps }).run();
}

function readLine(line: string): KpwCommandSequence {
  const sequence = parseHostSafeKpwCommandSequence(line);
  if (sequence) return sequence;
  const segment = redactSensitiveText(toDisplayCommand(findForeignSegment(line) ?? line));
  throw new Error(`Only plain kpw commands can run here, but not this one: ${segment}`);
}

/** One call of the agent, usually with one command. */
class KpwCall {
  readonly #invocation: CliInvocation;
  readonly #sequence: KpwCommandSequence;
  readonly #deps: Deps;
  readonly #results: { commandIndex: number; outcome: KpwCallOutcome }[] = [];

  constructor(invocation: CliInvocation, sequence: KpwCommandSequence, deps: Deps) {
    this.#invocation = invocation;
    this.#sequence = sequence;
    this.#deps = deps;
  }

  async run(): Promise<CliRun> {
    const { cwd, env, signal } = this.#invocation;
    const { commands, operators } = this.#sequence;
    const operation = captureKpwLocalOperation();
    const auth = captureKpwExecutionAuth();
    const session = new KpwExecutionSession({
      auth,
      signal,
      workingDirectory: cwd,
      env: await buildKpwEnv(operation, env),
      operation,
      program: this.#deps.program,
    });
    const runs: CliRun[] = [];
    for (const [index, args] of commands.entries()) {
      const hasFailed = runs.length > 0 && runs.at(-1)!.exitCode !== 0;
      const operator = operators[index - 1];
      if ((operator === '&&' && hasFailed) || (operator === '||' && !hasFailed)) continue;
      const run = await this.#runCommand(session, args, index + 1, auth.mode);
      runs.push(session.redact(run.run));
      if (run.isRefused) break;
    }
    return joinRuns(runs);
  }

  async #runCommand(
    session: KpwExecutionSession,
    args: readonly string[],
    commandIndex: number,
    authMode: 'manual' | 'managed',
  ): Promise<{ run: CliRun; isRefused?: boolean }> {
    const { signal, call, input } = this.#invocation;
    const { startTracking, askForGrant: ask, showNotAuthenticated: show } = this.#deps;
    const executionEnv = call.visibility.executionEnv ?? undefined;
    const tracking = startTracking({ args, authMode, executionEnv });
    const settle = (outcome: KpwCallOutcome): void => {
      this.#results.push({ commandIndex, outcome });
      tracking.finish(outcome);
    };
    const command = { args, input, onExecutionAttempt: tracking.executionStarted };
    let isRepeated = false;
    try {
      let run = await session.run(command);
      const request = run.exitCode === 0 ? null : parsePatStderr(run.stderr.toString());
      const shown = ['kpw', ...args].join(' ');
      const grantType = request && (await ask(request, shown, { ...call, signal }));
      if (request && grantType) {
        isRepeated = true;
        const variables = {
          KPW_GRANT_TYPE: grantType,
          KPW_GRANT_REQUEST_ID: request.authRequestId ?? '',
        };
        run = await session.run({ ...command, variables });
      }
      settle(readCallOutcome(run));
      if (readFailureType(run) === 'auth') show(call.subChatId);
      return { run };
    } catch (error) {
      const earlier = Array.from(this.#results);
      settle(kpwExceptionOutcome(error, signal, session.currentFailureStage));
      if (!(error instanceof KpwProfilePrecheckError)) throw error;
      const redact = (text: string): string => redactSensitiveText(text, session.exactSecrets);
      const diagnostics = safeKpwProfileFailure(error, redact, isRepeated);
      const total = this.#sequence.commands.length;
      const progress = profileFailureProgress(earlier, commandIndex, total, diagnostics);
      const text = formatKpwProfileFailure({ ...diagnostics, ...(total > 1 && progress) });
      const stderr = Buffer.from(`${text}\n`);
      return {
        run: { exitCode: 1, stdout: Buffer.alloc(0), stderr, truncated: false },
        isRefused: true,
      };
    }
  }
}

function joinRuns(runs: readonly CliRun[]): CliRun {
  return {
    ...runs.at(-1)!,
    stdout: Buffer.concat(runs.map(({ stdout }) => stdout)),
    stderr: Buffer.concat(runs.map(({ stderr }) => stderr)),
    truncated: runs.some(({ truncated }) => truncated),
  };
}

/** Tells the user in the conversation that the tool's account has to be connected. */
export function showNotAuthenticated(subChatId: string): void {
  const turn = getChatSessions().sessions.getRunningTurn(subChatId);
  turn?.notify?.(projectStableClientErrorCodeToApiError(kpwNotAuthenticatedCode, ''));
}
