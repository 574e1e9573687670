import path from 'node:path';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import {
  isAbsoluteArtifactPath,
  resolveExplicitArtifactPath,
} from '#shared/artifacts/artifact-paths.ts';
import {
  ENGINE_TOOL_ARTIFACTS_META_KEY,
  readArtifactPublicationEntries,
  toArtifactPublicationFromEngineToolArtifacts,
  toMediaType,
} from '#shared/artifacts/publications.ts';
import { isRecord } from '#shared/json.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';

/** Describes a file or link that may be shown to the user. */
export interface ArtifactCandidate {
  /** Holds a path, a local URL or a remote URL. */
  reference: string;
  mediaType?: Artifact['mediaType'];
  mimeType?: string;
  fileName?: string;
  disposition?: Artifact['disposition'];
  metadata?: Record<string, unknown>;
}

/** Holds an engine's metadata for one tool call. */
export interface EngineContext {
  metadata?: unknown;
  /** Converts an engine's workspace path to a URI. */
  resolveWorkspacePath?: (artifact: Record<string, unknown>) => string | undefined;
}

/** A longer list is treated as data, not as files for the user. */
const maxEntries = 100;
const mediaTypes: readonly unknown[] = ['image', 'audio', 'video', 'file'];

/** Returns the distinct files and links in a tool result. Published ones come first. */
export function extractToolResultArtifacts(
  result: unknown,
  toolCallId: string,
  engineContext?: EngineContext,
): Artifact[] {
  const record = isRecord(result) ? result : {};
  if (record.isError === true) return [];
  const structured = isRecord(record.structuredContent) ? record.structuredContent : {};
  const candidates = [
    ...getPublishedArtifactCandidates(record),
    ...[...listOf(record.files), ...listOf(structured.files)].map(describeFile),
    ...listOf(Array.isArray(result) ? result : record.content).map(describeContentItem),
    ...getEngineRegisteredArtifactCandidates(engineContext),
  ];
  const artifacts = new Map<string, Artifact>();
  for (const [position, candidate] of candidates.entries()) {
    const artifact = candidate && toToolArtifact(candidate, toolCallId, position);
    const place = artifact?.path ?? artifact?.url;
    if (artifact && place && !artifacts.has(place)) artifacts.set(place, artifact);
  }
  return [...artifacts.values()];
}

/** Converts a candidate to an artifact. Returns undefined if its reference cannot be shown. */
export function toToolArtifact(
  candidate: ArtifactCandidate,
  toolCallId: string,
  position: number,
): Artifact | undefined {
  const { reference, disposition = 'discovered', metadata } = candidate;
  const file = resolveExplicitArtifactPath(reference);
  if (file === null && !isSafeArtifactLinkUrl(reference)) return undefined;
  const mimeType = candidate.mimeType ?? lookupMimeType(file ?? '');
  const fileName = candidate.fileName ?? (file === null ? undefined : path.basename(file));
  return {
    artifactId: `${toolCallId}:artifact:${position}`,
    sourceToolCallId: toolCallId,
    disposition,
    mediaType: candidate.mediaType ?? toMediaType(mimeType),
    ...(file === null ? { url: reference } : { path: path.normalize(file) }),
    ...(mimeType && { mimeType }),
    ...(fileName && { fileName }),
    ...(metadata && { metadata }),
  };
}

export function getPublishedArtifactCandidates(
  result: Record<string, unknown>,
): ArtifactCandidate[] {
  const entries = readArtifactPublicationEntries(result, maxEntries) ?? [];
  return entries.flatMap((entry): ArtifactCandidate[] => {
    const { kind = 'file', uri, runtimeUri } = entry;
    if (kind !== 'file' || typeof uri !== 'string') return [];
    const candidate = describe(uri, 'published', entry);
    if (!runtimeUri) return [candidate];
    return [{ ...candidate, metadata: { ...candidate.metadata, runtimeUri } }];
  });
}

export function getEngineRegisteredArtifactCandidates({
  metadata,
  resolveWorkspacePath = () => undefined,
}: EngineContext = {}): ArtifactCandidate[] {
  if (!isRecord(metadata)) return [];
  const list = metadata[ENGINE_TOOL_ARTIFACTS_META_KEY];
  return toArtifactPublicationFromEngineToolArtifacts(list, resolveWorkspacePath).map(
    ({ uri, ...rest }) => ({ reference: uri, disposition: 'discovered', ...rest }),
  );
}

function describeFile(file: unknown): ArtifactCandidate | undefined {
  const reference = isRecord(file) ? (file.path ?? file.file_path) : file;
  const isFile = typeof reference === 'string' && isAbsoluteArtifactPath(reference);
  return isFile ? { reference } : undefined;
}

function describeContentItem(item: unknown): ArtifactCandidate | undefined {
  if (!isRecord(item)) return undefined;
  const link = item.type === 'resource_link' ? item : item.resource;
  // An embedded resource with inline content is part of the result, not a separate file.
  if (!isRecord(link) || 'text' in link || typeof link.uri !== 'string') return undefined;
  return describe(link.uri, 'discovered', link);
}

function describe(
  reference: string,
  disposition: Artifact['disposition'],
  { mediaType, mimeType, fileName, name, metadata }: Record<string, unknown>,
): ArtifactCandidate {
  const title = fileName ?? name;
  return {
    reference: reference.trim(),
    disposition,
    ...(mediaTypes.includes(mediaType) && { mediaType: mediaType as Artifact['mediaType'] }),
    ...(typeof mimeType === 'string' && { mimeType }),
    ...(typeof title === 'string' && title !== '' && { fileName: title }),
    ...(isRecord(metadata) && { metadata }),
  };
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) && value.length <= maxEntries ? value : [];
}
