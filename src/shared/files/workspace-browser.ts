import * as z from 'zod';

export interface BrowserRoot {
  /** Is "project", "output" or "additional:<position>". */
  id: string;
  type: 'project' | 'output' | 'additional';
  path: string;
}

export interface BrowserContext {
  roots: BrowserRoot[];
  /** Changes with the identity, the mode, the project and any of the task's folders. */
  signature: string;
}

export interface DirectoryEntry {
  name: string;
  type: 'file' | 'directory';
}

export interface DirectoryPage {
  entries: DirectoryEntry[];
  nextCursor?: string;
}

export const taskPlaceSchema = z.object({
  chatId: z.string().min(1),
  subChatId: z.string().min(1),
});

export const directoryRequestSchema = taskPlaceSchema.extend({
  rootId: z.string(),
  /** Relative to the root, and empty for the root itself. */
  path: z.string().max(4096),
  includeHidden: z.boolean(),
  cursor: z.string().max(16_384).optional(),
});

export const browseRequestSchema = taskPlaceSchema.extend({
  target: z.union([
    z.object({ type: z.literal('workspace-entry'), rootId: z.string(), relativePath: z.string() }),
    /** The type "artifact-directory" names a directory, and any other type a file. */
    z.object({ type: z.string(), filePath: z.string() }),
  ]),
});

export type DirectoryRequest = z.infer<typeof directoryRequestSchema>;
export type BrowseRequest = z.infer<typeof browseRequestSchema>;
