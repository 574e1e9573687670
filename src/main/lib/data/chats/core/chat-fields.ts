import * as z from 'zod';
import type { TaskStatus } from '#shared/messages/message.ts';
import { readModelThinking } from '#shared/models/session-route.ts';
import { defineChatField, defineSubChatField } from './define-chat-field.ts';

// Fields that several areas read. All others are declared by their only owner.

const id = z.string().min(1);

/** Marks the chat of a scheduled run. */
export const isCronChat = defineChatField({
  name: 'isCronChat',
  // Queries use `isUnset`, for which 1 marks a run as well.
  schema: z.unknown().transform(Boolean),
  sync: true,
});

/** The application whose agent works in the chat. Such a chat is not a task of the user. */
export const agentExecutionOwner = defineChatField({
  name: 'agentExecutionOwner',
  // Unchecked, because a chat with an invalid owner must not pass for a task of the user.
  schema: z.custom<{ appId?: unknown; agent?: unknown; appSessionId?: unknown }>(),
  sync: true,
});

/** Applications may switch memory off for the tasks in which their agents run. */
export const awarenessDisabled = defineChatField({
  name: 'awarenessDisabled',
  schema: z.boolean(),
  sync: false,
});

/** The automation rule that has started the task. */
export const automationExecutionOrigin = defineChatField({
  name: 'automationExecutionOrigin',
  schema: z.strictObject({ executionId: z.uuid(), ruleId: id, ruleName: id }),
  sync: true,
});

/** The chat whose agent has started the task. A fork has a source chat too, but not this field. */
export const startedByChatId = defineChatField({
  name: 'startedByChatId',
  schema: z.string(),
  sync: false,
});

/** True if that agent worked for a guest, who may then see the task. */
export const startedForGuest = defineChatField({
  name: 'startedForGuest',
  schema: z.boolean(),
  sync: false,
});

/**
 * The name of the application whose code has written to the agent in the task, or its id if it was removed. The agent never
 * has full access there.
 */
export const startedByApp = defineChatField({
  name: 'startedByApp',
  schema: z.string(),
  sync: false,
});

/** The receipt of an imported example, until the user has watched how it was made. */
export const demoReceiptKey = defineChatField({ name: 'demoReceiptKey', schema: id, sync: false });

/** The task of a campaign that the chat carries out, for which the user may get points. */
export const marketingTask = defineChatField({
  name: 'marketingTaskId',
  schema: id,
  sync: false,
});

const taskStatuses = ['running', 'completed', 'cancelled', 'failed', 'interrupted'] as const;

/** How the chat's latest turn stands. */
export const statusFields = {
  taskStatus: defineChatField<TaskStatus>({
    name: 'taskStatus',
    schema: z.enum(taskStatuses),
    sync: true,
  }),
  /** In milliseconds. */
  taskStatusUpdatedAt: defineChatField({
    name: 'taskStatusUpdatedAt',
    schema: z.number(),
    sync: true,
  }),
};

/** The coloured sidebar group of older versions. */
export const sidebarGroup = {
  sidebarGroupId: defineChatField({ name: 'sidebarGroupId', schema: z.string(), sync: true }),
  sidebarGroupColor: defineChatField({ name: 'sidebarGroupColor', schema: z.string(), sync: true }),
};

/** What the chat of a messaging channel knows of its conversation. */
export const channelFields = {
  channelPlatform: defineChatField({ name: 'channelPlatform', schema: z.string(), sync: true }),
  conversationType: defineChatField({
    name: 'conversationType',
    schema: z.enum(['direct', 'group']),
    sync: true,
  }),
  /** The task that answers in this conversation in place of the chat. */
  boundToChatId: defineChatField({ name: 'boundToChatId', schema: id, sync: true }),
  /** Set once the user has named the chat. It then no longer follows the conversation's name. */
  nameLockedByUser: defineChatField({ name: 'nameLockedByUser', schema: z.boolean(), sync: true }),
};

/** The conversation's model. Routes are unchecked, because an invalid one must not pass for a missing one. */
export const modelFields = {
  modelExecutionRoute: defineSubChatField({
    name: 'modelExecutionRoute',
    schema: z.unknown(),
    sync: true,
  }),
  modelExecutionRouteV2: defineSubChatField({
    name: 'modelExecutionRouteV2',
    schema: z.unknown(),
    sync: true,
  }),
  /** A selection that takes effect with the next turn. */
  pendingModelExecutionRouteV2: defineSubChatField({
    name: 'pendingModelExecutionRouteV2',
    schema: z.unknown(),
    sync: true,
  }),
  modelThinking: defineSubChatField({
    name: 'modelThinking',
    schema: z.unknown().transform(readModelThinking),
    sync: true,
  }),
};
