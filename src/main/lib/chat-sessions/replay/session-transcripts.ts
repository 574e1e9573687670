import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { sdkTranscriptSource, type StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { HistoryRange } from './checkpoint-messages.ts';
import { buildEmptyTurnReplayHistory, rebuildMessageLimit } from './empty-replay-history.ts';
import {
  findImportedTranscriptMissingHistory,
  findTranscriptMissingHistory,
} from './missing-history.ts';
import type { SdkSessionTranscript, TranscriptReader } from './transcript-reader.ts';

interface Deps {
  reader: TranscriptReader;
  getAgentHome: () => string;
  runtimes: Pick<MainSessionRuntimes, 'isMainSessionPhysicallyStopped'>;
  log: CategoryLogger;
}

export interface ReplayTarget extends SdkSessionTranscript {
  subChatId: string;
  message: StoredMessage;
  previousAnswer: StoredMessage | undefined;
  /** The message's id in the transcript, as far as the database knows it. */
  sdkUserMessageUuid: string;
}

/** Compares a stored conversation with the transcript of the in-process engine. */
export class SessionTranscripts {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns the transcript's id of the message, or undefined if there is no transcript to rewind. Throws
   * `TURN_REPLAY_UNAVAILABLE` if the message cannot be found in it.
   */
  async resolveTurnReplayUserId(target: ReplayTarget): Promise<string | undefined> {
    const { reader, getAgentHome, log } = this.#deps;
    const { subChatId, sessionId, cwd, message, previousAnswer } = target;
    const request = {
      sessionId,
      cwd,
      knownIds: [message.id, target.sdkUserMessageUuid],
      previousParts: previousAnswer?.parts ?? [],
      previousMetadata: previousAnswer?.metadata ?? {},
      targetText: getUserMessageText(message.parts),
    };
    const result = await reader.resolveTarget(request, getAgentHome());
    if (result.userId !== undefined || result.reason === 'transcript-missing') return result.userId;
    const fields = { subChatId, sessionId, userMessageId: message.id, ...result };
    log.warn('Turn replay transcript target unavailable', fields);
    throw new CodedError('TURN_REPLAY_UNAVAILABLE');
  }

  /** Returns true if an earlier replay emptied the session and was cut off before it sent the message again. */
  async canRecoverEmptyTurnReplay(target: ReplayTarget): Promise<boolean> {
    const { reader, getAgentHome, runtimes, log } = this.#deps;
    const { subChatId, sessionId, cwd, sdkUserMessageUuid: userMessageId } = target;
    if (!runtimes.isMainSessionPhysicallyStopped(subChatId)) return false;
    try {
      const request = { sessionId, cwd, userMessageId };
      const isEmpty = await reader.isEmptyRewoundSession(request, getAgentHome());
      return isEmpty && runtimes.isMainSessionPhysicallyStopped(subChatId);
    } catch (error) {
      const fields = { subChatId, stage: 'inspect-empty-session', error: errorMessage(error) };
      log.warn('Unable to verify empty replay session', fields);
      return false;
    }
  }

  /** Returns the recent exchanges that the transcript lacks as context, or an empty string. It never rejects. */
  async buildMissingHistory(session: SdkSessionTranscript, range: HistoryRange): Promise<string> {
    const { reader, getAgentHome, log } = this.#deps;
    try {
      const { messages } = readRecentMessages({ ...range, limit: rebuildMessageLimit });
      if (messages.length === 0) return '';
      const transcript = await reader.readUserMessages(session, getAgentHome());
      const isImported = messages.some(({ metadata }) => metadata.source === sdkTranscriptSource);
      const find = isImported ? findImportedTranscriptMissingHistory : findTranscriptMissingHistory;
      const missing = new Set<StoredMessage | undefined>(find({ messages, transcript }));
      const exchanges = messages.filter(
        (message, index) => missing.has(message) || missing.has(messages[index - 1]),
      );
      return buildEmptyTurnReplayHistory(exchanges, Infinity);
    } catch (error) {
      log.warn('Failed to compare the history with the transcript', { error: errorMessage(error) });
      return '';
    }
  }
}
