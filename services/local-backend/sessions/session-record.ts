import * as z from 'zod';
import { sessionStatusSchema } from '#shared/cloud-sessions/protocol.ts';

/** What is known about a session apart from its log. */
export const sessionRecordSchema = z.object({
  id: z.uuid(),
  /** The identity that owns the session. */
  identityId: z.string(),
  /** The `Idempotency-Key` of the request that created the session. It is also the id of the first prompt. */
  creationKey: z.string(),
  /** Changes if the log is replaced, so that clients do not continue with the positions of the old one. */
  eventStreamId: z.uuid(),
  name: z.string(),
  modeId: z.string().optional(),
  thinkingLevel: z.string().optional(),
  schedulerTaskId: z.string().optional(),
  /** A project of one of the user's computers, or one that belongs to none. */
  projectId: z.string().optional(),
  /** The identity whose model and access the turns use. It is the owner unless the session belongs to a space. */
  actorId: z.string().optional(),
  /** Whether the user's personal assistant has started the task. */
  isFromAssistant: z.boolean().optional(),
  /** Follows the log, so that lists need not open it. */
  status: sessionStatusSchema,
  isPinned: z.boolean(),
  /** How many answers and questions have arrived since the user last looked. */
  unreadCount: z.int().nonnegative(),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
});
export type SessionRecord = z.infer<typeof sessionRecordSchema>;
