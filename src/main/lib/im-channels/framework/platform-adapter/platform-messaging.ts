import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import { failedOutcome } from './delivery-outcome.ts';
import type {
  DeliveryOutcome,
  FinalMessageRequest,
  LiveMessageRequest,
} from '../plugins/reply-records.ts';
import type { AutoReplyContext } from './auto-reply.ts';
import type {
  ChannelMessageAdapter,
  ChannelMessageCapabilities,
  ChannelPluginInput,
  PermissionCard,
} from '../plugins/channel-plugin.ts';
import { createAutoReplyContext } from './auto-reply-context.ts';
import { deriveMessageCapabilities, type RuntimeFlags } from './message-capabilities.ts';
import { type SendPermissionCard, sendPermissionPresentation } from './permission-card.ts';
import {
  type ChannelSendResult,
  type SendReplyParams,
  toDeliveryOutcome,
  toSendReplyParams,
} from './send-reply.ts';

/** The connected part of a platform that sends every reply through one operation. */
export interface PlatformRuntime {
  sendReply(params: SendReplyParams): Promise<ChannelSendResult>;
  /** Required if the platform is declared with permission cards. */
  sendPermissionCard?: SendPermissionCard;
  updatePermissionCard?(card: PermissionCard, result: PermissionAction | 'expired'): Promise<void>;
  /** Required if the platform is declared with automatic replies of its own. */
  sendAutoReply?(context: AutoReplyContext): Promise<void>;
}

interface Options extends RuntimeFlags {
  channelId: string;
  /** Whether formatted text is sent as Markdown. Otherwise it is sent without its formatting. */
  markdown: boolean;
  permissionCards?: boolean;
  autoReplies?: boolean;
}

type MessageFacet = ChannelPluginInput['message'];

/** The message facet of such a platform. It exists before the runtime is loaded, and fails while none is connected. */
export class PlatformMessaging implements MessageFacet {
  readonly capabilities: ChannelMessageCapabilities;
  readonly adapter: ChannelMessageAdapter;
  readonly #options: Options;
  #runtime: PlatformRuntime | undefined;

  constructor(options: Options) {
    const { streaming, permissionCards = false, autoReplies = false } = options;
    this.#options = options;
    this.capabilities = deriveMessageCapabilities(options, permissionCards, autoReplies);
    this.adapter = {
      sendFinal: (request) => this.#deliver((runtime) => this.#sendFinal(runtime, request)),
      ...(streaming && {
        updateLive: (request: LiveMessageRequest) =>
          this.#deliver((runtime) => this.#sendReply(runtime, request, true)),
      }),
      ...(permissionCards && {
        updatePermissionCard: async (card: PermissionCard, result: PermissionAction | 'expired') =>
          this.#runtime?.updatePermissionCard?.(card, result),
      }),
    };
  }

  /** Sends through this runtime until the result is called. */
  connect(runtime: PlatformRuntime): Dispose {
    this.#runtime = runtime;
    return () => {
      if (this.#runtime === runtime) this.#runtime = undefined;
    };
  }

  async #deliver(
    send: (runtime: PlatformRuntime) => Promise<DeliveryOutcome>,
  ): Promise<DeliveryOutcome> {
    if (!this.#runtime) return failedOutcome('platform_send_failed', 'The channel is not running');
    try {
      return await send(this.#runtime);
    } catch (error) {
      return failedOutcome('platform_send_failed', errorMessage(error));
    }
  }

  async #sendFinal(
    runtime: PlatformRuntime,
    request: FinalMessageRequest,
  ): Promise<DeliveryOutcome> {
    const { channelId } = this.#options;
    const { presentation } = request;
    if (presentation.kind === 'permission' && runtime.sendPermissionCard) {
      const sendCard: SendPermissionCard = (card) => runtime.sendPermissionCard!(card);
      return sendPermissionPresentation(channelId, request, presentation, sendCard);
    }
    if (presentation.kind === 'auto-reply' && runtime.sendAutoReply) {
      await runtime.sendAutoReply(createAutoReplyContext(request, presentation));
      return toDeliveryOutcome(channelId, keyOf(request), { ok: true });
    }
    return this.#sendReply(runtime, request, false);
  }

  async #sendReply(
    runtime: PlatformRuntime,
    request: FinalMessageRequest | LiveMessageRequest,
    isStreaming: boolean,
  ): Promise<DeliveryOutcome> {
    const { channelId, markdown } = this.#options;
    const params = toSendReplyParams(request, isStreaming, !isStreaming, markdown);
    return toDeliveryOutcome(channelId, keyOf(request), await runtime.sendReply(params));
  }
}

function keyOf({ logicalMessageId, idempotencyKey, target }: FinalMessageRequest): string {
  return logicalMessageId ?? idempotencyKey ?? target.conversationId;
}
