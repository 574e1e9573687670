import { setImmediate } from 'node:timers/promises';
import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import type { ExtractedArtifact } from '#shared/artifacts/extract-artifacts.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { migrateSubChatOnDemand } from '../messages/legacy-messages.ts';
import { getCompleteMessageSnapshotWithinBudget } from '../messages/message-lookups.ts';
import type { StoredMessage } from '../messages/stored-message.ts';
import { getDevizovevDir } from '../paths/path-manager.ts';
import { readArtifactProjection } from './artifact-projection.ts';
import { getSubChatSessionInfo } from './sub-chat-session-info.ts';
import type { SdkTranscriptEntry } from './transcript-entry.ts';

const log = createCategoryLogger('SessionHistory');

export interface ArtifactSnapshot {
  files: Pick<
    ExtractedArtifact,
    'filePath' | 'displayPath' | 'additions' | 'deletions' | 'relativePath'
  >[];
  /** What the agent has put in front of the user. */
  presentedPaths: string[];
}

/** A conversation for those who follow it without a page, and for its engine. */
export class SessionHistoryService {
  readonly #backfills = new SingleFlight<string, void>();
  /** Holds the SDK's transcripts. */
  readonly #sdkDirectory: () => string;

  constructor(sdkDirectory: () => string) {
    this.#sdkDirectory = sdkDirectory;
  }

  /** All messages, as they are stored. Fails with "HISTORY_LIMIT" when they are more than that. */
  readObservationMessages(subChatId: string, maxBytes: number): StoredMessage[] {
    const messages = getCompleteMessageSnapshotWithinBudget(subChatId, maxBytes);
    if (!messages || utf8Length(JSON.stringify(messages)) > maxBytes) {
      throw new CodedError('HISTORY_LIMIT');
    }
    return messages;
  }

  async getArtifactSnapshot(request: {
    subChatId: string;
    /** Files that an answer only links to count when they lie in one of these. */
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
      ({ filePath, displayPath, additions, deletions, relativePath }) => ({
        filePath,
        displayPath,
        additions,
        deletions,
        relativePath,
      }),
    );
    return { files, presentedPaths };
  }

  /** Brings an old conversation into today's form. Those who ask meanwhile share the work; it never fails. */
  scheduleProjectionBackfill(subChatId: string): Promise<void> {
    const scope = requireChatIdentityScope();
    return this.#backfills.run(subChatId, async () => {
      await setImmediate();
      try {
        runWithChatIdentityScope(scope, () => migrateSubChatOnDemand(subChatId));
      } catch (error) {
        const facts = { subChatId, error: errorMessage(error) };
        log.warn('Background history projection backfill failed', facts);
      }
    });
  }

  /** What the agent SDK itself has kept of a session in that directory. */
  async readSdkTranscript(
    sessionId: string,
    directory: string,
    { limit, offset = 0 }: { limit?: number; offset?: number } = {},
  ): Promise<SdkTranscriptEntry[]> {
    const scope = requireChatIdentityScope();
    const { readSession } = await import('#platform/agent-sdk/session/session-files.ts');
    assertLocalIdentityScope(scope);
    const entries = await withSdkConfigDirectory(this.#sdkDirectory(), async () => {
      try {
        return await readSession(sessionId, { dir: directory });
      } catch (error) {
        if (errorMessage(error) !== `Session ${sessionId} not found`) throw error;
        // The folder was moved or renamed since.
        return readSession(sessionId);
      }
    });
    assertLocalIdentityScope(scope);
    const end = limit === undefined ? undefined : offset + limit;
    return entries.filter((entry) => entry.type !== 'system').slice(offset, end);
  }
}

export const sessionHistoryService = new SessionHistoryService(getDevizovevDir);
