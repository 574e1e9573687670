import * as z from 'zod';
import { userMessagePartsSchema } from '../messages/user-message-parts.ts';

/** What an embedded app wants the model to know with the next answer. */
const mcpAppModelContextSchema = z.object({
  serverName: z.string(),
  content: z.array(z.looseObject({ type: z.string() })).optional(),
  structuredContent: z.record(z.string(), z.unknown()).optional(),
});

/** A message that a person sends to a conversation. */
export const submitMessageSchema = z
  .object({
    chatId: z.string().min(1),
    subChatId: z.string().min(1),
    /**
     * The message's own id, made by the page. Sent again after a lost answer, the same message counts once.
     */
    userMessageId: z.uuid().optional(),
    /** The visit of the page that sends; what the agent later wants to show goes there. */
    pageVisitId: z.string().optional(),
    /** The words without links and attachments, for lists and for a message without parts. */
    prompt: z.string(),
    /** Empty for the chat's own directory. */
    cwd: z.string(),
    mode: z.enum(['agent', 'plan']),
    userMessageParts: userMessagePartsSchema.optional(),
    /** Directories that the agent may use beside the working directory. */
    userSelectedDirectories: z.array(z.string()).optional(),
    /** Where results go that the user keeps. */
    outputDirectory: z.string().optional(),
    mcpAppModelContext: mcpAppModelContextSchema.optional(),
  })
  .refine(({ prompt, userMessageParts }) => prompt.trim() !== '' || userMessageParts?.length);

/** The last message of the user once more, in place of the answer that it got. */
export const replayTurnSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1),
  userMessageId: z.string().min(1),
  mode: z.enum(['agent', 'plan']),
});

export type ReplayTurnInput = z.infer<typeof replayTurnSchema>;
export type SubmitMessageInput = z.infer<typeof submitMessageSchema>;
export type McpAppModelContext = z.infer<typeof mcpAppModelContextSchema>;

export interface SubmittedMessage {
  /** It waits behind a running turn; otherwise its own turn is beginning. */
  queued: boolean;
  /** Also the id of the user message. */
  queueItemId: string;
}
