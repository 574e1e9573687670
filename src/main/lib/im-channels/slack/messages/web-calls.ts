import type { ChatPostMessageArguments, ChatUpdateArguments, WebClient } from '@slack/web-api';
import { delay } from '#shared/async/abort.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SlackReplyContext } from '../conversations.ts';
import { isRefusal } from '../slack-api.ts';
import { collectSlackErrorDetails, slackErrorCode } from './error-details.ts';

export type SlackResult =
  | { ok: true; ts?: string }
  /** After a lost connection, Slack may have accepted the call all the same. */
  | { ok: false; error: string; isUncertain?: boolean };

interface CallDeps {
  client: Pick<WebClient, 'chat'>;
  logger: CategoryLogger;
  signal?: AbortSignal;
}

const maxAttempts = 3;

/** Slack does not fetch the addresses in the message for a preview, because they may carry what the agent has read. */
export function postMessage(
  { client, ...deps }: CallDeps,
  message: ChatPostMessageArguments,
): Promise<SlackResult> {
  const quiet = { ...message, unfurl_links: false, unfurl_media: false };
  return callPatiently('chat.postMessage', 'error', deps, () => client.chat.postMessage(quiet));
}

export function updateMessage(
  { client, ...deps }: CallDeps,
  message: ChatUpdateArguments,
): Promise<SlackResult> {
  return callPatiently('chat.update', 'warn', deps, () => client.chat.update(message));
}

/** Gives a message an id, by which it is found again if the answer to the call is lost. */
export function toMetadata(id: string): ChatPostMessageArguments['metadata'] {
  return { event_type: 'agent_reply', event_payload: { id } };
}

/** Looks for a message by the id that was sent with it. Throws if Slack cannot be reached. */
export async function findPosted(
  { conversations }: WebClient,
  { channelId: channel, threadTs: ts, messageTs: oldest }: SlackReplyContext,
  id: string,
): Promise<string | undefined> {
  const options = { channel, oldest, limit: 100, include_all_metadata: true };
  const { messages = [] } = ts
    ? await conversations.replies({ ...options, ts })
    : await conversations.history(options);
  return messages.find(({ metadata }) => {
    const payload = metadata?.event_payload as { id?: string } | undefined;
    return payload?.id === id;
  })?.ts;
}

/** Waits as long as Slack asks when it limits the rate. */
async function callPatiently(
  method: string,
  failureLevel: 'warn' | 'error',
  { logger, signal }: Omit<CallDeps, 'client'>,
  call: () => Promise<{ ok: boolean; error?: string; ts?: unknown }>,
): Promise<SlackResult> {
  for (let attempt = 1; attempt <= maxAttempts; attempt++) {
    try {
      const { ok, error, ts } = await call();
      if (!ok) return { ok: false, error: error || 'unknown_error' };
      return typeof ts === 'string' ? { ok: true, ts } : { ok: true };
    } catch (error) {
      const retryAfter = readRetryAfter(error);
      if (retryAfter === undefined) {
        logger[failureLevel](`Slack ${method} failed`, {
          details: collectSlackErrorDetails(error),
        });
        return { ok: false, error: slackErrorCode(error), isUncertain: !isRefusal(error) };
      }
      const waitMs = retryAfter * 1000;
      logger.warn(`Slack ${method} rate limited, retry after`, { waitMs, attempt });
      await delay(waitMs, signal);
    }
  }
  return { ok: false, error: 'rate_limited_exhausted' };
}

/** Returns the seconds to wait, or undefined if the call failed for another reason than the rate limit. */
function readRetryAfter(error: unknown): number | undefined {
  if (!isRecord(error) || error.code !== 'slack_webapi_rate_limited_error') return undefined;
  return typeof error.retryAfter === 'number' ? error.retryAfter : 1;
}
