import type { AuthData, AuthUser } from '#main/auth/credential/credential.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { cleanupKpwForDovriLogout, waitForKpwCleanupBestEffort } from './kpw-cleanup.ts';
import { MAIN_PARTITION, PartitionCleaner } from './partition-cleaner.ts';
import { targetsOf } from './session-targets.ts';
import { WebSessions } from './web-sessions.ts';

const log = createCategoryLogger('WebSessions');

export function createMainWebSessions(getUser: () => AuthUser | undefined): WebSessions {
  const mainPartition = () => getShell().guests.session(MAIN_PARTITION);
  return new WebSessions({ cleaner: new PartitionCleaner({ mainPartition, log }), getUser, log });
}

/** Ends the account's sign-ins on web pages and in the workspace CLI. Never rejects. */
export async function cleanUpAfterLogout(
  sessions: WebSessions,
  { endpoints }: AuthData,
  reason: string,
): Promise<void> {
  const { authOrigin, apiOrigin, webIdentityApiOrigin } = endpoints;
  const targets = targetsOf([authOrigin, apiOrigin, webIdentityApiOrigin]);
  await Promise.all([
    sessions.clearForLogout({ ...targets, includeSubdomains: true }, reason),
    waitForKpwCleanupBestEffort(cleanupKpwForDovriLogout(log), log),
  ]);
}
