import * as z from 'zod';

const text = z.string().min(1);

/** The model and the engine with which a turn ran. */
const forkExecutionSchema = z.strictObject({
  modelLevel: text.nullable(),
  /** The conversation's `ext`, which holds its route. */
  ext: z.string().nullable(),
  runtimeStrategy: z.enum(['zezezizi-native', 'engine-host-checkpoint']),
});

/** Records a completed turn, so that an application can later fork from its answer with the same model. */
export const forkCheckpointSchema = z
  .strictObject({
    messageId: text,
    /** The answer's position in the engine transcript. Both ids are present, or neither. */
    sdkSessionId: text.optional(),
    sdkAssistantMessageId: text.optional(),
    execution: forkExecutionSchema.optional(),
  })
  .refine(({ sdkSessionId, sdkAssistantMessageId }) => !sdkSessionId === !sdkAssistantMessageId);

export type ForkExecution = z.infer<typeof forkExecutionSchema>;
export type ForkCheckpoint = z.infer<typeof forkCheckpointSchema>;
