import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { createTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CliRun } from '../../road/run-cli.ts';
import { findKpwProgram, getKpwRelease } from '../release.ts';
import { captureKpwLocalOperation } from '../site/local-operation.ts';
import { KpwExecutionSession } from './execution-session.ts';
import { captureKpwExecutionAuth, getKpwManagedAuthRuntimeSnapshot } from './managed-auth.ts';
import { buildKpwEnv } from './run-kpw.ts';

type Environment = Record<string, string>;

type Readiness =
  | { state: 'ready'; revision: string; invalidationSignal?: AbortSignal }
  | {
      state: 'unavailable';
      reason:
        | 'UNSUPPORTED'
        | 'IDENTITY_CHANGING'
        | 'MANAGED_CREDENTIAL_UNAVAILABLE'
        | 'CONNECTOR_DISABLED'
        | 'RUNTIME_NOT_READY';
    };

interface Runtime {
  isSupported: () => boolean;
  isEnabled: () => boolean;
  /** Returns the version of the installed program, if there is one. */
  readRevision: () => Promise<string | undefined>;
}

const defaultRuntime: Runtime = {
  isSupported: () => getKpwRelease()?.program.isSupported === true,
  isEnabled: () =>
    getMcpRuntime().identityConnectorConfigOwner.preference(
      requireChatIdentityScope(),
      'kpwEnabled',
    ) === true,
  readRevision: async () => (await findKpwProgram())?.version,
};

const maxArguments = 256;
const maxArgumentLength = 64 * 1024;

/** Returns the arguments of an application's call. Throws `INVALID_INPUT`. */
export function parseKpwArgvV1(input: unknown): string[] {
  const argv = isRecord(input) && Object.keys(input).length === 1 ? input.argv : undefined;
  const isValid = (word: unknown): word is string =>
    typeof word === 'string' && word.length <= maxArgumentLength && !word.includes('\0');
  const isBounded = Array.isArray(argv) && argv.length >= 1 && argv.length <= maxArguments;
  if (isBounded && argv.every(isValid)) return Array.from(argv);
  const message = 'KPW cli.argv v1 requires a bounded argv string array';
  throw new CodedError('INVALID_INPUT', { message });
}

/** Prepares an empty configuration and an own directory for temporary files. The caller disposes of them. */
export async function createKpwCallWorkspace(
  env: Environment,
): Promise<{ directory: string; env: Environment; dispose: () => Promise<void> }> {
  const directory = await createTemporaryDirectory('nkapp-kpw-');
  const [config, temporary] = [path.join(directory, 'config'), path.join(directory, 'temp')];
  const dispose = async (): Promise<void> => {
    try {
      await rm(directory, { recursive: true, force: true, maxRetries: 2, retryDelay: 50 });
    } catch (cause) {
      const message =
        'KPW temporary resources could not be cleaned; remote outcome may already be committed';
      throw new CodedError('CONNECTOR_CLEANUP_FAILED', { message, cause });
    }
  };
  try {
    await Promise.all([mkdir(config), mkdir(temporary)]);
  } catch (error) {
    await dispose();
    throw error;
  }
  const own = { KPW_CONFIG_DIR: config, TMPDIR: temporary, TEMP: temporary, TMP: temporary };
  const others = Object.entries(env).filter(([name]) => !Object.hasOwn(own, name.toUpperCase()));
  return { directory, env: { ...Object.fromEntries(others), ...own }, dispose };
}

/** Says whether applications can call the tool now. The answer holds until its signal aborts. */
export async function getKpwDirectChannelReadiness(
  signal: AbortSignal,
  { isSupported, isEnabled, readRevision }: Runtime = defaultRuntime,
): Promise<Readiness> {
  signal.throwIfAborted();
  if (!isSupported()) return { state: 'unavailable', reason: 'UNSUPPORTED' };
  const before = getKpwManagedAuthRuntimeSnapshot();
  if (before.transitionBlocked) return { state: 'unavailable', reason: 'IDENTITY_CHANGING' };
  if (before.authMode !== 'managed') {
    return { state: 'unavailable', reason: 'MANAGED_CREDENTIAL_UNAVAILABLE' };
  }
  if (!isEnabled()) return { state: 'unavailable', reason: 'CONNECTOR_DISABLED' };
  const program = await readRevision();
  signal.throwIfAborted();
  const { identityVersion, transitionBlocked } = getKpwManagedAuthRuntimeSnapshot();
  if (transitionBlocked || identityVersion !== before.identityVersion) {
    return { state: 'unavailable', reason: 'IDENTITY_CHANGING' };
  }
  if (!isEnabled()) return { state: 'unavailable', reason: 'CONNECTOR_DISABLED' };
  if (program === undefined) return { state: 'unavailable', reason: 'RUNTIME_NOT_READY' };
  const { signal: invalidationSignal } = captureKpwExecutionAuth();
  const revision = JSON.stringify([identityVersion, program]);
  return { state: 'ready', revision, invalidationSignal };
}

/** Runs the tool for an application, with the organisation's credential and nothing of the user's own data. */
export async function callKpwDirectly(
  input: unknown,
  signal: AbortSignal,
  { program, ...runtime }: Runtime & { program?: string } = defaultRuntime,
): Promise<CliRun> {
  const args = parseKpwArgvV1(input);
  const readiness = await getKpwDirectChannelReadiness(signal, runtime);
  if (readiness.state === 'unavailable') {
    const { reason } = readiness;
    throw new CodedError('KPW_DIRECT_CHANNEL_UNAVAILABLE', { details: { kind: 'kpw', reason } });
  }
  const operation = captureKpwLocalOperation();
  const auth = captureKpwExecutionAuth();
  const workspace = await createKpwCallWorkspace(await buildKpwEnv(operation));
  try {
    const session = new KpwExecutionSession({
      auth,
      signal,
      program,
      env: workspace.env,
      workingDirectory: workspace.directory,
      operation,
    });
    return session.redact(await session.run({ args }));
  } finally {
    await workspace.dispose();
  }
}
