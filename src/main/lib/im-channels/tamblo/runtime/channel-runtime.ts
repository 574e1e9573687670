import { waitAtMost } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { toDeliveryOutcome } from '../../delivery-commands/delivery-outcome.ts';
import type {
  DeliveryRequest,
  PlatformSendAcknowledgement,
  RuntimeDeliveryCommand,
  RuntimeOperation,
} from '../../delivery-commands/runtime-delivery-command.ts';
import { toCommand } from '../../delivery-commands/to-command.ts';
import { RecentResults } from '../../framework/platform-adapter/recent-results.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import { registerPermissionCardDelivery } from '../../framework/platform-adapter/permission-card-deliveries.ts';
import type {
  DeliveryOutcome,
  PermissionPresentation,
} from '../../framework/plugins/reply-records.ts';
import { getAccessToken } from '../api/access-tokens.ts';
import type { TambloRequest } from '../api/requests.ts';
import { createPermissionCard, updatePermissionCard } from '../cards/permission-card.ts';
import type { TambloChannelConfig } from '../channel-config.ts';
import { AnswerDelivery } from './answer-delivery.ts';
import { type DeliveryScope, openDeliveryScope } from './delivery-scope.ts';
import { sendMediaItems } from './media-replies.ts';
import { PendingAutoReplyGuard } from './pending-auto-reply-guard.ts';
import { sendText } from './text-replies.ts';

interface Deps {
  channelId: string;
  /** Returns the current settings, which may have changed since the start. */
  readConfig: () => TambloChannelConfig | undefined;
  request: TambloRequest;
  log: CategoryLogger;
}

/** A message that follows an automatic reply waits this long for it. */
const autoReplyWaitMs = 5000;
const finishingLimitMs = 3000;

/** Sends messages of the framework to the conversations of one robot. */
export class TambloChannelRuntime {
  readonly #deps: Deps;
  readonly #answers: AnswerDelivery;
  readonly #autoReplies = new PendingAutoReplyGuard();
  /** What became of complete messages, so that none appears twice. */
  readonly #delivered = new RecentResults<PlatformSendAcknowledgement>();
  readonly #unsentParts = new RecentResults<string[]>();
  readonly #arrivedFiles = new RecentResults<Set<string>>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#answers = new AnswerDelivery(deps.log);
  }

  async send(request: DeliveryRequest, operation: RuntimeOperation): Promise<DeliveryOutcome> {
    const { target, logicalMessageId = '' } = request;
    const acknowledgement = await this.deliver(toCommand(request, operation, true));
    const { channelId } = this.#deps;
    return toDeliveryOutcome(channelId, logicalMessageId, target.conversationId, acknowledgement);
  }

  /** Performs a command. Failures of the platform are part of the answer. */
  async deliver(command: RuntimeDeliveryCommand): Promise<PlatformSendAcknowledgement> {
    const { operation, logicalMessageId, presentation } = command;
    const isFinal = operation === 'send-final';
    const key =
      isFinal && logicalMessageId ? `${logicalMessageId} ${presentation.kind}` : undefined;
    const earlier = this.#delivered.get(key);
    if (earlier) return earlier;
    try {
      const acknowledgement = await this.#perform(command);
      if (acknowledgement.accepted) this.#delivered.set(key, acknowledgement);
      return acknowledgement;
    } catch (error) {
      const reason = errorMessage(error);
      this.#deps.log.warn('Failed to deliver a message', { error: reason });
      return { accepted: false, error: reason };
    }
  }

  async updatePermissionCard(
    { outTrackId }: PermissionCard,
    action: PermissionAction | 'expired',
  ): Promise<void> {
    const { readConfig, request, log } = this.#deps;
    const config = readConfig();
    if (!config) return;
    const accessToken = await readToken(config, log);
    await updatePermissionCard({ outTrackId, accessToken, action, log, request });
  }

  /** Completes the cards that still grow, because nothing would do so later. */
  async stop(): Promise<void> {
    this.#autoReplies.clear();
    await waitAtMost(finishingLimitMs, this.#answers.close());
  }

  async #perform(command: RuntimeDeliveryCommand): Promise<PlatformSendAcknowledgement> {
    const { presentation, conversationId } = command;
    if (presentation.kind === 'permission') return this.#askPermission(command, presentation);

    const config = this.#deps.readConfig();
    if (!config) return { accepted: false, error: 'The channel has no settings' };
    const scope = await this.#openScope(command, config);
    if (presentation.kind === 'auto-reply') return this.#sendAutoReply(scope);

    await this.#autoReplies.waitForCurrent(conversationId, autoReplyWaitMs);
    if (presentation.kind === 'media') return sendMediaItems(scope);
    if (presentation.kind === 'tool-progress') return this.#answers.showTools(scope, presentation);
    if (presentation.kind === 'error') {
      await this.#answers.abandon(scope);
      return sendText(scope, command.text);
    }
    // Only the agent's answers name files by markers. A question shows a command as it is.
    if (command.purpose === 'system') return sendText(scope, command.text);
    return command.operation === 'update-live'
      ? this.#answers.show(scope)
      : this.#answers.finish(scope);
  }

  #openScope(command: RuntimeDeliveryCommand, config: TambloChannelConfig): Promise<DeliveryScope> {
    const { channelId, request, log } = this.#deps;
    return openDeliveryScope(command, {
      channelId,
      config,
      unsentParts: this.#unsentParts,
      arrivedFiles: this.#arrivedFiles,
      request,
      log,
    });
  }

  async #sendAutoReply(scope: DeliveryScope): Promise<PlatformSendAcknowledgement> {
    const { conversationId, text } = scope.command;
    const reply = this.#autoReplies.begin(conversationId);
    try {
      return await sendText(scope, text);
    } finally {
      this.#autoReplies.complete(conversationId, reply);
    }
  }

  async #askPermission(
    command: RuntimeDeliveryCommand,
    question: PermissionPresentation,
  ): Promise<PlatformSendAcknowledgement> {
    const failure = { accepted: false, error: 'Permission card delivery failed' };
    const { channelId, readConfig, log } = this.#deps;
    const config = readConfig();
    if (!config) {
      log.warn('Cannot send permission card: no config');
      return failure;
    }
    try {
      const scope = await this.#openScope(command, config);
      const card = await createPermissionCard({ ...scope, question });
      if (!card) return failure;
      registerPermissionCardDelivery(channelId, question.requestId, card);
      return { accepted: true, platformMessageId: card.outTrackId, state: 'sent' };
    } catch (error) {
      log.warn('Failed to send permission card', { error: errorMessage(error) });
      return failure;
    }
  }
}

function readToken(config: TambloChannelConfig, log: CategoryLogger): Promise<string> {
  return getAccessToken(config.clientId, config.clientSecret, log, config.endpoints);
}
