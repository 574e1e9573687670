import { randomUUID } from 'node:crypto';
import type { WebClient } from '@slack/web-api';
import { cutText } from '#shared/cut-text.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ReplyFiles } from '../../framework/platform-adapter/reply-files.ts';
import { type PartResult, SplitReply } from '../../framework/platform-adapter/split-reply.ts';
import type { SlackReplyContext } from '../conversations.ts';
import { type ChosenReplies, showChosenReply, textToBlockKit, toMessageKey } from './block-kit.ts';
import { escapeSlackMrkdwnLine } from './mrkdwn.ts';
import {
  findPosted,
  postMessage,
  type SlackResult,
  toMetadata,
  updateMessage,
} from './web-calls.ts';

/** Slack refuses messages whose blocks are much longer together. */
const messageLimit = 11_000;
/** Next to blocks, the text is only shown in notifications. */
const notificationLimit = 3000;

export interface ReplyConnection {
  client: WebClient;
  logger: CategoryLogger;
  signal?: AbortSignal;
  /** A reply that grows must not bring back the buttons that somebody has used. */
  chosen?: ChosenReplies;
}

/** The messages that show one reply. */
export class ReplyMessages extends SplitReply {
  readonly files = new ReplyFiles();
  /** The ids of files that Slack may have shared although the connection broke, by their paths. */
  readonly uncertainFiles = new Map<string, string>();
  /** Set once the whole reply is known. */
  isFinished = false;
  /** Changes when the channel reconnects. */
  readonly connection: ReplyConnection;

  constructor(current: ReplyConnection, context: SlackReplyContext) {
    const connection = { ...current };
    const { channelId: channel, threadTs } = context;
    /** The ids of messages that Slack may have accepted although the connection broke, by their position. */
    const uncertain = new Map<number, string>();
    super(messageLimit, {
      async post(text, index) {
        const lost = uncertain.get(index);
        const ts = lost && (await findPosted(connection.client, context, lost));
        if (ts)
          return toPartResult(
            await updateMessage(connection, { ...toContent(text), channel, ts }),
            ts,
          );
        const id = randomUUID();
        const result = await postMessage(connection, {
          ...toContent(text),
          channel,
          ...(threadTs && { thread_ts: threadTs }),
          metadata: toMetadata(id),
        });
        if (!result.ok && result.isUncertain) uncertain.set(index, id);
        return toPartResult(result);
      },
      async update(ts, text) {
        const content = toContent(text);
        const chosen = connection.chosen?.get(toMessageKey(channel, ts));
        const blocks = chosen ? showChosenReply(content.blocks ?? [], chosen) : content.blocks;
        const message = { ...content, blocks, channel, ts };
        return toPartResult(await updateMessage(connection, message), ts);
      },
      remove: (ts) =>
        connection.client.chat.delete({ channel, ts }).catch(() => {
          connection.logger.warn('Failed to delete a superfluous Slack message');
        }),
    });
    this.connection = connection;
  }
}

function toPartResult(result: SlackResult, known?: string): PartResult {
  return result.ok ? { ok: true, id: result.ts ?? known } : result;
}

function toContent(text: string) {
  const blocks = textToBlockKit(text);
  const shown = blocks ? cutText(text, notificationLimit) : text;
  return { text: shown.split('\n').map(escapeSlackMrkdwnLine).join('\n'), blocks };
}
