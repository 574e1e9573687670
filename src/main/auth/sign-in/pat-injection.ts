import { delay } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthManager } from '../auth-manager.ts';

interface PatInjection {
  manager: Pick<
    AuthManager,
    'isAuthenticated' | 'isSignedInWithPAT' | 'login' | 'loginWithPAT' | 'restore'
  >;
  /** The device environment file. */
  readEnvironment: () => Readonly<Record<string, string | undefined>>;
  log: CategoryLogger;
}

/** The server has said no; anything else may pass. */
const credentialFailures = new Set<string | undefined>([
  'INVALID_PAT',
  'INVALID_GRANT',
  'UNAUTHORIZED',
]);

const retryInterval = 30_000;

/** Tries until it works: a machine may start before its network does. */
export function startPatInjection(injection: PatInjection): Dispose {
  const { manager, log } = injection;
  const end = new AbortController();
  const run = async (): Promise<void> => {
    while ((await injectPatIfPresent(injection)) === 'failed-transient') {
      await delay(retryInterval, end.signal);
      // Somebody is there after all, and signs in by hand.
      if (manager.isAuthenticated() || manager.login.pendingUrl) return;
    }
  };
  run().catch((error: unknown) => log.debug('PAT injection ended', { error: errorMessage(error) }));
  return () => end.abort();
}

/** Signs in with the personal access token that the device environment names, on machines without a browser. */
export async function injectPatIfPresent({
  manager,
  readEnvironment,
  log,
}: PatInjection): Promise<'skipped' | 'logged-in' | 'failed-credential' | 'failed-transient'> {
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
