import * as z from 'zod';

const id = z.string().min(1);

export const chatSchema = z.object({ id });

export const chatSelectionSchema = z.object({ ids: z.array(id).max(10_000) });

export const chatRenameSchema = z.object({
  subChatId: id,
  name: z.string().trim().min(1).max(200),
});

/** The newest messages, or the newest between two places. */
export const historyRequestSchema = z.object({
  subChatId: id,
  limit: z.int().optional(),
  beforeSequence: z.int().optional(),
  afterSequence: z.int().optional(),
});

/** A message with its neighbours. */
export const historyAroundSchema = z.object({ subChatId: id, sequence: z.int() });

export const messageSchema = z.object({ subChatId: id, messageId: id });

export const messageSearchSchema = z.object({ subChatId: id, query: z.string().max(500) });

export const forkTargetSchema = messageSchema.extend({ chatId: id });

export const messageFeedbackSchema = messageSchema.extend({
  /** "none" takes it back. */
  feedback: z.enum(['up', 'down', 'none']),
});

export const chatDirectoriesSchema = z.object({ id, directories: z.array(id).max(100) });

/** A file that lies nowhere on this computer yet, such as a pasted image. */
export const uploadSchema = z.object({
  /** Of a conversation or of a draft. */
  subChatId: id,
  name: z.string().min(1).max(255),
  bytes: z.instanceof(Uint8Array).refine(({ length }) => length <= 100 * 1024 * 1024),
});

/** An absolute path, or null for the application's own place. */
export const taskFolderSchema = z.object({ folder: z.string().min(1).nullable() });

export type ForkTarget = z.infer<typeof forkTargetSchema>;
