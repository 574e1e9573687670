import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WECOM_BOT_EVENTS } from '#shared/tracking-events/channels-weixin.ts';
import type { ChannelStateStore } from '../../framework/plugins/channel-plugin.ts';
import { toBotError, type WecomBotClient, type WsFrame } from './bot-client.ts';
import type { EnterChatDeduper } from './enter-chat-deduper.ts';

export interface WelcomeHost {
  /** Returns the client of the running connection. */
  getActiveClient: () => WecomBotClient | undefined;
  state: ChannelStateStore;
  track: (event: { event_type: string }) => Promise<unknown>;
  deduper: EnterChatDeduper;
}

export interface EnterChatContext {
  frame: WsFrame;
  /** The client that received the frame. */
  client: WecomBotClient;
  log: CategoryLogger;
  botId: string;
  userId?: string;
  host: WelcomeHost;
}

interface EnterChatEvent {
  messageId?: string;
  userId?: string;
}

interface WelcomeDecision extends EnterChatEvent {
  shouldWelcome: boolean;
  reason: 'first_entry' | 'already_welcomed' | 'duplicate_event';
}

const eventSchema = z.object({
  msgid: z.string().optional().catch(undefined),
  from: z.object({ userid: z.string() }).partial().optional().catch(undefined),
});

/** Welcomes users who open the conversation with the bot for the first time. */
export function handleEnterChat(context: EnterChatContext): void {
  const { frame, log, botId, host } = context;
  const event = parseEnterChatEvent(frame);
  log.info('A user has entered the chat', { ...shorten(event), requestId: frame.headers.req_id });
  const decision = decideEnterChatWelcome(botId, event, host);
  const { shouldWelcome, reason, userId } = decision;
  if (shouldWelcome) sendWelcome({ ...context, userId });
  else log.info('Welcome skipped', { reason, ...shorten(decision) });
}

/** WeCom accepts a welcome only within seconds after the event, so the event's handler does not wait for it. */
export function sendWelcome(context: EnterChatContext): void {
  const { frame, client, log, host } = context;
  const active = host.getActiveClient();
  if (active !== client) {
    log.info('Welcome skipped', { reason: 'stale_client', hasActiveClient: Boolean(active) });
    return;
  }
  const body = { msgtype: 'text' as const, text: { content: resolveChannelWelcomeMessage() } };
  client.replyWelcome(frame, body).then(
    () => recordWelcome(context),
    (reason: unknown) => {
      log.warn('Failed to send the welcome', { error: toBotError(reason).message });
    },
  );
}

export function parseEnterChatEvent({ body }: WsFrame): EnterChatEvent {
  const { data } = eventSchema.safeParse(body);
  return { messageId: data?.msgid, userId: data?.from?.userid };
}

/** An event without a user is only compared by its id. */
export function decideEnterChatWelcome(
  botId: string,
  event: EnterChatEvent,
  { deduper, state }: Pick<WelcomeHost, 'deduper' | 'state'>,
): WelcomeDecision {
  const { userId, messageId = '' } = event;
  if (userId && state.get(welcomedKey(botId, userId))) {
    return { ...event, shouldWelcome: false, reason: 'already_welcomed' };
  }
  const isFirst = deduper.tryClaim(userId ? `${botId}:${userId}` : messageId);
  const reason = isFirst ? 'first_entry' : 'duplicate_event';
  return { ...event, shouldWelcome: isFirst, reason };
}

function recordWelcome({ log, botId, userId, host }: EnterChatContext): void {
  log.info('Welcome sent', shorten({ userId }));
  host.track({ event_type: WECOM_BOT_EVENTS.WELCOME_SENT }).catch((error: unknown) => {
    log.warn('Failed to track the welcome', { error: errorMessage(error) });
  });
  if (!userId) {
    log.warn('The welcome cannot be remembered, because the event names no user');
    return;
  }
  try {
    markWelcomed(host.state, botId, userId);
  } catch (error) {
    log.warn('Failed to remember the welcome', { error: errorMessage(error) });
  }
}

function markWelcomed(state: ChannelStateStore, botId: string, userId: string): void {
  state.set(welcomedKey(botId, userId), true);
}

function resolveChannelWelcomeMessage(): string {
  return t('channels.wecomBot.welcome');
}

function welcomedKey(botId: string, userId: string): string {
  return `welcomed:${botId}:${userId}`;
}

function shorten({ userId, messageId }: EnterChatEvent): Record<string, string | undefined> {
  return { userId: userId?.slice(0, 8), messageId };
}
