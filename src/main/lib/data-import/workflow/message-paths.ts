import { existsSync } from 'node:fs';
import path from 'node:path';
import * as z from 'zod';
import { createPathMover } from '#main/lib/data/imports/move-paths.ts';
import { resolveExplicitArtifactPath } from '#shared/artifacts/artifact-paths.ts';
import { isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import { isRecord } from '#shared/json.ts';
import { rewriteMentionPaths } from '#shared/messages/mention-paths.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

export type PathMover = ReturnType<typeof createPathMover>;

const presentedPathFields = ['file_path', 'path'];

/** Returns a function that makes the paths in messages lead to the workspace's copy. */
export function createMessagePathMover(from: string | undefined, to: string): PathMover {
  return from === undefined ? (value) => value : createPathMover(from, to);
}

/**
 * Rewrites the paths in message parts, including those that tokens for images hold in encoded form. Files that were handed
 * over by relative paths are found in `workspace`, and so are the copies of attached files that are gone.
 */
export function movePartPaths(
  parts: readonly MessagePart[],
  move: PathMover,
  workspace: string,
): MessagePart[] {
  const moved = move(parts);
  const found = collectInputFileAliases(moved, workspace).reduce(
    (value, { source, copy }) => createPathMover(source, copy)(value),
    moved,
  );
  return found.map((part) => {
    if (part.type === 'text' && part.text.includes('@[image:')) {
      return { ...part, text: rewriteMentionPaths(part.text, move) };
    }
    const input = 'input' in part && isPresentArtifactTool(part.type) ? part.input : undefined;
    if (!isRecord(input) || !Array.isArray(input.files)) return part;
    const files = input.files.map((file: unknown) => resolvePresentedFile(file, workspace));
    return { ...part, input: { ...input, files } } as MessagePart;
  });
}

const inputFileSchema = z.object({
  type: z.literal('data-file'),
  data: z.object({
    filePath: z
      .string()
      .refine((file) => path.posix.isAbsolute(file) || path.win32.isAbsolute(file)),
    resourcePath: z.string().regex(/^\.dovri-input-files\/[0-9a-f]{64}\.[a-z0-9]{1,16}$/),
  }),
});

/** Returns the attached files that are gone but have a copy in the workspace. */
function collectInputFileAliases(
  parts: readonly MessagePart[],
  workspace: string,
): { source: string; copy: string }[] {
  return parts.flatMap((part) => {
    const { data: file } = inputFileSchema.safeParse(part);
    if (!file || existsSync(file.data.filePath)) return [];
    const copy = path.join(workspace, file.data.resourcePath);
    return existsSync(copy) ? { source: file.data.filePath, copy } : [];
  });
}

function resolvePresentedFile(file: unknown, workspace: string): unknown {
  if (!isRecord(file)) return file;
  const entries = Object.entries(file).map(([key, value]) => {
    const isPath = presentedPathFields.includes(key) && typeof value === 'string';
    return [key, isPath ? toAbsolute(value, workspace) : value];
  });
  return Object.fromEntries(entries);
}

function toAbsolute(file: string, workspace: string): string {
  return resolveExplicitArtifactPath(file) ?? path.resolve(workspace, file);
}
