import { setImmediate } from 'node:timers/promises';
import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ExtractedArtifact } from '#shared/artifacts/extract-artifacts.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import { migrateSubChatOnDemand } from '../messages/legacy-messages.ts';
import { getAllMessagesBySubChat } from '../messages/message-lookups.ts';
import type { StoredMessage } from '../messages/stored-message.ts';
import { readArtifactProjection } from './artifact-projection.ts';
import { getSubChatSessionInfo } from './sub-chat-session-info.ts';

const log = createCategoryLogger('SessionHistory');

interface ArtifactSnapshot {
  files: Pick<
    ExtractedArtifact,
    | 'filePath'
    | 'displayPath'
    | 'additions'
    | 'deletions'
    | 'groupKey'
    | 'groupName'
    | 'relativePath'
  >[];
  /** The paths that the agent presented to the user. */
  presentedPaths: string[];
}

/** Reads conversations for remote observers, applications and engines. */
export class SessionHistoryService {
  readonly #backfills = new SingleFlight<string, void>();

  async getArtifactSnapshot(request: {
    subChatId: string;
    /** A file that an answer only links to counts as an artifact if it is inside one of these directories. */
    allowedDirectories: readonly string[];
    waitForBackfill?: boolean;
  }): Promise<ArtifactSnapshot> {
    const { subChatId, allowedDirectories, waitForBackfill } = request;
    const scope = requireChatIdentityScope();
    const backfill = this.scheduleProjectionBackfill(subChatId);
    if (waitForBackfill) await backfill;
    assertLocalIdentityScope(scope);
    const presentedRelativePathRoot = getSubChatSessionInfo(subChatId)?.cwd ?? undefined;
    const { artifacts, presentedPaths } = readArtifactProjection(subChatId, {
      repoRoot: '/workspace',
      allowedDirectories,
      presentedRelativePathRoot,
    });
    const files = artifacts.map(
      ({ filePath, displayPath, additions, deletions, groupKey, groupName, relativePath }) => ({
        filePath,
        displayPath,
        additions,
        deletions,
        groupKey,
        groupName,
        relativePath,
      }),
    );
    return { files, presentedPaths };
  }

  /**
   * Migrates the conversation's legacy messages in the background. Concurrent callers share one run, and a
   * failure is only logged.
   */
  scheduleProjectionBackfill(subChatId: string): Promise<void> {
    const scope = requireChatIdentityScope();
    return this.#backfills.run(subChatId, async () => {
      await setImmediate();
      try {
        runWithChatIdentityScope(scope, () => migrateSubChatOnDemand(subChatId));
      } catch (error) {
        const fields = { subChatId, error: errorMessage(error) };
        log.warn('Background history projection backfill failed', fields);
      }
    });
  }

  /** Returns the whole conversation, after migrating its legacy messages. */
  async getAllMessagesBySubChat(subChatId: string): Promise<StoredMessage[]> {
    await this.scheduleProjectionBackfill(subChatId);
    return getAllMessagesBySubChat(subChatId);
  }
}

export const sessionHistoryService = new SessionHistoryService();
