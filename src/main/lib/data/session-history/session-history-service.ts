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
import { errorMessage } from '#shared/errors.ts';
import { utf8Length } from '#shared/messages/json-limits.ts';
import { migrateSubChatOnDemand } from '../messages/legacy-messages.ts';
import {
  getAllMessagesBySubChat,
  getCompleteMessageSnapshotWithinBudget,
  getMessageById,
} from '../messages/message-lookups.ts';
import type { StoredMessage } from '../messages/stored-message.ts';
import { getDevizovevDir } from '../paths/path-manager.ts';
import { readArtifactProjection } from './artifact-projection.ts';
import { LocalSessionError } from './local-session-error.ts';
import { readSdkTranscriptMessages, type TranscriptReadOptions } from './sdk-transcript.ts';
import { getSubChatSessionInfo } from './sub-chat-session-info.ts';
import type { SdkTranscriptEntry } from './transcript-entry.ts';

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
  /** Returns the directory that holds the SDK's transcripts. */
  readonly #sdkDirectory: () => string;

  constructor(sdkDirectory: () => string) {
    this.#sdkDirectory = sdkDirectory;
  }

  /** Returns all messages as stored. Throws `HISTORY_LIMIT` if they exceed `maxBytes`. */
  readObservationMessages(subChatId: string, maxBytes: number): StoredMessage[] {
    const messages = getCompleteMessageSnapshotWithinBudget(subChatId, maxBytes);
    if (!messages || utf8Length(JSON.stringify(messages)) > maxBytes) {
      throw new LocalSessionError('HISTORY_LIMIT');
    }
    return messages;
  }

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

  /** Returns the artifacts for a remote-control client, with paths relative to `cwd`. */
  readRemoteArtifactProjection(request: {
    subChatId: string;
    cwd: string;
    allowedDirectories: readonly string[];
  }): ReturnType<typeof readArtifactProjection> {
    const { subChatId, cwd, allowedDirectories } = request;
    return readArtifactProjection(subChatId, {
      repoRoot: cwd,
      allowedDirectories,
      presentedRelativePathRoot: cwd,
    });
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

  /** Returns the agent SDK's own transcript of a session that ran in `directory`. */
  async readSdkTranscript(
    sessionId: string,
    directory: string,
    options: TranscriptReadOptions = {},
  ): Promise<SdkTranscriptEntry[]> {
    const scope = requireChatIdentityScope();
    const sdk = await import('#platform/agent-sdk/session/session-files.ts');
    assertLocalIdentityScope(scope);
    const entries = await withSdkConfigDirectory(this.#sdkDirectory(), () =>
      readSdkTranscriptMessages(sdk, sessionId, { ...options, dir: directory }),
    );
    assertLocalIdentityScope(scope);
    return entries;
  }

  /** Returns the whole conversation, after migrating its legacy messages. */
  async getAllMessagesBySubChat(subChatId: string): Promise<StoredMessage[]> {
    await this.scheduleProjectionBackfill(subChatId);
    return getAllMessagesBySubChat(subChatId);
  }

  readTaskMessage(subChatId: string, messageId: string): StoredMessage | null {
    migrateSubChatOnDemand(subChatId);
    return getMessageById(subChatId, messageId) ?? null;
  }
}

export const sessionHistoryService = new SessionHistoryService(getDevizovevDir);
