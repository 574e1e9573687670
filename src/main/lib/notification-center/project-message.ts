import { parseJson } from '#shared/json.ts';
import {
  type InboxMessage,
  notificationCardSchema,
  type ProjectedMessage,
} from '#shared/notification-center/inbox.ts';

/** Returns the message as pages show it, or undefined if there is nothing to show. */
export function projectMessage(message: InboxMessage): ProjectedMessage | undefined {
  const { messageId: id, channel, category, deliveredAt, readAt, revokedAt, options } = message;
  if (channel !== 'inbox' || revokedAt !== undefined) return undefined;
  const unsupported = message.contentType !== 'card' || message.contentVersion !== 1;
  const cards = Object.entries(unsupported ? {} : message.contents).flatMap(
    ([language, { payload }]) => {
      const { data } = notificationCardSchema.safeParse(parseJson(payload));
      return data ? [[language.toLowerCase(), data] as const] : [];
    },
  );
  if (!unsupported && cards.length === 0) return undefined;
  const pinExpiresAt = options?.pin?.expiresAt;
  return {
    id,
    category,
    deliveredAt,
    contents: Object.fromEntries(cards),
    unsupported,
    ...(readAt !== undefined && { readAt }),
    ...(pinExpiresAt !== undefined && { pinExpiresAt }),
  };
}
