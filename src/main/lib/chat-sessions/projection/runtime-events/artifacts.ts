import path from 'node:path';
import type { EngineContentBlock } from '#main/lib/agent-engines/events/engine-content.ts';
import type { EngineEvent } from '#main/lib/agent-engines/events/engine-event.ts';
import { extractToolResultArtifacts } from '#main/lib/files/artifacts/tool-result-artifacts.ts';
import { resolveExplicitArtifactPath } from '#shared/artifacts/artifact-paths.ts';
import type { Artifact } from '#shared/messages/assistant-parts.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { RuntimeEventEnvelope } from './envelope.ts';

type Source = Pick<Artifact, 'sourceMessageId' | 'sourceToolCallId'>;

/** Returns undefined unless the content refers to a local file or a web address. */
export function toChatSessionArtifactFromContent(
  content: EngineContentBlock,
  artifactId: string,
  source: Source,
  disposition: Artifact['disposition'] = source.sourceMessageId ? 'inline' : 'discovered',
): Artifact | undefined {
  if (!('uri' in content) || !content.uri) return undefined;
  const { uri, mimeType, metadata } = content;
  const file = resolveExplicitArtifactPath(uri);
  if (file === null && !isSafeArtifactLinkUrl(uri)) return undefined;
  const mediaType = (['image', 'audio', 'video'] as const).find(
    (type) => content.type === type || mimeType?.startsWith(`${type}/`),
  );
  return {
    artifactId,
    ...source,
    disposition,
    mediaType: mediaType ?? 'file',
    ...(file === null ? { url: uri } : { path: file }),
    ...(mimeType && { mimeType }),
    ...(content.type === 'resource-link' && { fileName: content.name }),
    ...(metadata && { metadata: { ...metadata } }),
  };
}

/** Returns the events of a Markdown link to a remote artifact. */
export function projectRemoteArtifactLink(
  { url, fileName, mediaType, artifactId }: Artifact,
  { eventId }: RuntimeEventEnvelope,
): SessionEvent[] {
  if (!url) return [];
  const id = `artifact-link:${eventId}`;
  const name = fileName || path.posix.basename(URL.parse(url)?.pathname ?? '') || 'Artifact';
  const label = name.replaceAll(/\s+/g, ' ').replaceAll(/[\\[\]]/g, String.raw`\$&`);
  const target = url.replaceAll(/[<>\s]/g, encodeURIComponent);
  return [
    { type: 'text-start', id, sourceArtifactId: artifactId },
    { type: 'text-delta', id, delta: `${mediaType === 'image' ? '!' : ''}[${label}](<${target}>)` },
    { type: 'text-end', id },
  ];
}

/** Returns the distinct files and links in the result of a sub-agent's tool call. */
export function projectChildToolArtifacts(
  { toolCallId, rawOutput, content }: EngineEvent<'ToolCallResult'>,
  { eventId }: RuntimeEventEnvelope,
  metadata?: unknown,
): SessionEvent[] {
  const addressed = content.flatMap(
    (item, index) =>
      toChatSessionArtifactFromContent(item, `${eventId}:artifact:${index}`, {
        sourceToolCallId: toolCallId,
      }) ?? [],
  );
  const distinct = new Map<string, Artifact>();
  for (const artifact of [
    ...extractToolResultArtifacts(rawOutput, toolCallId, { metadata }),
    ...addressed,
  ]) {
    const key = artifact.path ?? artifact.url ?? artifact.artifactId;
    if (!distinct.has(key)) distinct.set(key, artifact);
  }
  return Array.from(distinct.values(), (artifact) => ({ type: 'artifact-available', artifact }));
}

const inlineAssetType = 'engine-projected-inline-media-asset';

/** An image or sound that arrived as data and has to be written to a file. */
export interface EngineInlineMediaAsset {
  type: typeof inlineAssetType;
  envelope: RuntimeEventEnvelope;
  asset: Source & {
    assetId: string;
    mediaType: 'image' | 'audio';
    mimeType: string;
    base64Data: string;
  };
}

export function projectEngineInlineMediaAssets(
  envelope: RuntimeEventEnvelope,
): EngineInlineMediaAsset[] {
  const { event, eventId } = envelope;
  const toAsset = (
    block: EngineContentBlock,
    assetId: string,
    source: Source,
  ): EngineInlineMediaAsset[] => {
    if (!('data' in block) || !block.data) return [];
    const { type: mediaType, mimeType, data: base64Data } = block;
    const asset = { assetId, ...source, mediaType, mimeType, base64Data };
    return [{ type: inlineAssetType, envelope, asset }];
  };
  if (event.type === 'ContentAvailable' && event.role === 'assistant') {
    return toAsset(event.content, eventId, { sourceMessageId: event.messageId });
  }
  if (event.type !== 'ToolCallResult') return [];
  return event.content.flatMap((block, index) =>
    toAsset(block, `${eventId}:media:${index}`, { sourceToolCallId: event.toolCallId }),
  );
}
