import * as z from 'zod';
import { userMessagePartsSchema } from '../messages/user-message-parts.ts';

/** The context that an embedded app wants the model to have for the next answer. */
const mcpAppModelContextSchema = z.object({
  serverName: z.string(),
  content: z.array(z.looseObject({ type: z.string() })).optional(),
  structuredContent: z.record(z.string(), z.unknown()).optional(),
});

/** The workbench from which a message is sent, for usage statistics. */
const workbenchTrackingSchema = z.object({
  workbenchId: z.string().max(200),
  workbenchVersion: z.string().max(100).optional(),
  workspaceModeId: z.string().max(200).optional(),
});

export const restoredFirstTurnSchema = z.object({
  inputId: z.string().min(1),
  expectedVersion: z.int(),
});

/** A message that a person sends to a conversation. */
export const submitMessageSchema = z
  .object({
    chatId: z.string().min(1),
    subChatId: z.string().min(1),
    /** The page creates this id, so that a message that is sent again after a lost response counts once. */
    userMessageId: z.uuid().optional(),
    /** Identifies the sending page's visit. Anything that the agent opens later is shown there. */
    pageVisitId: z.string().optional(),
    /** The text without links and attachments. It is used in lists and when the message has no parts. */
    prompt: z.string(),
    /** An empty string selects the task's own directory. */
    cwd: z.string(),
    mode: z.enum(['agent', 'plan']),
    userMessageParts: userMessagePartsSchema.optional(),
    /** Directories that the agent may use beside the working directory. */
    userSelectedDirectories: z.array(z.string()).optional(),
    /** The directory for the files that the user keeps. */
    outputDirectory: z.string().optional(),
    mcpAppModelContext: mcpAppModelContextSchema.optional(),
    workbenchTracking: workbenchTrackingSchema.optional(),
    builtinWorkbenchTracking: workbenchTrackingSchema.optional(),
    /** Set if the message takes the place of the task's stopped first message. */
    restoredFirstTurn: restoredFirstTurnSchema.optional(),
  })
  .refine(({ prompt, userMessageParts }) => prompt.trim() !== '' || userMessageParts?.length);

/** Asks for the user's last message to be run again, replacing its answer. */
export const replayTurnSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1),
  userMessageId: z.string().min(1),
  mode: z.enum(['agent', 'plan']),
});

export type ReplayTurnInput = z.infer<typeof replayTurnSchema>;
export type SubmitMessageInput = z.infer<typeof submitMessageSchema>;
export type WorkbenchTracking = z.infer<typeof workbenchTrackingSchema>;
export type McpAppModelContext = z.infer<typeof mcpAppModelContextSchema>;

export interface SubmittedMessage {
  /** True if the message waits in the queue, false if its turn has started. */
  queued: boolean;
  /** This is also the id of the user message. */
  queueItemId: string;
}
