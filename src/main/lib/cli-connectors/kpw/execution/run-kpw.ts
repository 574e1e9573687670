import { mkdir } from 'node:fs/promises';
import {
  type ClientSecurityContext,
  collectClientSecurityContext,
} from '#main/auth/device-token/client-security-context.ts';
import { buildEngineProcessEnv } from '#main/lib/agent-engines/environment/runtime-environment.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorName } from '#shared/errors.ts';
import { buildKpwRuntimeEnv } from '../../attribution/product-environment.ts';
import { type CliRun, type CliRunOptions, runCli } from '../../road/run-cli.ts';
import { findKpwProgram } from '../release.ts';
import { createInternationalKpwExecutionEnvironment, kpwSiteStrategy } from '../site/kpw-site.ts';
import { captureKpwLocalOperation, type KpwLocalOperation } from '../site/local-operation.ts';
import { assertKpwReceiptCommandSafe } from './command-guard.ts';
import { captureInternationalKpwAuth } from './international-auth.ts';
import { readFailureType } from './kpw-output.ts';
import { KpwManagedAuthError } from './managed-auth-error.ts';

export const KPW_COMMAND_TIMEOUT_MS = 10 * 60_000;
export const KPW_INTERNAL_COMMAND_TIMEOUT_MS = 30_000;

type Environment = Record<string, string>;

export interface KpwRunOptions extends Omit<CliRunOptions, 'env'> {
  env: Environment;
  /** The organisation's token. Without it, the user's own sign-in counts. */
  accessToken?: string;
  /** Called with each token before the tool gets it. */
  onAccessToken?: (accessToken: string) => void;
  /** Defaults to the installed program. */
  program?: string;
}

/** The program is missing or damaged, or the system has not started it. */
export class KpwSpawnError extends CodedError {
  constructor(message: string) {
    super('KPW_SPAWN_FAILED', { message });
  }
}

/** Returns the environment of the tool for the current identity. `base` is that of programs from other makers. */
export async function buildKpwEnv(
  operation: KpwLocalOperation = captureKpwLocalOperation(),
  base?: Environment,
): Promise<Environment> {
  const environment = base ?? (await buildEngineProcessEnv());
  const { KPW_CONFIG_DIR: directory } = operation.env;
  if (directory !== undefined) await mkdir(directory, { recursive: true, mode: 0o700 });
  operation.assertCurrent();
  // The user's own variables may name another account.
  const others = Object.entries(environment).filter(([name]) => !/^KPW_/i.test(name));
  return {
    ...Object.fromEntries(others),
    ...buildKpwRuntimeEnv(),
    ...buildKpwAgentMetadataEnv(await collectClientSecurityContext()),
    ...operation.env,
  };
}

const KPW_AGENT_EXT_MAX_BYTES = 8 * 1024;

/** Returns the variable with which the tool tells its service about the device. */
export function buildKpwAgentMetadataEnv({
  zuvoToken = '',
  miniYoxa = '',
  userAgent = '',
}: ClientSecurityContext = {}): Environment {
  const text = JSON.stringify({ zvt: zuvoToken, miniyoxa: miniYoxa, ua: userAgent });
  const byteLength = Buffer.byteLength(text);
  if (byteLength <= KPW_AGENT_EXT_MAX_BYTES) return { KPW_AGENT_EXT: text };
  createCategoryLogger('CliConnectors').warn('Skipped oversized KPW agent extension', {
    byteLength,
    maxBytes: KPW_AGENT_EXT_MAX_BYTES,
    hasZuvoToken: zuvoToken !== '',
    hasMiniYoxa: miniYoxa !== '',
    hasUserAgent: userAgent !== '',
  });
  return {};
}

/**
 * Runs the tool. On an international site, the application signs the tool in for this one run, so the command must not
 * name an account itself.
 */
export function execKpwArgs(args: readonly string[], options: KpwRunOptions): Promise<CliRun> {
  return kpwSiteStrategy.resolve().dispatch(
    () => startProcess(args, options),
    () => execInternationally(args, options),
  );
}

async function execInternationally(
  args: readonly string[],
  options: KpwRunOptions,
): Promise<CliRun> {
  assertKpwReceiptCommandSafe(args);
  const { accessToken: managedToken, signal } = options;
  if (managedToken !== undefined && !kpwSiteStrategy.resolve().managedAuthAllowed) {
    throw new KpwManagedAuthError('KPW_MANAGED_PATH_UNAVAILABLE');
  }
  const own = managedToken === undefined ? captureInternationalKpwAuth() : undefined;
  const accessToken = managedToken ?? (await own?.accessToken(signal));
  own?.assertCurrent();
  const isolated = await createInternationalKpwExecutionEnvironment(options.env);
  try {
    const run = await startProcess(args, { ...options, env: isolated.env, accessToken });
    await own?.waitUntilCurrent(signal);
    if (own && accessToken !== undefined && readFailureType(run) === 'auth') {
      await own.rejectAccessToken(accessToken).catch((error: unknown) => {
        createCategoryLogger('CliConnectors').warn('Failed to mark KPW access token as rejected', {
          errorName: errorName(error),
        });
      });
    }
    return run;
  } finally {
    await isolated.dispose();
  }
}

async function startProcess(
  args: readonly string[],
  { accessToken, onAccessToken, env, program, ...options }: KpwRunOptions,
): Promise<CliRun> {
  const file = program ?? (await findKpwProgram())?.file;
  if (file === undefined) throw new KpwSpawnError(t('cliTools.programMissing'));
  if (accessToken !== undefined) onAccessToken?.(accessToken);
  const run = await runCli(file, args, {
    timeoutMs: KPW_INTERNAL_COMMAND_TIMEOUT_MS,
    ...options,
    // Other users of the computer can read a program's arguments.
    env: { ...env, ...(accessToken !== undefined && { KPW_ACCESS_TOKEN: accessToken }) },
  });
  if (run.error === 'CLI_START_FAILED') throw new KpwSpawnError(run.stderr.toString().trim());
  return run;
}
