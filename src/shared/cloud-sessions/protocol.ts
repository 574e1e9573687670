import * as z from 'zod';

/**
 * The sockets of the session service. Both carry JSON text frames with a JSON-RPC message each, and want the access
 * token in the handshake's `Authorization` header.
 */
export const CHAT_SOCKET_PATH = '/api/chat-ws';
export const NOTIFY_SOCKET_PATH = '/api/notify-ws';

export const MAX_FRAME_BYTES = 1024 * 1024;

/** What a frame is about: the connection itself, or sessions. */
export const CHANNEL = { control: 'control', data: 'data' } as const;

/** Either side may ping on the control channel. Any frame counts as an answer. */
export const HEARTBEAT = { ping: 'ping', pong: 'pong' } as const;
export const PING_INTERVAL_MS = 30_000;
export const PONG_TIMEOUT_MS = 10_000;

export const CLOSE_CODE = {
  SESSION_END: 4000,
  SERVER_RESTART: 4001,
  RATE_LIMITED: 4002,
  TOKEN_EXPIRED: 4003,
  HEARTBEAT_FAILED: 4004,
  CONNECT_FAILED: 4005,
} as const;

const rpcIdSchema = z.union([z.string(), z.number()]);

const rpcErrorSchema = z.object({
  code: z.int(),
  message: z.string(),
  data: z.unknown().optional(),
});

const rpcMessageSchema = z.looseObject({
  jsonrpc: z.literal('2.0'),
  id: rpcIdSchema.optional(),
  method: z.string().optional(),
  params: z.record(z.string(), z.unknown()).optional(),
  result: z.unknown().optional(),
  error: rpcErrorSchema.optional(),
});

export const frameSchema = z.object({
  type: z.enum([CHANNEL.control, CHANNEL.data]),
  payload: rpcMessageSchema,
});
export type Frame = z.infer<typeof frameSchema>;

/** A message from a session's log. It keeps its JSON-RPC form, so an event can look like a request or a response. */
export const sessionEventSchema = rpcMessageSchema.extend({
  _meta: z.looseObject({
    event_id: z.string().min(1),
    /** The event's position in the log, from 1 and without gaps. */
    seq_id: z.int().positive(),
    /** Set in histories if the event joins the text of several. Then `seq_id` is the first of them. */
    seq_ids: z.array(z.int().positive()).optional(),
    turn_id: z.string().nullable(),
    created_at: z.iso.datetime(),
  }),
});
export type SessionEvent = z.infer<typeof sessionEventSchema>;

/** The messages in a log that begin and end turns and questions. A turn ends with the response to its prompt. */
export const SESSION_METHOD = {
  join: 'session/join',
  leave: 'session/leave',
  prompt: 'session/prompt',
  cancel: 'session/cancel',
  answer: 'session/question_response',
  /** Asks the user. The log closes the question by an update with `confirmationId` and `confirmationStatus`. */
  ask: 'session/request_permission',
  update: 'session/update',
} as const;

/** Names the program that runs tasks on this computer, and the folder of their files in the file store. */
export const LOCAL_AGENT_ID = 'nuvik-code';

export const sessionStatusSchema = z.enum([
  'dormant',
  'starting',
  'idle',
  'running',
  'action_required',
  'stopped',
  'error',
]);
export type SessionStatus = z.infer<typeof sessionStatusSchema>;

const sessionIdSchema = z.string().min(1).max(256);
/** Identifies an attempt to create a session or to prompt it. A repeat with the same key has no further effect. */
export const idempotencyKeySchema = z.string().min(1).max(128);

/** Text, or a link to a file in the file store, whose `uri` is the file's store path. */
const promptBlockSchema = z.union([
  z.looseObject({ type: z.literal('text'), text: z.string() }),
  z.looseObject({
    type: z.literal('resource_link'),
    name: z.string(),
    uri: z.string().min(1),
    mimeType: z.string().optional(),
  }),
]);
/** A prompt must fit into a frame in any language. */
const maxPromptLength = 300_000;
export const promptSchema = z
  .array(promptBlockSchema)
  .min(1)
  .refine((prompt) => JSON.stringify(prompt).length <= maxPromptLength);
export type PromptBlock = z.infer<typeof promptBlockSchema>;

const sessionParamsSchema = z.looseObject({ sessionId: sessionIdSchema });

/** The parameters of the requests on the chat socket. */
export const sessionRequestSchemas = {
  join: sessionParamsSchema.extend({
    /** The last event that the client has. The events after it follow the answer. */
    afterSeqId: z.int().nonnegative().default(0),
    deviceId: z.string().optional(),
    /** The log that `afterSeqId` refers to. If the session has another one by now, all of its events follow. */
    eventStreamId: z.string().optional(),
  }),
  leave: sessionParamsSchema,
  prompt: sessionParamsSchema.extend({ promptId: idempotencyKeySchema, prompt: promptSchema }),
  cancel: sessionParamsSchema,
  answer: sessionParamsSchema.extend({
    permissionRequestId: z.string().min(1),
    outcome: z.enum(['selected', 'cancelled']),
    optionId: z.string().min(1).optional(),
    answerTexts: z.array(z.string().min(1).max(8000)).min(1).optional(),
  }),
};

export const joinAnswerSchema = z.looseObject({
  sessionStatus: sessionStatusSchema,
  eventStreamId: z.string().min(1),
  lastSeqId: z.int().nonnegative(),
  /** Only for a session that runs on one of the user's computers. */
  desktop_execution: z.looseObject({ status: z.enum(['ready', 'unavailable']) }).optional(),
});
export type JoinAnswer = z.infer<typeof joinAnswerSchema>;

/** The reasons for which the service refuses a request, in `error.data.code` or in the HTTP body's `code`. */
export const sessionErrorCodes = [
  'INVALID_REQUEST',
  'SESSION_NOT_FOUND',
  /** A turn is running. */
  'SESSION_BUSY',
  /** Somebody else has answered, or the turn has ended. */
  'QUESTION_CLOSED',
  /** No program runs tasks here. */
  'TASKS_UNAVAILABLE',
  'STORAGE_FULL',
  /** The task's computer does not answer. The request may have arrived. */
  'DEVICE_OFFLINE',
  /** The computer admits no other devices. */
  'REMOTE_ACCESS_OFF',
] as const;
export type SessionErrorCode = (typeof sessionErrorCodes)[number];

/** The HTTP API. Creating a session and prompting it require the header `Idempotency-Key`. */
export const SESSIONS_PATH = '/api/chat-sessions';

export const createSessionSchema = z.object({
  prompt: promptSchema,
  name: z.string().min(1).max(255).optional(),
  mode_id: z.string().max(256).optional(),
  thinking_level: z.string().max(64).optional(),
  scheduler_task_id: z.string().max(256).optional(),
  /** The computer that runs the task. Without one, it runs in the background. */
  desktop_device_id: z.string().min(1).max(256).optional(),
  /** The project to which a task in the background belongs. All computers know it under this id. */
  project_id: z.string().min(1).max(256).optional(),
});
export type CreateSession = z.infer<typeof createSessionSchema>;

export const promptReceiptSchema = z.object({ session_id: z.string(), turn_id: z.string() });
export type PromptReceipt = z.infer<typeof promptReceiptSchema>;

/** A session in lists and on its own. */
export const sessionItemSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  session_status: sessionStatusSchema,
  agent_id: z.string(),
  mode_id: z.string().optional(),
  thinking_level: z.string().optional(),
  scheduler_task_id: z.string().optional(),
  project_id: z.string().optional(),
  pinned: z.boolean(),
  unread_count: z.int().nonnegative(),
  created_at: z.iso.datetime(),
  updated_at: z.iso.datetime(),
});
export type SessionItem = z.infer<typeof sessionItemSchema>;

export const eventsPageSchema = z.object({
  events: z.array(sessionEventSchema),
  /** The `cursor` of the next page, or null at the end. */
  next_cursor: z.string().nullable(),
});
export type EventsPage = z.infer<typeof eventsPageSchema>;

export const CHAT_MODES_PATH = '/api/chat-modes';

/** The models that can run sessions. The list is empty while only the practice model can. */
export const chatModesSchema = z.object({
  modes: z.array(
    z.object({
      /** The `mode_id` of a session that uses the model. */
      mode: z.string().min(1),
      name: z.string(),
      description: z.string().optional(),
      /** Sessions without a `mode_id` use this one. */
      is_default: z.boolean(),
      /** The accepted values of `thinking_level`. */
      thinking_levels: z.array(z.string()),
    }),
  ),
});
export type ChatMode = z.infer<typeof chatModesSchema>['modes'][number];

/** What the notification socket reports about sessions. */
export const SESSION_NOTIFICATION = {
  feedChanged: 'session_feed_changed',
  name: 'session_name',
  status: 'session_status',
  /** An answer or a question has arrived. */
  message: 'new_message',
} as const;
