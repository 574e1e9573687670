import path from 'node:path';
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
 * over by relative paths are found in `workspace`.
 */
export function movePartPaths(
  parts: readonly MessagePart[],
  move: PathMover,
  workspace: string,
): MessagePart[] {
  return move(parts).map((part) => {
    if (part.type === 'text' && part.text.includes('@[image:')) {
      return { ...part, text: rewriteMentionPaths(part.text, move) };
    }
    const input = 'input' in part && isPresentArtifactTool(part.type) ? part.input : undefined;
    if (!isRecord(input) || !Array.isArray(input.files)) return part;
    const files = input.files.map((file: unknown) => resolvePresentedFile(file, workspace));
    return { ...part, input: { ...input, files } } as MessagePart;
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
