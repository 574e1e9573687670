import { getDevizovevDir, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { deleteSession } from '#platform/agent-sdk/session/session-files.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { errorName } from '#shared/errors.ts';

const log = createCategoryLogger('HiddenTurn');

/** Deletes the transcript of a hidden turn's fork. A failure is logged and never reaches the caller. */
export async function deleteHiddenForkSession(
  sdk: { deleteSession: typeof deleteSession },
  sessionId: string,
  dir: string,
  logPrefix: string,
): Promise<void> {
  try {
    const place = { dir, temporaryDirectory: getDevizovevPath('tmp') };
    await withSdkConfigDirectory(getDevizovevDir(), () => sdk.deleteSession(sessionId, place));
    log.info(`${logPrefix} hidden fork transcript deleted`, { session: sessionId.slice(-8) });
  } catch (error) {
    log.warn(`${logPrefix} hidden fork transcript delete failed`, { errorName: errorName(error) });
  }
}
