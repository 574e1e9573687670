import * as z from 'zod';
import type { ArtifactClient } from '#main/lib/artifact-space/cloud/artifact-client.ts';
import { duxoFilePathSchema } from '#shared/artifact-space/records.ts';
import { validItems } from '#shared/valid-items.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';

const storedFileSchema = z.object({
  id: z.string().optional(),
  path: duxoFilePathSchema,
  storage_path: z.optional(duxoFilePathSchema),
  size: z.int().nonnegative(),
  is_directory: z.boolean(),
  modified_at: z.string().optional(),
  mime_type: z.string().optional(),
  presigned_url: z.string().optional(),
  /** Not every store computes it. */
  sha256: z
    .string()
    .regex(/^[\da-f]{64}$/)
    .optional(),
});
export type StoredFile = z.infer<typeof storedFileSchema>;

const directorySchema = z.object({ items: validItems(storedFileSchema) });
/** Each costs a request, and a program can leave folders without end. */
const maxFolders = 1000;

/**
 * Reads a file's current record. With the mode "download", it has the file's address and digest. Throws
 * `PROTOCOL_UNSUPPORTED` if the answer describes another file.
 */
export async function readStoredFile(
  client: ArtifactClient,
  path: string,
  mode?: 'download',
): Promise<StoredFile> {
  const file = await client.callStore('GET', `/files/${encode(path)}`, storedFileSchema, {
    query: { mode },
  });
  if (file.path !== path && file.storage_path !== path)
    throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
  return { ...file, path };
}

/** Returns the files below a folder, nearest first, and at most `limit` of them. */
export async function listStoredFiles(
  client: Pick<ArtifactClient, 'callStore'>,
  root: string,
  limit: number,
): Promise<StoredFile[]> {
  const files: StoredFile[] = [];
  const folders = [root];
  for (const [index, folder] of folders.entries()) {
    if (files.length >= limit || index === maxFolders) break;
    const { items } = await client.callStore(
      'GET',
      `/directories/${encode(folder)}`,
      directorySchema,
    );
    for (const item of items) {
      if (!item.path.startsWith(`${folder}/`)) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
      if (item.is_directory) folders.push(item.path);
      else files.push(item);
    }
  }
  return files.slice(0, limit);
}

function encode(path: string): string {
  return encodeURIComponent(path.slice(1));
}
