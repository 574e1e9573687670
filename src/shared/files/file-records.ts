import * as z from 'zod';

/** Identifies a file within a conversation, which decides whether it may be shown. */
export const conversationFileSchema = z.object({
  subChatId: z.string().min(1),
  path: z.string().min(1).max(4096),
});

export type ConversationFile = z.infer<typeof conversationFileSchema>;

/** The "card" view loads a short excerpt; the "document" view loads enough for the viewer. */
export const filePreviewSchema = conversationFileSchema.extend({
  view: z.enum(['card', 'document']),
});

export type PreviewView = z.infer<typeof filePreviewSchema>['view'];

export type FilePreview =
  | {
      state: 'ready';
      content: string;
      htmlResourceUrl?: string;
      isComplete: boolean;
      fileSizeBytes: number;
    }
  | {
      state: 'not-supported';
      reason: 'file-format' | 'text-encoding';
      fileSizeBytes: number;
    }
  | { state: 'failed'; reason: 'not-found' | 'access-denied' | 'read-failed' };

export const fileSearchSchema = z.object({
  projectPath: z.string().startsWith('/'),
  query: z.string().max(200),
  limit: z.number().int().min(1).max(100),
  offset: z.number().int().min(0).optional(),
});

export type FileSearchRequest = z.infer<typeof fileSearchSchema>;

export interface FoundFile {
  /** Relative to the searched directory, with "/" on every system. */
  path: string;
  type: 'file' | 'folder';
}

export const fileSelectionSchema = z.object({
  type: z.enum(['files', 'folders']),
  title: z.string().max(200).optional(),
  multiSelect: z.boolean(),
  /** The dialog opens there. */
  defaultPath: z.string().max(32_768).optional(),
  filters: z
    .array(z.object({ name: z.string().max(256), extensions: z.array(z.string().max(64)) }))
    .max(32)
    .optional(),
});
