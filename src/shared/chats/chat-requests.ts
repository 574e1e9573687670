import * as z from 'zod';

const id = z.string().min(1);

export const chatSchema = z.object({ id });

export const chatSelectionSchema = z.object({ ids: z.array(id).max(10_000) });

export const chatRenameSchema = z.object({
  subChatId: id,
  name: z.string().trim().min(1).max(200),
});

/** An empty or missing colour takes the task out of its group. */
export const chatGroupColorSchema = z.object({ id, groupColor: z.string().max(100).nullish() });

export const chatGroupSchema = z.object({ groupId: id });

/** Requests the newest messages, optionally between two sequence numbers. */
export const historyRequestSchema = z.object({
  subChatId: id,
  limit: z.int().optional(),
  beforeSequence: z.int().optional(),
  afterSequence: z.int().optional(),
});

/** Requests a message with its neighbours. */
export const historyAroundSchema = z.object({ subChatId: id, sequence: z.int() });

export const messageSchema = z.object({ subChatId: id, messageId: id });

export const messageSearchSchema = z.object({ subChatId: id, query: z.string().max(500) });

export const forkTargetSchema = messageSchema.extend({ chatId: id });

export const messageFeedbackSchema = messageSchema.extend({
  /** "none" removes the feedback. */
  feedback: z.enum(['up', 'down', 'none']),
});

export const chatDirectoriesSchema = z.object({ id, directories: z.array(id).max(100) });

/** Carries content that has no file on this computer yet, such as a pasted image. */
export const uploadSchema = z.object({
  /** The id of a conversation or of a draft. */
  subChatId: id,
  name: z.string().min(1).max(255),
  bytes: z.instanceof(Uint8Array).refine(({ length }) => length <= 100 * 1024 * 1024),
});

/** Names a file that was stored for a draft. */
export const storedUploadSchema = z.object({ subChatId: id, path: z.string().min(1).max(4096) });

/** An absolute path, or null for the default folder. */
export const taskFolderSchema = z.object({ folder: z.string().min(1).nullable() });

export type ForkTarget = z.infer<typeof forkTargetSchema>;
