import * as z from 'zod';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import { findForkSource } from './fork-source.ts';

const text = z.string().min(1);

/** What a finished turn leaves behind, so that an application can go on from its answer as it was then. */
export const forkCheckpointSchema = z
  .strictObject({
    messageId: text,
    /** Where the answer stands in the engine's transcript: both or neither. */
    sdkSessionId: text.optional(),
    sdkAssistantMessageId: text.optional(),
    /** The model and the engine of the turn. */
    execution: z
      .strictObject({
        modelLevel: text.nullable(),
        ext: z.string().nullable(),
        runtimeStrategy: z.enum(['zezezizi-native', 'engine-host-checkpoint']),
      })
      .optional(),
  })
  .refine(({ sdkSessionId, sdkAssistantMessageId }) => !sdkSessionId === !sdkAssistantMessageId);

export type ForkCheckpoint = z.infer<typeof forkCheckpointSchema>;

/** Whether a fork can begin there, for applications that offer it. */
export function isConversationForkCheckpointAvailable(
  target: ForkTarget,
  { messageId, sdkSessionId, execution }: ForkCheckpoint,
): boolean {
  if (!execution || messageId !== target.messageId || !findForkSource(target)) return false;
  return execution.runtimeStrategy !== 'zezezizi-native' || sdkSessionId !== undefined;
}
