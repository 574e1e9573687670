import * as z from 'zod';

/** Where a message goes: Microsoft's record of a conversation with the bot. */
export const referenceSchema = z.looseObject({
  serviceUrl: z.string(),
  conversation: z.looseObject({ id: z.string() }),
  bot: z.looseObject({ id: z.string() }),
});
export type ConversationReference = z.infer<typeof referenceSchema>;

export interface TeamsAttachment {
  contentType: string;
  contentUrl?: string;
  content?: unknown;
  name?: string;
}

export interface TeamsMessage {
  text?: string;
  replyToId?: string;
  attachments?: TeamsAttachment[];
}

const conversationFacts = {
  scope: z.string().optional(),
  channelMembershipType: z.string().optional(),
  teamId: z.string().optional(),
  channelId: z.string().optional(),
};
export type ConversationFacts = z.infer<z.ZodObject<typeof conversationFacts>>;

/** A file whose bytes travel with the frame. */
export interface InlineUpload extends ConversationFacts {
  /** Where the recipient's consent allows the file to be put. */
  uploadUrl?: string;
  fileName: string;
  /** In base64. */
  fileContent: string;
  contentType: string;
  consentId?: string;
  contentUrl?: string;
  uniqueId?: string;
  fileType?: string;
}

/** A file that the gateway has received before. */
export interface ReferencedUpload extends ConversationFacts {
  mediaToken: string;
  fileName: string;
  fileSize: number;
  contentType: string;
}

/** The account with which the bot is registered at Microsoft. */
export interface BotCredentials {
  appId: string;
  tenantId: string;
  appPassword: string;
}

const registrationError = z.looseObject({ errorCode: z.string().optional() });
const failure = {
  ok: z.boolean().default(true),
  error: z.string().optional(),
  /** Set if Teams refused the command because of its rate limit. */
  retryAfterMs: z.number().optional(),
};

/** What the gateway answers to a registration. */
export const registerAckSchema = z.object({
  type: z.literal('register_ack'),
  traceId: z.string(),
  ok: z.boolean(),
  registered: z.array(z.unknown()).default([]),
  errors: z.array(registrationError).default([]),
});
export type RegisterResult = Pick<
  z.infer<typeof registerAckSchema>,
  'ok' | 'registered' | 'errors'
>;

const registerErrorSchema = z.object({
  type: z.literal('register_error'),
  traceId: z.string().optional(),
  message: z.string().optional(),
});
export type RegisterError = z.infer<typeof registerErrorSchema>;

/** What happened in Teams. The gateway repeats a delivery that is not acknowledged. */
const deliverySchema = z.object({
  type: z.enum(['activity', 'history', 'invoke']),
  deliveryId: z.string(),
  activity: z.unknown(),
});
export type GatewayDelivery = z.infer<typeof deliverySchema>;

export const incomingFrameSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('pong') }),
  registerAckSchema,
  registerErrorSchema,
  z.object({
    type: z.literal('ack'),
    traceId: z.string(),
    activityId: z.string().optional(),
    ...failure,
  }),
  z.object({
    type: z.literal('file_ack'),
    traceId: z.string(),
    activityId: z.string().optional(),
    ...failure,
  }),
  z.object({ type: z.literal('approve_pairing_ack'), traceId: z.string(), ...failure }),
  deliverySchema,
]);
export type IncomingFrame = z.infer<typeof incomingFrameSchema>;
