import * as z from 'zod';
import { referenceSchema } from '../gateway/frames.ts';

const text = z.string().optional().catch(undefined);

const accountSchema = z.looseObject({ id: z.string().default(''), name: text, aadObjectId: text });

const attachmentSchema = z.object({
  contentType: z.string(),
  contentUrl: text,
  name: text,
  content: z.looseObject({ downloadUrl: text, fileType: text }).optional().catch(undefined),
});
export type TeamsActivityAttachment = z.infer<typeof attachmentSchema>;

/** What the gateway has found out about the conversation. */
const contextSchema = z.looseObject({
  teamsConversationType: z.enum(['personal', 'groupChat', 'channel']).optional().catch(undefined),
  rawConversationId: text,
  tenantId: text,
  teamId: text,
  channelId: text,
  /** "shared" for a channel that several tenants share. */
  channelMembershipType: text,
  channelName: text,
  channelWebUrl: text,
  threadId: text,
  threadRootMessageId: text,
  threadNo: z.union([z.number(), z.string()]).optional().catch(undefined),
  replyToId: text,
});
export type TeamsContext = z.infer<typeof contextSchema>;

/** The message that a message quotes or forwards. */
export const quoteSchema = z.object({
  type: z.enum(['forwarded', 'quoted']),
  messageId: text,
  text,
  authorName: text,
  authorId: text,
  timestamp: text,
  resolution: text,
});
export type TeamsQuote = z.infer<typeof quoteSchema>;

/** An event of Microsoft's Bot Framework, with the gateway's additions. */
export const activitySchema = z.object({
  id: z.string().default(''),
  timestamp: text,
  text: z.string().default('').catch(''),
  from: accountSchema.default({ id: '' }),
  conversation: z.looseObject({ id: z.string(), name: text, conversationType: text }),
  attachments: z.array(attachmentSchema).catch([]).default([]),
  /** Where an answer goes. */
  reference: referenceSchema.optional().catch(undefined),
  context: contextSchema.default({}),
  quote: quoteSchema.optional().catch(undefined),
  /** Set while the gateway does not know that the sender or the team may write to this computer. */
  pairingRequestId: text,
  /** The name and the content of an invoke. */
  name: text,
  value: z.unknown().optional(),
});
export type TeamsActivity = z.infer<typeof activitySchema>;
