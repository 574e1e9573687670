import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { isRecord } from '#shared/json.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import { getLocalFilePathFromUrl } from '#shared/messages/local-paths.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';

/** Where a tool of ours lists the files that it made for the user, in the `_meta` of its result. */
const ARTIFACT_PUBLICATION_META_KEY = 'nuvikwork/artifacts';

export type FoundArtifact = Pick<Artifact, 'disposition' | 'path' | 'url'> &
  Partial<Pick<Artifact, 'mediaType' | 'mimeType' | 'fileName' | 'metadata'>>;

const maxEntries = 100;
const mediaTypes: readonly unknown[] = ['image', 'audio', 'video', 'file'];

/** The files and links that a tool's result names, what it publishes before what is only mentioned. */
export function extractToolResultArtifacts(result: unknown): FoundArtifact[] {
  if (!isRecord(result) || result.isError === true) return [];
  const structured = isRecord(result.structuredContent) ? result.structuredContent : {};
  return [
    ...getPublishedArtifacts(result),
    ...[...listOf(result.files), ...listOf(structured.files)].flatMap((file) => {
      const entry = isRecord(file) ? file : { path: file };
      return describe(entry.path ?? entry.file_path, 'discovered', {});
    }),
    ...listOf(result.content).flatMap((item) => {
      if (!isRecord(item)) return [];
      if (item.type === 'resource_link') return describe(item.uri, 'discovered', item);
      // An embedded resource that came with its content is part of the result and no file of its own.
      const { resource } = item;
      if (item.type !== 'resource' || !isRecord(resource) || 'text' in resource) return [];
      return describe(resource.uri, 'discovered', resource);
    }),
  ];
}

function getPublishedArtifacts({ _meta: meta }: Record<string, unknown>): FoundArtifact[] {
  const publication = isRecord(meta) ? meta[ARTIFACT_PUBLICATION_META_KEY] : undefined;
  if (!isRecord(publication) || publication.version !== 1) return [];
  return listOf(publication.artifacts).flatMap((entry) => {
    if (!isRecord(entry) || (entry.kind ?? 'file') !== 'file') return [];
    return describe(entry.uri, 'published', entry);
  });
}

function describe(
  reference: unknown,
  disposition: Artifact['disposition'],
  { mediaType, mimeType, fileName, name, metadata }: Record<string, unknown>,
): FoundArtifact[] {
  const target = typeof reference === 'string' ? resolveReference(reference.trim()) : undefined;
  if (!target) return [];
  const title = fileName ?? name;
  return [
    {
      ...target,
      disposition,
      ...(mediaTypes.includes(mediaType) && { mediaType: mediaType as Artifact['mediaType'] }),
      ...(typeof mimeType === 'string' && { mimeType }),
      ...(typeof title === 'string' && title !== '' && { fileName: title }),
      ...(isRecord(metadata) && { metadata }),
    },
  ];
}

function resolveReference(reference: string): { path: string } | { url: string } | undefined {
  if (path.isAbsolute(reference)) return { path: path.normalize(reference) };
  try {
    if (reference.startsWith('file:')) return { path: fileURLToPath(reference) };
    if (reference.startsWith('local-file:')) return { path: getLocalFilePathFromUrl(reference) };
  } catch {
    // An address of no file of this computer.
  }
  return isSafeArtifactLinkUrl(reference) ? { url: reference } : undefined;
}

/** A list that is longer than any person would go through is not meant for one. */
function listOf(value: unknown): unknown[] {
  return Array.isArray(value) && value.length <= maxEntries ? value : [];
}
