import type {
  AccessPolicy,
  ChannelMediaType,
  ConversationType,
  PermissionAction,
} from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
  ReplyContext,
} from './reply-records.ts';
import type { ChannelInboundEnvelope, InboundMessage } from './inbound-message.ts';

/** A platform's settings. `enabled` must be exactly true for the channel to run. */
export type ChannelConfig = Record<string, unknown>;

/** What a chat remembers of its conversation. Plugins rebuild reply contexts and binding keys from it. */
export interface StoredChannelContext {
  channelPlatform: string;
  imConversationId: string;
  conversationType?: ConversationType;
  fromId?: string;
  subjectName?: string;
  channelData?: Record<string, unknown>;
}

export interface BindingKey {
  bindingKey: string;
  kind: 'staffId' | 'conversationId' | 'channelId' | 'tenantConversationId';
}

/** What a platform can show, and how replies are sent to it. */
export interface ChannelMessageCapabilities {
  content: {
    text: boolean;
    markdown: boolean;
    richText: boolean;
    media: readonly ChannelMediaType[];
    semanticCards: readonly ('tool-progress' | 'permission' | 'auto-reply')[];
  };
  /** What can be updated while a reply grows. */
  live: { text: boolean; card: boolean };
  reply: { quote: boolean; thread: boolean };
  limits: { minUpdateIntervalMs?: number; maxMediaCount?: number };
  toolProgress: 'live-text' | 'append-summary' | 'none';
}

/** Delivers messages to the platform. Failures are outcomes, not exceptions. */
export interface ChannelMessageAdapter {
  sendFinal(request: FinalMessageRequest): Promise<DeliveryOutcome>;
  /** Shows the latest state of a growing reply; required if `live.text` or `live.card` is set. */
  updateLive?(request: LiveMessageRequest): Promise<DeliveryOutcome>;
  /** Marks a permission card as settled. */
  updatePermissionCard?(card: PermissionCard, result: PermissionAction | 'expired'): Promise<void>;
}

/** A permission request that was delivered as a card. */
export interface PermissionCard {
  /** The platform's id of the card. Presses on its buttons name this id. */
  outTrackId: string;
  activityId?: string;
  /** The message in whose thread the card stands. */
  thread?: string;
  [platformField: string]: unknown;
}

/** A press on a button of a card. */
export interface CardPress {
  /** The card's `outTrackId`, or the request id on platforms whose cards carry it. */
  cardId: string;
  action: PermissionAction;
  /** Absent on platforms that do not name it. */
  conversationId?: string;
  /** The platform's or the organisation's id of the user who pressed. */
  userId: string;
}

/** What a running channel may use. Everything in it runs for the identity that the channel was started for. */
export interface ChannelRuntimeContext {
  channelId: string;
  config: Readonly<ChannelConfig>;
  /** Aborted when the channel stops. */
  signal: AbortSignal;
  log: CategoryLogger;
  /**
   * Reports the state of the connection. "failed" schedules a new start with growing delays, unless only the user can
   * mend it.
   */
  report(
    status: 'connecting' | 'connected' | 'failed',
    error?: string,
    options?: { needsUser?: boolean },
  ): void;
  /**
   * Hands a message to the agent. Resolves once the message is accepted and stored, or was recognised as a repetition,
   * so that the platform can be told; rejects if it should be delivered again.
   */
  receive(envelope: ChannelInboundEnvelope): Promise<void>;
  /** Returns whether a question was waiting for this press and this user may answer it. */
  handleCardPress(press: CardPress): boolean;
  /** Runs a callback of the platform as the channel's identity. Throws if the channel was stopped meanwhile. */
  run<Result>(work: () => Result): Result;
  /** Like `run`, but holds the work back while the user's sign-in recovers. Use it for what must not be lost. */
  whenActive<Result>(work: () => Promise<Result> | Result): Promise<Result>;
  /** Stores changed settings without a restart. */
  saveConfig(config: ChannelConfig): Promise<void>;
  /** Keeps small values between starts, encrypted. */
  state: ChannelStateStore;
  /** The directory for the files of messages. It exists. */
  mediaDirectory: string;
  /** Sends requests through the user's proxy and with the product's limits. */
  fetch: typeof globalThis.fetch;
}

export interface ChannelStateStore {
  get(key: string): unknown;
  set(key: string, value: unknown): void;
  delete(key: string): void;
}

/** A started channel. */
export interface RunningChannel {
  /** Closes the connection. The framework waits a limited time for it. */
  stop(reason: string): Promise<void> | void;
}

export interface ChannelConfigFacet {
  schema: { validate(value: unknown): value is ChannelConfig };
  normalize(value: unknown): ChannelConfig;
  isConfigured(config: ChannelConfig): boolean;
  isEnabled(config: ChannelConfig): boolean;
  /** Hides secrets before a config is shown. */
  redact(config: ChannelConfig): ChannelConfig;
  isRemoteGateOpen?(): boolean;
  /** Removes what the platform keeps outside the config. Every answer but "proceed" stops the deletion. */
  cleanupBeforeDelete?(): Promise<{ action: string }>;
}

export type AdmissionDecision =
  | { action: 'replyAndBlock'; replyText: string }
  | {
      action: 'pairingCodePolicy';
      canConsumePairingCode: boolean;
      pairedExtraPrompt?: string;
      unpairedFallback?: { behavior: 'replyOnly'; replyText: string };
    };

export interface PairingRecord {
  id: string;
  channelId: string;
  robotId: string;
  bindingKey: string;
  conversationType: ConversationType;
  subjectName: string;
  senderStaffId?: string;
}

export type PairingRemovalAnswer =
  | { action: 'removeLocal'; gatewayRemoved?: boolean; gatewayConflict?: boolean; reason?: string }
  | { action: 'blockRemoval'; error: string; reason: string };

/** The record by which a platform takes part. Defining one loads no code of the platform; `start` does. */
export interface ChannelPluginInput {
  id: string;
  meta?: Record<string, unknown>;
  capabilities: { chatTypes: readonly ConversationType[]; proactiveMessaging?: unknown };
  config: ChannelConfigFacet;
  lifecycle: {
    options?: { restartDelayMs?: number; stopTimeoutMs?: number };
    start(context: ChannelRuntimeContext): Promise<RunningChannel>;
  };
  /** The settings of the channel's inbound side. */
  ingress?: {
    /** Whether the sender is told at once that the agent works or that the message waits. */
    autoReply?: 'always' | 'queued' | 'never';
  };
  conversation?: {
    formatChatName?(message: InboundMessage): string | undefined;
    /** Whether a chat with another stored conversation id belongs to the message's conversation. */
    matchesStoredConversationId?(message: InboundMessage, storedId: string): boolean;
  };
  message: {
    capabilities: ChannelMessageCapabilities;
    adapter: ChannelMessageAdapter;
    /** The adapter uploads the images to which a text refers. Otherwise they follow the text as files. */
    embedsLocalImages?: boolean;
  };
  security: {
    supportedAccessPolicies: readonly AccessPolicy[];
    /** True if nobody but the user who connected the bot can write to it. Every sender then is the owner. */
    belongsToOnePerson: boolean;
    resolveBindingKey?(message: InboundMessage): BindingKey | undefined;
    resolveBindingKeyCandidatesFromStored?(stored: StoredChannelContext): BindingKey[];
    buildStoredContextFromMessage?(message: InboundMessage): Partial<StoredChannelContext>;
    resolveRobotId?(config: ChannelConfig): string | undefined;
  };
  interaction?: {
    cleanupTyping?(conversationId: string): Promise<void> | void;
    /**
     * Forgets what was shown of the last answer, because the next one begins. Several agent conversations can answer in
     * one conversation of the platform, for example after "/new". `subChatId` is the one that begins an answer.
     */
    resetConversationStreamState?(conversationId: string, subChatId: string): void;
  };
  /** The platform's record of a message, which its chat keeps in the channel data under `key`. */
  buildChannelData?(
    message: InboundMessage,
  ): { key: string; data: Record<string, unknown> } | undefined;
  /** Forgets what belongs to the identity that leaves, apart from the connection. Called while nobody is active. */
  invalidateIdentity?(): void;
  buildReplyContextFromExt?(stored: StoredChannelContext): ReplyContext | undefined;
  checkLegacyAdmission?(input: {
    msg: InboundMessage;
    text: string;
  }): AdmissionDecision | undefined | Promise<AdmissionDecision | undefined>;
  beforeRemovePairing?(input: {
    record: PairingRecord;
    config: ChannelConfig;
  }): Promise<PairingRemovalAnswer>;
}

export interface ChannelPluginDefinition extends Omit<ChannelPluginInput, 'capabilities'> {
  capabilities: {
    chatTypes: readonly ConversationType[];
    message: ChannelMessageCapabilities;
    accessPolicies: readonly AccessPolicy[];
    /** Whether the platform can open a conversation without a message of the user. */
    proactiveMessaging: boolean;
  };
}
