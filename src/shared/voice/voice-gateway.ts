import * as z from 'zod';

/** The calls to the device gateway that carry recognition tasks. Requests and answers are JSON. */
export const VOICE_ROUTE = {
  /** Returns the id of the computer's voice session. Its tasks outlive a broken connection for a minute. */
  connect: 'voice/connect',
  open: 'voice/open',
  send: 'voice/send',
  close: 'voice/close',
  /** Returns the texts that the computer has not accepted. */
  drain: 'voice/drain',
  accepted: 'voice/accepted',
} as const;

/** The service pushes its messages over this stream. The key of an event is the task's open id. */
export const VOICE_STREAM = 'nuvikwork.voice';
export const VOICE_EVENT = {
  /** Carries a service message as UTF-8. */
  message: 'voice_task_message',
  /** The service has given up the task. */
  closed: 'voice_task_closed',
} as const;

export const openIdSchema = z.uuid();

export const voiceConnectionSchema = z.object({ environment: z.string().optional() });

export const voiceSessionSchema = z.object({ sid: z.string().min(1) });

export const openTaskSchema = z.object({
  openId: openIdSchema,
  /** The spoken language as two letters. */
  language: z.string().regex(/^[a-z]{2}$/),
  hotwords: z.array(z.string()).max(1000),
  /** The application's proxy, which only a service on this computer is told. */
  proxy: z.string().optional(),
});

const taskMessageSchema = z.union([
  z.object({ text: z.string() }),
  /** An audio frame. */
  z.object({ frame: z.base64() }),
]);
export type TaskMessage = z.infer<typeof taskMessageSchema>;

/** A repeated message has the same place, and so has no further effect. */
export const sendMessagesSchema = z.object({
  openId: openIdSchema,
  /** The place of the first message among all that the task has sent. */
  first: z.int().nonnegative(),
  messages: z.array(taskMessageSchema),
});

export const closeTaskSchema = z.object({ openId: openIdSchema });

export const acceptedSchema = z.strictObject({ deliveryId: openIdSchema, accepted: z.boolean() });

export const drainedSchema = z.object({
  deliveries: z.array(
    z.object({
      deliveryId: openIdSchema,
      /** The service message that ends the task. */
      message: z.string(),
    }),
  ),
});
