import * as z from 'zod';
import { conversationFileSchema } from './file-records.ts';

/** Names one of the well-known tools, or an application by the identifier that the system gave it. */
export const openTargetSchema = z.union([
  z.object({ type: z.literal('registered'), id: z.string().min(1).max(100) }),
  z.object({ identifier: z.string().min(1).max(4096) }),
]);

export type OpenTarget = z.infer<typeof openTargetSchema>;

export const openWithSchema = conversationFileSchema.extend({ target: openTargetSchema });

export interface OpenFailure {
  success: false;
  /** "open_unknown" means that the application may or may not have started. */
  reason:
    | 'not_found'
    | 'open_failed'
    | 'open_unknown'
    | 'access_denied'
    | 'invalid_app'
    | 'unsupported_path';
  error?: string;
}

export type OpenResult = { success: true } | OpenFailure;

export const saveImageSchema = z.object({
  /** A data URL. */
  source: z.string(),
  fileName: z.string().min(1).max(4096),
  title: z.string().max(200).optional(),
});

export type SaveResult =
  | { state: 'saved'; filePath: string }
  | { state: 'cancelled' }
  | { state: 'failed'; reason: 'invalid-image' | 'write-failed' };

export const navigationRequestSchema = z.object({
  subChatId: z.string(),
  filePath: z.string().min(1).max(4096),
});

export type NavigationRequest = z.infer<typeof navigationRequestSchema>;

export const fileInspectionSchema = navigationRequestSchema.partial({ subChatId: true }).extend({
  contentSampleByteLimit: z.number().optional(),
  /** A larger file is not sampled. */
  contentSampleMaxFileBytes: z.number().optional(),
});

export type FileInspectionRequest = z.infer<typeof fileInspectionSchema>;

export const pastedTextSchema = z.object({
  subChatId: z.string(),
  text: z.string(),
  filename: z.string().optional(),
});

export const remoteFileSchema = z.object({
  url: z.url({ protocol: /^https?$/ }),
  fileName: z.string().max(4096),
  /** Names the content, for a copy that is only viewed. */
  cacheKey: z.string().min(1).max(4096).optional(),
});

export type RemoteFileRequest = z.infer<typeof remoteFileSchema>;

export const chatExportSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1).optional(),
});

export type ChatExportRequest = z.infer<typeof chatExportSchema>;
