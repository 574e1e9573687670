import { isRecord } from '#shared/json.ts';
import type { CliRun } from '../../road/run-cli.ts';
import type { KpwLocalOperation } from '../site/local-operation.ts';
import { readEmployee } from './account.ts';
import type { KpwAccessTokenLease } from './access-token-service.ts';
import type { FailureStage } from './call-outcome.ts';
import { acceptsDiagnosticArgs } from './command-guard.ts';
import {
  parseKpwJsonOutput,
  readFailureType,
  redactExactSecrets,
  redactSensitiveText,
} from './kpw-output.ts';
import { type KpwExecutionAuth, pinKpwExecutionAuth } from './managed-auth.ts';
import { KpwManagedAuthError } from './managed-auth-error.ts';
import { KpwProfilePrecheckError } from './profile-error.ts';
import type { ManagedIdentityFacts } from './profile-identity-cache.ts';
import {
  readKpwProfileMetadata,
  resolveKpwManagedProfileConfigDirectory,
  resolveProfileSelection,
  verifyKpwManagedProfileTargets,
} from './profile-precheck.ts';
import { parseKpwManagedProfile } from './profile-selection.ts';
import {
  execKpwArgs,
  KPW_COMMAND_TIMEOUT_MS,
  KPW_INTERNAL_COMMAND_TIMEOUT_MS,
  type KpwRunOptions,
} from './run-kpw.ts';

interface Options {
  env: Record<string, string>;
  auth: KpwExecutionAuth;
  signal: AbortSignal;
  workingDirectory: string;
  operation: Pick<KpwLocalOperation, 'assertCurrent' | 'waitUntilCurrent'>;
  program?: string;
}

interface Command {
  args: readonly string[];
  input?: Uint8Array;
  /** Added to the environment. */
  variables?: Record<string, string>;
  /** Called whenever the tool starts for the command. */
  onExecutionAttempt?: () => void;
}

/** Runs the commands of one call of the agent. All of them act for the same account, with the same token. */
export class KpwExecutionSession {
  /** What the last command was doing. After a failure, that is where it happened. */
  currentFailureStage: FailureStage | undefined;
  /** The tokens that the commands have used. */
  readonly exactSecrets = new Set<string>();
  readonly #options: Options;
  readonly #signal: AbortSignal;
  #pinned: Promise<KpwExecutionAuth> | undefined;

  constructor(options: Options) {
    const { auth, signal } = options;
    this.#options = options;
    this.#signal = auth.signal ? AbortSignal.any([signal, auth.signal]) : signal;
  }

  /** Throws a `KpwProfilePrecheckError` before anything starts if the command names the profile of somebody else. */
  async run(command: Command): Promise<CliRun> {
    this.#assertExecutionAllowed();
    const { auth } = this.#options;
    return auth.mode === 'managed'
      ? this.#runManaged(command, auth)
      : this.#execute(command, { timeoutMs: KPW_COMMAND_TIMEOUT_MS });
  }

  /** Returns the run as the agent may see it, without tokens. */
  redact(run: CliRun): CliRun {
    const isLeaked = Array.from(this.exactSecrets).some((secret) => run.stdout.includes(secret));
    return {
      ...run,
      // Anything else in the output is the user's own.
      stdout: isLeaked
        ? Buffer.from(redactExactSecrets(run.stdout.toString(), this.exactSecrets))
        : run.stdout,
      stderr: Buffer.from(redactSensitiveText(run.stderr.toString(), this.exactSecrets)),
    };
  }

  async #runManaged(
    command: Command,
    auth: Extract<KpwExecutionAuth, { mode: 'managed' }>,
  ): Promise<CliRun> {
    this.currentFailureStage = 'precheck';
    const args = await this.#checkProfile(command.args, auth);
    return (await this.#executeManaged({ ...command, args }, auth)).run;
  }

  async #executeManaged(
    command: Command,
    auth: Extract<KpwExecutionAuth, { mode: 'managed' }>,
    timeoutMs = KPW_COMMAND_TIMEOUT_MS,
  ): Promise<{ run: CliRun; lease: KpwAccessTokenLease }> {
    const first = await this.#executeManagedArgsOnce(command, timeoutMs);
    if (readFailureType(first.run) !== 'auth') return first;
    // The service checks the token before it does anything, so the command can run again with another one.
    auth.markAccessTokenRejected(first.lease.accessToken, 'KPW_TOKEN_REJECTED');
    this.#pinned = undefined;
    return this.#executeManagedArgsOnce(command, timeoutMs);
  }

  async #executeManagedArgsOnce(
    command: Command,
    timeoutMs: number,
  ): Promise<{ run: CliRun; lease: KpwAccessTokenLease }> {
    this.currentFailureStage = 'credential';
    this.#pinned ??= pinKpwExecutionAuth(this.#options.auth, this.#signal);
    const pinned = await this.#pinned;
    if (pinned.mode !== 'managed') throw new KpwManagedAuthError('KPW_MANAGED_PATH_UNAVAILABLE');
    const lease = await pinned.resolveAccessTokenLease({
      forceRefresh: false,
      signal: this.#signal,
    });
    const { accessToken } = lease;
    this.#assertExecutionAllowed();
    return { run: await this.#execute(command, { timeoutMs, accessToken }), lease };
  }

  async #execute(
    { args, input, variables, onExecutionAttempt }: Command,
    options: Pick<KpwRunOptions, 'accessToken' | 'timeoutMs'>,
  ): Promise<CliRun> {
    const { env, workingDirectory: cwd, program, operation } = this.#options;
    this.currentFailureStage = 'execute';
    onExecutionAttempt?.();
    const signal = this.#signal;
    const environment = { ...env, ...variables };
    const run = await execKpwArgs(args, {
      ...options,
      env: environment,
      cwd,
      program,
      input,
      signal,
      onAccessToken: (token) => this.exactSecrets.add(token),
    });
    // What the command has done must be reported, also if the authorisation is being renewed now.
    await operation.waitUntilCurrent(signal);
    this.#assertExecutionAllowed();
    return run;
  }

  /**
   * Returns the arguments without the profile. The organisation's token decides for whom the command acts, so a profile of
   * anybody else is refused.
   */
  async #checkProfile(
    args: readonly string[],
    auth: Extract<KpwExecutionAuth, { mode: 'managed' }>,
  ): Promise<string[]> {
    const { selector, profileArgumentIndexes, preview } = parseKpwManagedProfile(args);
    const others = args.filter((_, index) => !profileArgumentIndexes.includes(index));
    const isDiagnostic = ['auth', 'profile', 'config'].some((group) =>
      acceptsDiagnosticArgs(others, group, true),
    );
    if (selector === undefined || preview || isDiagnostic) return others;
    const { env, workingDirectory } = this.#options;
    const directory = resolveKpwManagedProfileConfigDirectory(env, workingDirectory);
    const profile = resolveProfileSelection(await readKpwProfileMetadata(directory), selector);
    const facts = await auth.profileIdentityCache.get(() => this.#queryIdentity(selector, auth));
    const { corpId, userId } = profile;
    verifyKpwManagedProfileTargets([{ corpId, userId }], facts, selector);
    return others;
  }

  async #queryIdentity(
    requestedProfile: string,
    auth: Extract<KpwExecutionAuth, { mode: 'managed' }>,
  ): Promise<ManagedIdentityFacts> {
    const args = ['contact', 'user', 'get-self', '--format', 'json'];
    const { run, lease } = await this.#executeManaged(
      { args },
      auth,
      KPW_INTERNAL_COMMAND_TIMEOUT_MS,
    );
    this.currentFailureStage = 'precheck';
    try {
      const employee = readEmployee(parseKpwJsonOutput(run.stdout.toString()));
      const { userId, corpId = lease.corpId } = isRecord(employee) ? employee : {};
      if (run.exitCode === 0 && typeof corpId === 'string') {
        return { organizations: [{ corpId, userIds: typeof userId === 'string' ? [userId] : [] }] };
      }
    } catch {
      // The output is no JSON.
    }
    const code = 'KPW_PROFILE_IDENTITY_QUERY_FAILED';
    const details = { requestedProfile, retryable: true };
    throw new KpwProfilePrecheckError(code, 'managed_identity_query_failed', details);
  }

  #assertExecutionAllowed(): void {
    const { auth, operation } = this.#options;
    this.#signal.throwIfAborted();
    operation.assertCurrent();
    if (auth.mode === 'managed') auth.assertCurrent();
  }
}
