import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import { resolveExplicitArtifactPath } from './artifact-paths.ts';

/** A tool lists the files that it made for the user under these keys, in `_meta` or `structuredContent`. */
export const ARTIFACT_PUBLICATION_META_KEY = 'nuvikwork/artifacts';
export const ARTIFACT_PUBLICATION_STRUCTURED_KEY = 'nuvikworkArtifacts';
/** A tool names here, in `_meta`, the folder from which it has built something. Its files are no results themselves. */
export const SOURCE_FOLDER_META_KEY = 'nuvikwork/sourceFolder';
/** An engine lists its registered files under this key in a tool call's metadata. */
export const ENGINE_TOOL_ARTIFACTS_META_KEY = 'nuvikwork/engineArtifacts';

type FreeRecord = Record<string, unknown>;

/** Describes a file that an engine registered, as a publication entry. */
export interface EngineArtifact {
  uri: string;
  mediaType: Artifact['mediaType'];
  mimeType?: string;
  fileName?: string;
  metadata?: FreeRecord;
}

/** Returns a result's published entries, or undefined if it has no publication. */
export function readArtifactPublicationEntries(
  result: unknown,
  maxEntries = Infinity,
): FreeRecord[] | undefined {
  if (!isRecord(result)) return undefined;
  const { _meta: meta, structuredContent: structured } = result;
  const hasFailed = isRecord(structured) && structured.success === false;
  if (result.isError === true || result.success === false || hasFailed) return [];
  const holders: [unknown, string][] = [
    [meta, ARTIFACT_PUBLICATION_META_KEY],
    [structured, ARTIFACT_PUBLICATION_STRUCTURED_KEY],
  ];
  for (const [holder, key] of holders) {
    if (!isRecord(holder) || !Object.hasOwn(holder, key)) continue;
    const envelope = holder[key];
    if (!isRecord(envelope) || envelope.version !== 1) return [];
    const { artifacts } = envelope;
    if (!Array.isArray(artifacts) || artifacts.length > maxEntries) return [];
    return artifacts.filter(isRecord);
  }
  return undefined;
}

/** Converts an engine's registered files to a publication. `resolveWorkspacePath` supplies their URIs. */
export function toArtifactPublicationFromEngineToolArtifacts(
  list: unknown,
  resolveWorkspacePath: (artifact: FreeRecord) => string | undefined,
): EngineArtifact[] {
  if (!Array.isArray(list)) return [];
  return list.filter(isRecord).flatMap((artifact): EngineArtifact[] => {
    const uri = resolveWorkspacePath(artifact);
    if (!uri) return [];
    const { kind, workspacePath, title } = artifact;
    const mimeType = readText(artifact.mimeType);
    const fileName = fileNameOf(readText(workspacePath) ?? uri) || readText(title);
    const metadata = toEngineArtifactMetadata(artifact);
    return [
      {
        uri,
        mediaType: toMediaType(mimeType ?? readText(kind)),
        ...(mimeType && { mimeType }),
        ...(fileName && { fileName }),
        ...(metadata && { metadata }),
      },
    ];
  });
}

export function toEngineArtifactMetadata(artifact: FreeRecord): FreeRecord | undefined {
  const { metadata, title, description, sizeBytes, storage, kind } = artifact;
  const fields = {
    title: readText(title),
    description: readText(description),
    sizeBytes: typeof sizeBytes === 'number' ? sizeBytes : undefined,
    engineStorage: readText(storage),
    engineKind: readText(kind),
  };
  const known = Object.entries(fields).filter(([, value]) => value !== undefined);
  const all = { ...(isRecord(metadata) && metadata), ...Object.fromEntries(known) };
  return Object.keys(all).length === 0 ? undefined : all;
}

/** Returns the files that a media task produced. */
export function extractCanonicalMediaTaskPaths(result: unknown): string[] {
  const parsed = typeof result === 'string' ? parseJson(result) : result;
  const holders = isRecord(parsed) ? [parsed, parsed.structuredContent] : [];
  const paths = holders.filter(isRecord).flatMap(({ files }) => listNamedFiles(files));
  return [...new Set(paths)];
}

/** Returns the paths from a list of paths or of records with a path. */
export function listNamedFiles(files: unknown): string[] {
  if (!Array.isArray(files)) return [];
  return files
    .map((file) =>
      resolveExplicitArtifactPath(isRecord(file) ? (file.path ?? file.file_path) : file),
    )
    .filter((path) => path !== null);
}

/** Accepts a full MIME type ("image/png") or only its first half ("image"). */
export function toMediaType(mimeType = ''): Artifact['mediaType'] {
  const [type] = mimeType.split('/');
  return type === 'image' || type === 'audio' || type === 'video' ? type : 'file';
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}
