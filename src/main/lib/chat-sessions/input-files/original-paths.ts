import path from 'node:path';
import * as z from 'zod';
import { resolveWorkspaceMemberPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { listMentionedFiles } from '#shared/messages/mention-tokens.ts';

const managedInputFile = /^\.dovri-input-files\/[0-9a-f]{64}\.[a-z0-9]{1,16}$/;

/** A part with a `sourceUri` came from a remote resource, so its path names no file of the user's. */
const sourceUri = z.undefined().optional();
const localPath = z.string().refine((file) => path.isAbsolute(file) && !file.includes('\0'));

const referencedPathsSchema = z.union([
  z
    .object({ type: z.literal('text'), text: z.string(), sourceUri })
    .transform(({ text }) => findMentionedPaths(text)),
  z
    .object({ type: z.literal('data-file'), data: z.object({ filePath: localPath, sourceUri }) })
    .transform(({ data }) => [data.filePath]),
  z
    .object({
      type: z.literal('input_file'),
      source: z.object({ type: z.literal('path'), path: localPath }),
      sourceUri,
    })
    .transform(({ source }) => [source.path]),
]);

const managedCopySchema = z.object({
  type: z.literal('data-file'),
  data: z.object({ filePath: z.string(), resourcePath: z.string().regex(managedInputFile) }),
});

/** Returns the paths that message parts or agent input items refer to in place. */
export function collectOriginalLocalFilePaths(parts: readonly unknown[]): Set<string> {
  return new Set(parts.flatMap((part) => referencedPathsSchema.safeParse(part).data ?? []));
}

/** Returns the paths as absolute ones, without those that leave the workspace and without our own copies. */
export function resolveOriginalLocalFilePaths(
  paths: Iterable<string>,
  workspaceRoot: string,
  parts: readonly unknown[],
  chatId: string,
  workspaces: Pick<typeof chatWorkspaces, 'getChatUploadsDirectoryById'> = chatWorkspaces,
): Set<string> {
  const resolved = new Set(
    [...paths].flatMap((file) => {
      if (path.isAbsolute(file)) return file;
      const member = resolveWorkspaceMemberPath(workspaceRoot, file);
      return member.ok ? member.path : [];
    }),
  );
  for (const part of parts) {
    const copy = managedCopySchema.safeParse(part).data?.data.filePath;
    if (copy && isPathInside(workspaces.getChatUploadsDirectoryById(chatId), copy)) {
      resolved.delete(copy);
    }
  }
  return resolved;
}

function findMentionedPaths(text: string): string[] {
  return listMentionedFiles(text).flatMap(({ isExternal, path: file }) =>
    !file.includes('\0') && (!isExternal || path.isAbsolute(file)) ? file : [],
  );
}
