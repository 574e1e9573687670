import type { KnownBlock } from '@slack/web-api';
import * as z from 'zod';
import { isRecord } from '#shared/json.ts';

const text = z.string().catch('');

/** Slack sets some fields to null, such as the name of a file that has none. */
const optionalText = z.string().optional().catch(undefined);

const fileSchema = z.object({
  id: z.string(),
  name: optionalText,
  mimetype: optionalText,
  size: z.number().optional().catch(undefined),
  url_private_download: optionalText,
  url_private: optionalText,
});
export type SlackFile = z.infer<typeof fileSchema>;

/** A message that the user has forwarded, if `is_share` is set. */
const attachmentSchema = z.object({ is_share: z.unknown().optional(), author_name: text, text });

const messageSchema = z.object({
  type: z.literal('message'),
  subtype: z.string().optional(),
  channel: z.string(),
  channel_type: z.string().optional(),
  user: z.string(),
  bot_id: z.string().optional(),
  text,
  ts: z.string(),
  thread_ts: z.string().optional(),
  files: z.array(fileSchema).catch([]).default([]),
  attachments: z.array(attachmentSchema).catch([]).default([]),
});
export type SlackMessage = z.infer<typeof messageSchema>;

const homeSchema = z.object({ type: z.literal('app_home_opened'), user: z.string(), tab: text });

/** The events of the workspace that the bot has subscribed to. */
export const eventSchema = z.object({
  team_id: text,
  event: z.discriminatedUnion('type', [messageSchema, homeSchema]),
});

export const slashCommandSchema = z.object({
  command: z.string(),
  text,
  team_id: text,
  channel_id: z.string(),
  channel_name: text,
  user_id: z.string(),
  trigger_id: text,
});
export type SlackSlashCommand = z.infer<typeof slashCommandSchema>;

export const pressSchema = z.object({
  type: z.literal('block_actions'),
  user: z.object({ id: z.string() }),
  channel: z.object({ id: z.string(), name: text }),
  message: z.object({
    ts: z.string(),
    thread_ts: z.string().optional(),
    text,
    /** Slack's own blocks, which go back to it. */
    blocks: z.array(z.custom<KnownBlock>(isRecord)).catch([]),
  }),
  actions: z.array(
    z.object({ action_id: z.string(), value: z.string().optional(), action_ts: text }),
  ),
});
export type SlackPress = z.infer<typeof pressSchema>;
