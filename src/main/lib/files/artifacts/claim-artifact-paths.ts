import { isDeepStrictEqual } from 'node:util';
import { extractArtifacts } from '#shared/artifacts/extract-artifacts.ts';
import { isPresentArtifactTool } from '#shared/artifacts/tool-names.ts';
import { isRecord } from '#shared/json.ts';
import type { MessagePart } from '#shared/messages/parts.ts';

/** This key in the metadata of a message's first part lists the files' new paths after a change of owner. */
export const ARTIFACT_PATH_RELOCATION_KEY = 'artifactPathRelocations';

/**
 * Calls `rewrite` with the path of each file of an assistant message. With `write`, stores the changed paths in
 * the first part. Returns whether it stored any.
 */
export function visitChatClaimArtifactPaths(
  parts: unknown,
  rewrite: (path: string) => string,
  write = false,
  skipIfUnchanged = false,
): boolean {
  const stored = Array.isArray(parts) ? parts.filter(isPart) : [];
  const [first] = stored;
  if (!first) return false;
  const { artifacts } = extractArtifacts([{ role: 'assistant', parts: stored }], {
    repoRoot: '',
    isPresentTool: isPresentArtifactTool,
    channelMediaAsFinalArtifact: true,
  });
  const metadata = isRecord(first.metadata) ? first.metadata : {};
  const before = metadata[ARTIFACT_PATH_RELOCATION_KEY];
  const targets = readRelocations(before);
  let hasChanged = false;
  for (const { filePath } of artifacts) {
    const target = rewrite(filePath);
    if (target === filePath) continue;
    targets.set(filePath, target);
    hasChanged = true;
  }
  if (!write || !hasChanged) return false;
  const relocations = Array.from(targets, ([source, target]) => ({ source, target }));
  if (skipIfUnchanged && isDeepStrictEqual(relocations, before)) return false;
  first.metadata = { ...metadata, [ARTIFACT_PATH_RELOCATION_KEY]: relocations };
  return true;
}

function isPart(value: unknown): value is MessagePart & { metadata?: unknown } {
  return isRecord(value) && typeof value.type === 'string';
}

function readRelocations(value: unknown): Map<string, string> {
  const entries = Array.isArray(value) ? value.filter(isRecord) : [];
  return new Map(
    entries.flatMap(({ source, target }) =>
      typeof source === 'string' && typeof target === 'string' ? [[source, target] as const] : [],
    ),
  );
}
