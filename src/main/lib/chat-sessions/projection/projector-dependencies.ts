import type { ConversationFact } from '#main/lib/data/session-history/conversation-facts.ts';
import type { MessagePartsSnapshot } from '#shared/messages/message-accumulator.ts';
import type { Message } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { ProjectionVault } from './protection-metadata.ts';

/** Holds back the errors of a turn until a self-check has decided whether to show them. */
export interface ProjectionPrechecks {
  registerProjection(
    subChatId: string,
    presentationId: string,
    assistantMessageId: string,
    onRelease: () => void,
    snapshot: () => MessagePartsSnapshot,
  ): void;
  visibleParts(
    subChatId: string,
    parts: readonly MessagePart[],
    presentationId: string,
  ): readonly MessagePart[];
}

/** Counts the online artifact cards that one turn delivers. */
export interface ArtifactMetricsTurn {
  observeOnlineArtifactCard(
    resourceType: string,
    targetUrl: string,
    ids: { messageId: string; resourceId: string; artifactId: string },
  ): void;
}

export interface TurnProjectorDependencies {
  messages: {
    /** Inserts the message at the end of its conversation, or updates it in place. */
    saveMessage(input: { chatId: string; subChatId: string; message: Message }): void;
  };
  /** Calls `create` only if the conversation has observers. */
  publishFact: (subChatId: string, create: () => ConversationFact) => void;
  prechecks?: ProjectionPrechecks;
  vault?: ProjectionVault;
  artifactMetrics?: {
    findLocalArtifactMetricsTurn(subChatId: string): ArtifactMetricsTurn | undefined;
  };
}
