import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ChannelSendResult,
  SendReplyParams,
} from '../../framework/platform-adapter/send-reply.ts';
import { ReplyFiles } from '../../framework/platform-adapter/reply-files.ts';
import { type PartResult, SplitReply } from '../../framework/platform-adapter/split-reply.ts';
import { readReplyContext, type TeamsReplyContext } from '../conversations.ts';
import type { GatewayCommands } from '../gateway/gateway-commands.ts';
import type { RecentTeamsMessages } from '../inbound/quotes.ts';
import type { TeamsFileSender } from './file-sender.ts';
import { sendSyncRelayPlaceholders } from './sync-relay.ts';

/** Teams accepts about 28 KB for a message, and a character can take three bytes. */
const messageLimit = 9000;
const rememberedReplies = 200;

interface Deps {
  client: GatewayCommands;
  files: TeamsFileSender;
  recent: RecentTeamsMessages;
  assertDeliverable: (file: string, params: SendReplyParams) => Promise<string>;
  log: CategoryLogger;
}

interface Reply {
  messages: SplitReply;
  files: ReplyFiles;
}

/** Sends replies, and brings those that grow up to date. Failures are results. */
export class TeamsReplySender {
  readonly #deps: Deps;
  /** A finished reply is remembered, because its sender can repeat it. */
  readonly #replies = new Map<string, Reply>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async send(params: SendReplyParams): Promise<ChannelSendResult> {
    const { client, recent, log } = this.#deps;
    const context = readReplyContext(params.replyContext);
    if (!context) return { ok: false, error: 'teams_reply_context_missing' };
    if (params.forwardMode === 'sync-relay') {
      return sendSyncRelayPlaceholders(params, context, client, log);
    }
    const reply = this.#openReply(params, context);
    const sent = await reply.messages.show(params.text, { mustEnd: params.isFinal });
    if (!sent.ok) return sent;
    const result = { ok: true, messageId: sent.id };
    if (!params.isFinal) return result;
    recent.add(sent.id, {
      text: params.text,
      timestamp: new Date().toISOString(),
      isAssistant: true,
    });
    if (!params.media?.length) return result;
    const sendFile = async ({ path, name }: { path: string; name: string }) => {
      const deliverable = await this.#deps.assertDeliverable(path, params);
      return this.#deps.files.send({ path: deliverable, name }, context);
    };
    return reply.files.send(params.media, sent.id, sendFile, log);
  }

  #openReply(params: SendReplyParams, context: TeamsReplyContext): Reply {
    const name = params.lane ?? params.idempotencyKey ?? randomUUID();
    const key = `${params.conversationId} ${name}`;
    const reply = this.#replies.get(key) ?? this.#createReply(key, context);
    this.#replies.delete(key);
    this.#replies.set(key, reply);
    const [oldest] = this.#replies.keys();
    if (this.#replies.size > rememberedReplies) this.#replies.delete(oldest!);
    return reply;
  }

  #createReply(key: string, context: TeamsReplyContext): Reply {
    const { client } = this.#deps;
    const { reference, isGroup, inboundActivityId } = context;
    const replyToId = isGroup ? inboundActivityId : undefined;
    const firstTexts: string[] = [];
    return {
      files: new ReplyFiles(),
      messages: new SplitReply(messageLimit, {
        post: (text, index) => {
          const first = (firstTexts[index] ??= text);
          // After a restart, a message that had only begun must not be taken for the whole one.
          const messageKey = `${key}:${index}:${sha256Hex(first)}`;
          const send = async (): Promise<string | undefined> => {
            const id = await client.send(reference, { text, replyToId }, messageKey);
            // The gateway can have sent the first attempt, although its acknowledgement was lost.
            if (id && first !== text) await client.update(reference, id, { text });
            return id;
          };
          return toPartResult(send());
        },
        update: (id, text, isEnd) =>
          toPartResult(
            isEnd
              ? client.finishStream(reference, id, { text })
              : client.update(reference, id, { text }),
          ),
      }),
    };
  }
}

async function toPartResult(sent: Promise<string | undefined>): Promise<PartResult> {
  try {
    return { ok: true, id: await sent };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
