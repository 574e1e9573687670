import { delay } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthManager } from '../auth-manager.ts';

interface PatInjectionDeps {
  manager: Pick<
    AuthManager,
    'isAuthenticated' | 'isSignedInWithPAT' | 'pendingLoginUrl' | 'loginWithPAT' | 'restore'
  >;
  /** Reads the device environment file. */
  readEnvironment: () => Readonly<Record<string, string | undefined>>;
  log: CategoryLogger;
}

/** These codes mean that the server rejected the token. Any other failure is treated as transient. */
const credentialFailures = new Set<string | undefined>([
  'INVALID_PAT',
  'INVALID_GRANT',
  'UNAUTHORIZED',
]);

const retryInterval = 30_000;

/**
 * Signs in with the device's personal access token, retrying transient failures: a machine may start before its
 * network is up.
 */
export function startPatInjection(injection: PatInjectionDeps): Dispose {
  const { manager, log } = injection;
  const end = new AbortController();
  const run = async (): Promise<void> => {
    while ((await injectPatIfPresent(injection)) === 'failed-transient') {
      await delay(retryInterval, end.signal);
      // The user has started to sign in manually.
      if (manager.isAuthenticated() || manager.pendingLoginUrl) return;
    }
  };
  run().catch((error: unknown) => log.debug('PAT injection ended', { error: errorMessage(error) }));
  return () => end.abort();
}

/** Signs in with the personal access token from the device environment file, if there is one. */
export async function injectPatIfPresent({
  manager,
  readEnvironment,
  log,
}: PatInjectionDeps): Promise<'skipped' | 'logged-in' | 'failed-credential' | 'failed-transient'> {
  let pat: string | undefined;
  try {
    pat = readEnvironment().DOVRI_PAT?.trim();
  } catch (error) {
    log.warn('PAT injection step skipped (non-fatal)', { error: errorMessage(error) });
  }
  if (!pat) return 'skipped';
  await manager.restore();
  if (manager.isSignedInWithPAT(pat)) return 'skipped';
  log.info('PAT detected in dotenv, exchanging for short-lived token');
  try {
    await manager.loginWithPAT(pat);
    log.info('PAT login succeeded');
    return 'logged-in';
  } catch (error) {
    const code = errorCode(error);
    const failure = { code, message: errorMessage(error) };
    if (credentialFailures.has(code)) {
      log.error('PAT login rejected by server (credential failure)', failure);
      return 'failed-credential';
    }
    log.warn('PAT login failed (transient, will retry on refresh)', failure);
    return 'failed-transient';
  }
}
