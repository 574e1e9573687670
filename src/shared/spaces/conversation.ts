import * as z from 'zod/mini';
import { validItems } from '#shared/valid-items.ts';

/**
 * The conversation of a space. Members read and change it over HTTP, through the main process. Each change raises the
 * conversation's `revision`, and the members' computers hear of it in a push (`spacePushSchema`).
 */
export const spaceConversationPath = (spaceId: string): string =>
  `/space/v1/spaces/${encodeURIComponent(spaceId)}/conversation`;

/** The stream of the device gateway that tells members of changes. The data of an event is a `SpacePush` as JSON. */
export const SPACE_STREAM = 'nuvikwork.spaces';

/** The route of the device gateway that takes the answers to an agent's questions. */
export const SPACE_INTERACTION_ROUTE = 'spaces/interaction';

export const spacePushSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('conversation'),
    spaceId: z.string(),
    conversationId: z.string(),
    revision: z.int(),
    /** What has changed, for example "messages", "cards" or "status". */
    scopes: z.array(z.string()),
  }),
  z.object({
    type: z.literal('space'),
    spaceId: z.string(),
    /** "removed" also reaches a member who has been removed. */
    change: z.enum(['created', 'updated', 'members', 'files', 'removed']),
  }),
]);
export type SpacePush = z.infer<typeof spacePushSchema>;

const personSchema = z.object({
  kind: z.enum(['member', 'assistant']),
  id: z.string(),
  name: z.string(),
});

/** A file in the space's drive. */
export const spaceMessageFileSchema = z.object({
  entryId: z.string(),
  collection: z.enum(['materials', 'attachments']),
  name: z.string(),
  sizeBytes: z.int(),
});

export const spaceMessageSchema = z.object({
  messageId: z.string(),
  conversationId: z.string(),
  spaceId: z.string(),
  /** The message that this one answers. Its whole chain of answers is one thread, named after the first message. */
  replyTo: z.nullable(z.string()),
  threadId: z.nullable(z.string()),
  /** The position in the conversation, from 1. */
  sequence: z.int(),
  /** The conversation's revision with which the message has last changed. */
  revision: z.int(),
  sender: personSchema,
  /** "text/agent" for what the assistant writes. */
  contentType: z.enum(['text/plain', 'text/agent']),
  text: z.string(),
  /**
   * Only for "text/agent": JSON lines in Base64. `{ event }` lines are the events of the assistant's turn after its prompt, as
   * the session service logs them, with long outputs cut. A line with `a2ui` and `action` is a question to the members
   * (`question-card.ts`), which has a message of its own. That message is removed when the question is settled.
   */
  structuredContent: z.optional(z.string()),
  /** Where `structuredContent` begins, if the reader has asked only for the rest. */
  contentOffset: z.optional(z.int()),
  /** Only for "text/agent". */
  messageStatus: z.optional(z.enum(['streaming', 'final'])),
  /** How the assistant's turn has ended. */
  outcome: z.optional(z.enum(['completed', 'stopped', 'failed'])),
  /** Who has answered the assistant's question, if this is one. */
  answeredBy: z.optional(personSchema),
  files: z.array(spaceMessageFileSchema),
  visibility: z.enum(['active', 'removed']),
  reactions: z.array(z.object({ emoji: z.string(), memberIds: z.array(z.string()) })),
  createdAt: z.string(),
  editedAt: z.optional(z.string()),
});
export type SpaceMessage = z.infer<typeof spaceMessageSchema>;

/**
 * GET `<conversation>/messages?limit=&before=&after_revision=&thread_id=`. `before` is a sequence. With `after_revision`, only
 * messages that have changed since then come, in the order of their changes, so that a growing answer does not repeat the
 * others. Removed messages come too, without their content. `content_after=<message id>:<length>` leaves out the beginning of
 * an answer's `structuredContent` that the reader has.
 */
export const spaceMessagesPageSchema = z.object({
  conversationId: z.string(),
  /** Names the state that the page shows. The next `after_revision` continues from here. */
  revision: z.int(),
  messages: validItems(spaceMessageSchema),
  hasMoreBefore: z.boolean(),
  /** Only with `after_revision`: further changes follow on the next page. */
  hasMoreAfter: z.boolean(),
  assistant: z.object({
    state: z.enum(['idle', 'running', 'waiting']),
    /** The message that it is writing. */
    messageId: z.nullable(z.string()),
    /** The messages that it has not read yet. */
    queuedMessageIds: z.array(z.string()),
  }),
});
export type SpaceMessagesPage = z.infer<typeof spaceMessagesPageSchema>;

const maxTextLength = 100_000;
const maxFiles = 50;

/** A UUID. The message that a "send" creates gets the same id. */
const commandIdSchema = z.string().check(z.regex(/^[\w-]{1,128}$/));
const messageTextSchema = z.string().check(z.maxLength(maxTextLength));

/**
 * POST `<conversation>/commands`. A repeat with the same `commandId` has no further effect and gets the first answer, unless
 * the command has failed, which a repeat tries again.
 */
export const spaceCommandSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('send'),
    commandId: commandIdSchema,
    text: messageTextSchema,
    files: z.array(spaceMessageFileSchema).check(z.maxLength(maxFiles)),
    replyTo: z.nullable(z.string()),
    /** False for a message to the other members only. */
    isForAssistant: z.boolean(),
  }),
  z.object({ kind: z.literal('stop'), commandId: commandIdSchema, messageId: z.string() }),
  z.object({
    kind: z.literal('edit'),
    commandId: commandIdSchema,
    messageId: z.string(),
    expectedRevision: z.int(),
    text: messageTextSchema,
  }),
  z.object({
    kind: z.literal('react'),
    commandId: commandIdSchema,
    messageId: z.string(),
    emoji: z.string().check(z.minLength(1), z.maxLength(32)),
    isSet: z.boolean(),
  }),
  z.object({
    kind: z.literal('remove'),
    commandId: commandIdSchema,
    messageId: z.string(),
    expectedRevision: z.optional(z.int()),
  }),
]);
export type SpaceCommand = z.infer<typeof spaceCommandSchema>;

/** Also the answer of GET `<conversation>/commands/<commandId>`, which is 404 for a command that has never arrived. */
export const spaceCommandResultSchema = z.object({
  commandId: z.string(),
  status: z.enum(['SUCCEEDED', 'FAILED']),
  /** Why it has failed: "NOT_FOUND", "FORBIDDEN", "CONFLICT", "INVALID". */
  code: z.optional(z.string()),
  /** The message that a "send" has created. */
  messageId: z.optional(z.string()),
});
export type SpaceCommandResult = z.infer<typeof spaceCommandResultSchema>;

export const MAX_REFUSAL_LENGTH = 9000;

/**
 * The payload of a call to `SPACE_INTERACTION_ROUTE`, as JSON. Only the first valid answer to a question counts. The
 * statuses are 202, 400 with `fieldErrors`, 403 for anybody who is no member, and 409 if the question is settled.
 */
export const spaceInteractionSchema = z.object({
  spaceId: z.string(),
  conversationId: z.string(),
  outputId: z.string(),
  reply: z.discriminatedUnion('kind', [
    z.object({
      kind: z.literal('select'),
      optionId: z.string(),
      /** What the member has written about a refusal, for the assistant. */
      text: z.optional(z.string().check(z.maxLength(MAX_REFUSAL_LENGTH))),
    }),
    z.object({ kind: z.literal('cancel') }),
    z.object({
      kind: z.literal('question'),
      answers: z.array(z.object({ questionId: z.string(), values: z.array(z.string()) })),
    }),
  ]),
});
export type SpaceInteraction = z.infer<typeof spaceInteractionSchema>;

/** The answer of the route. */
export interface SpaceInteractionAnswer {
  outputId: string;
  code: 'SUBMISSION_ACCEPTED' | 'INVALID_SUBMISSION' | 'FORBIDDEN' | 'QUESTION_CLOSED';
  state?: 'ANSWERED';
  fieldErrors?: { field: string; path: string; code: string; message: string }[];
}
