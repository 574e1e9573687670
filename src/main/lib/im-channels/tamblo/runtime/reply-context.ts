import * as z from 'zod';
import { isTambloHost, type TambloEndpoints } from '../api/endpoints.ts';
import type { CardTarget } from '../cards/card-requests.ts';

const text = z.string().optional().catch(undefined);

const replyContextSchema = z.object({
  /** The group's open id, or the id of the direct chat. */
  conversationId: text,
  senderId: text,
  /** The sender's id in the organisation. It takes precedence over `senderId`. */
  senderStaffId: text,
  senderNick: text,
  isDirect: z.boolean().optional().catch(undefined),
  robotCode: text,
  /** Takes answers for a limited time after the message. */
  sessionWebhook: text,
  /** In milliseconds. */
  sessionWebhookExpiresAt: z.number().optional().catch(undefined),
});

/** What an answer needs of the message that it answers. */
export type TambloReplyContext = z.infer<typeof replyContextSchema>;

export function readReplyContext(value: unknown): TambloReplyContext {
  return replyContextSchema.catch({}).parse(value);
}

export function userIdOf({ senderStaffId, senderId }: TambloReplyContext): string {
  return senderStaffId || senderId || '';
}

/** Returns the direct chat's user, or the group with a mention of the sender. */
export function cardTargetOf(context: TambloReplyContext, conversationId = ''): CardTarget {
  if (context.isDirect) return { type: 'user', userId: userIdOf(context) };
  const { senderStaffId, senderNick = '' } = context;
  return {
    type: 'group',
    openConversationId: context.conversationId || conversationId,
    ...(senderStaffId && { atUsers: { [senderStaffId]: senderNick } }),
  };
}

/** An answer takes some time to arrive. */
const webhookReserveMs = 10_000;

/** Returns the message's webhook while it can be used. */
export function usableWebhook(
  { sessionWebhook, sessionWebhookExpiresAt = Infinity }: TambloReplyContext,
  endpoints?: Partial<TambloEndpoints>,
): string | undefined {
  const isFresh = Date.now() < sessionWebhookExpiresAt - webhookReserveMs;
  return isFresh && isPlatformAddress(sessionWebhook, endpoints) ? sessionWebhook : undefined;
}

/**
 * Returns whether an address that came with a message belongs to the platform. Tokens and files are sent to no other
 * address, and none is fetched.
 */
export function isPlatformAddress(
  address: string | undefined,
  endpoints: Partial<TambloEndpoints> = {},
): address is string {
  const url = URL.parse(address ?? '');
  if (!url || url.username || url.password) return false;
  if (url.protocol === 'https:' && url.port === '' && isTambloHost(url.hostname)) return true;
  return Object.values(endpoints).some((known) => known && URL.parse(known)?.origin === url.origin);
}
