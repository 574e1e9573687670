import { assertLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { indexArtifactParts } from '#shared/artifacts/artifact-links.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  MessagePartProjectionAccumulator,
  type MessagePartsSnapshot,
} from '#shared/messages/message-accumulator.ts';
import type { Message, MessageStatus, TaskStatus } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  isAssistantProjectionEvent,
  type SessionEvent,
  type SessionEventOf,
} from '#shared/messages/session-events.ts';
import type { ArtifactMetricsTurn, TurnProjectorDependencies } from './projector-dependencies.ts';
import { type ProtectionMetadata, ProtectionScanner } from './protection-metadata.ts';

const log = createCategoryLogger('TurnProjector');

/** A crash loses at most this much of a short message. */
const minSaveDelayMs = 1000;
/** Each save writes the whole message, so the delay grows with the time that the last save took. */
const delayPerWriteTime = 50;

type ArtifactLinkEvent = SessionEventOf<'artifact-link-available'>;
type FlushReason = 'turn-started' | 'event' | 'artifact-link' | 'precheck-released' | 'turn-ended';

interface TurnProjectorInput {
  chatId: string;
  subChatId: string;
  assistantMessageId: string;
  /** Defaults to the scope of the running operation. */
  identityScope?: LocalIdentityScope;
  /** The id of the host turn, under which observers know the stream. */
  presentationId?: string;
  projectionAccumulator?: MessagePartProjectionAccumulator;
}

/** Builds the assistant message of a running turn from its events and saves it periodically. */
export class SessionMessageTurnProjector {
  /** Must be active whenever the message is saved. */
  identityScope: LocalIdentityScope;
  readonly #input: TurnProjectorInput;
  readonly #deps: TurnProjectorDependencies;
  readonly #accumulator: MessagePartProjectionAccumulator;
  readonly #metricsTurn: ArtifactMetricsTurn | undefined;
  readonly #protection: ProtectionScanner | undefined;
  #status: MessageStatus = 'streaming';
  #taskStatus: TaskStatus = 'running';
  #saveTimer: NodeJS.Timeout | undefined;
  #saveDelayMs = minSaveDelayMs;

  constructor(input: TurnProjectorInput, deps: TurnProjectorDependencies) {
    const { subChatId, presentationId, assistantMessageId } = input;
    const scope = input.identityScope ?? getChatIdentityScope();
    assertLocalIdentityScope(scope);
    this.#input = input;
    this.#deps = deps;
    this.identityScope = Object.freeze({ ...scope });
    this.#metricsTurn = deps.artifactMetrics?.findLocalArtifactMetricsTurn(subChatId);
    this.#accumulator = input.projectionAccumulator ?? new MessagePartProjectionAccumulator();
    this.#protection = deps.vault && new ProtectionScanner(deps.vault, subChatId);
    if (presentationId === undefined) return;
    deps.prechecks?.registerProjection(
      subChatId,
      presentationId,
      assistantMessageId,
      () => this.flushAssistantSnapshot('precheck-released', true),
      () => this.getSnapshot(),
    );
  }

  project(event: SessionEvent): void {
    this.#accumulator.apply(event);
    this.publishObservation(event);
    // Only the stored card shows that a file belongs to the conversation, and the user may open it at once. The
    // cards of one command arrive together and are saved together.
    if (event.type === 'artifact-available') this.#scheduleSave('event', 0);
    else this.flushAssistantSnapshot('event', false);
  }

  /** Publishes the facts of one event to the observers of the conversation. */
  publishObservation(event: SessionEvent): void {
    const { subChatId, presentationId: hostTurnId } = this.#input;
    const { publishFact } = this.#deps;
    const isProjected = isAssistantProjectionEvent(event);
    if (isProjected) {
      publishFact(subChatId, () => {
        const parts = this.#visibleParts(this.#accumulator.getProjectedPartsSnapshot());
        const message = this.#buildMessage(parts, { status: 'streaming' });
        return { kind: 'message-patch', hostTurnId, message };
      });
    }
    if (!isProjected || event.type === 'ask-user-question-result') {
      publishFact(subChatId, () => ({ kind: 'interaction', hostTurnId, event }));
    }
  }

  /**
   * Saves the card of an online resource before it is shown, so that it cannot vanish on a restart. Returns the
   * event to deliver, or undefined if the save failed.
   */
  commitArtifactLinkForDelivery(
    event: ArtifactLinkEvent,
    alreadyCommitted = false,
  ): (ArtifactLinkEvent & { assistantMessageId?: string }) | undefined {
    assertLocalIdentityScope(this.identityScope);
    if (alreadyCommitted) return event;
    this.project(event);
    if (!this.#trySave('artifact-link')) return undefined;
    this.#reportArtifactCard(event);
    return { ...event, assistantMessageId: this.#input.assistantMessageId };
  }

  /** Returns the message so far, for a window that opens in the middle of the turn. */
  getSnapshot(): MessagePartsSnapshot {
    return {
      type: 'message-parts-snapshot',
      parts: this.#visibleParts(this.#accumulator.getPartsSnapshot()),
      currentTextAcc: this.#accumulator.getCurrentTextAcc(),
      messageMetadata: this.#accumulator.getMetadata(),
    };
  }

  /** Returns which secrets the parts refer to. `parts` may end in the text that is still being streamed. */
  getProtectionMetadata(parts: readonly MessagePart[], status: MessageStatus): ProtectionMetadata {
    if (!this.#protection) return {};
    if (status !== 'streaming') return this.#protection.scanAll(parts);
    const growingCount = this.#accumulator.getCurrentTextAcc().trim() ? 1 : 0;
    return this.#protection.scanStreaming(parts, parts.length - growingCount);
  }

  /** Saves the message now if `force` is set, and throws if that fails. Otherwise schedules a save. */
  flushAssistantSnapshot(
    reason: FlushReason,
    force: boolean,
    status = this.#status,
    taskStatus = this.#taskStatus,
  ): void {
    this.#status = status;
    this.#taskStatus = taskStatus;
    if (!force) {
      if (!this.#saveTimer) this.#scheduleSave(reason, this.#saveDelayMs);
      return;
    }
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    assertLocalIdentityScope(this.identityScope);
    const { chatId, subChatId, presentationId: hostTurnId } = this.#input;
    const startedAt = performance.now();
    const parts = this.#accumulator.getProjectedPartsSnapshot();
    const protection = this.getProtectionMetadata(parts, status);
    const message = this.#buildMessage(parts, { ...protection, status, taskStatus });
    this.#deps.messages.saveMessage({ chatId, subChatId, message });
    this.#saveDelayMs = Math.max(
      minSaveDelayMs,
      (performance.now() - startedAt) * delayPerWriteTime,
    );
    if (reason === 'turn-ended' && hostTurnId !== undefined) {
      const end = { kind: 'terminal', hostTurnId, status: taskStatus } as const;
      this.#deps.publishFact(subChatId, () => end);
    }
  }

  #scheduleSave(reason: FlushReason, delayMs: number): void {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = setTimeout(() => this.#trySave(reason), delayMs).unref();
  }

  #trySave(reason: FlushReason): boolean {
    try {
      this.flushAssistantSnapshot(reason, true);
      return true;
    } catch (error) {
      // The next event retries, and the final save reports a persistent failure.
      log.warn('Failed to save a running message', { reason, error: errorMessage(error) });
      return false;
    }
  }

  /** Counts only the cards of the agent's own tool calls, not those of sub-agents. */
  #reportArtifactCard({ artifactId, eventData }: ArtifactLinkEvent): void {
    if (!this.#metricsTurn) return;
    const { links, tools, subagents } = indexArtifactParts(this.#accumulator.getPartsSnapshot());
    const callId = eventData._meta.tool_call_id;
    const call = tools.get(callId);
    const isTopLevel =
      call && !subagents.has(callId) && !('parentToolUseId' in call && call.parentToolUseId);
    if (!links.has(artifactId) || !isTopLevel) return;
    const { resourceType, resourceId, targetUrl } = eventData;
    const ids = { messageId: this.#input.assistantMessageId, resourceId, artifactId };
    try {
      this.#metricsTurn.observeOnlineArtifactCard(resourceType, targetUrl, ids);
    } catch (error) {
      log.debug('Failed to report an artifact card', { error: errorMessage(error) });
    }
  }

  #visibleParts(parts: readonly MessagePart[]): readonly MessagePart[] {
    const { subChatId, presentationId } = this.#input;
    if (presentationId === undefined) return parts;
    return this.#deps.prechecks?.visibleParts(subChatId, parts, presentationId) ?? parts;
  }

  #buildMessage(parts: readonly MessagePart[], metadata: Message['metadata']): Message {
    return {
      id: this.#input.assistantMessageId,
      role: 'assistant',
      parts,
      metadata: { ...this.#accumulator.getMetadata(), ...metadata },
    };
  }
}
