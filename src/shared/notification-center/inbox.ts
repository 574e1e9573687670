import * as z from 'zod';
import { isRecord } from '#shared/json.ts';

/** Where the application reads the account's inbox. */
export const INBOX_PATH = '/api/v1/inbox';

/** The gateway tells over this stream that the inbox has changed. */
export const INBOX_STREAM = 'nuvikwork.inbox';

const timeSchema = z.int().nonnegative();

/** A message of the service. Times are in milliseconds since the epoch. */
export const inboxMessageSchema = z.object({
  messageId: z.string().min(1),
  channel: z.string(),
  category: z.string(),
  contentType: z.string(),
  contentVersion: z.int(),
  /** By language, such as "en" or "zh-CN". The payload of a card is its JSON text. */
  contents: z.record(z.string(), z.object({ payload: z.string() })),
  deliveredAt: timeSchema,
  readAt: timeSchema.optional(),
  revokedAt: timeSchema.optional(),
  options: z.object({ pin: z.object({ expiresAt: timeSchema }).optional() }).optional(),
});
export type InboxMessage = z.infer<typeof inboxMessageSchema>;

const actionSchema = z
  .object({
    label: z.string().min(1).max(100),
    /** A page in the user's browser. */
    url: z.url({ protocol: /^https$/ }).optional(),
    /** A page of the application's settings. */
    settingsPage: z.string().max(100).optional(),
  })
  .refine(({ url, settingsPage }) => (url === undefined) !== (settingsPage === undefined));

const pageSchema = z.object({
  title: z.string().max(200).optional(),
  text: z.string().max(4000),
  actions: z.array(actionSchema).max(3).optional(),
});

export const notificationCardSchema = z.preprocess(
  (card) => stripEarlyCenterActions(card).card,
  z.object({
    title: z.string().min(1).max(200),
    text: z.string().max(4000).optional(),
    pages: z.array(pageSchema).max(10).optional(),
  }),
);
export type NotificationCard = z.infer<typeof notificationCardSchema>;

/** Removes the actions of all pages but the last, which are not shown. Counts the pages that had some. */
export function stripEarlyCenterActions(card: unknown): { card: unknown; ignoredPages: number } {
  if (!isRecord(card) || !Array.isArray(card.pages)) return { card, ignoredPages: 0 };
  let ignoredPages = 0;
  const pages = card.pages.map((page: unknown, index, { length }) => {
    if (index === length - 1 || !isRecord(page) || !('actions' in page)) return page;
    const { actions, ...rest } = page;
    if (!Array.isArray(actions) || actions.length > 0) ignoredPages += 1;
    return rest;
  });
  return { card: { ...card, pages }, ignoredPages };
}

/** A message as pages show it. */
export interface ProjectedMessage {
  id: string;
  category: string;
  deliveredAt: number;
  /** By language in lower case. */
  contents: Record<string, NotificationCard>;
  /** Whether only a later version of the application can show the message. `contents` is empty then. */
  unsupported: boolean;
  readAt?: number;
  pinExpiresAt?: number;
}
