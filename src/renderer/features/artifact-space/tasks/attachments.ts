import type { Attachment } from '#renderer/platform/composer/draft.ts';
import { type ArtifactItem, artifactRef, isFileArtifact } from '#shared/artifact-space/records.ts';
import type { ExternalArtifactReference } from '#shared/artifacts/external-references.ts';
import { CodedError } from '#shared/errors.ts';
import { renderPageContextBlock } from '#shared/messages/page-context.ts';
import type { ArtifactSpaceAPI } from '../page/space-api.ts';

export class ArtifactChatError extends CodedError {
  constructor() {
    super('source-unavailable');
  }
}

function externalArtifactReferenceFromArtifact(
  artifact: ArtifactItem,
): ExternalArtifactReference | undefined {
  const { targetUrl, sourceResourceId, externalOrgId } = artifact;
  return targetUrl
    ? { ...artifactRef(artifact), sourceResourceId, externalOrgId, targetUrl }
    : undefined;
}

/** Returns the artifact's reference if it may be attached and is still the one that the user selected. */
export function checkedExternalArtifactReference(
  artifact: ArtifactItem,
  expected: ExternalArtifactReference | undefined,
): ExternalArtifactReference {
  const reference = externalArtifactReferenceFromArtifact(artifact);
  const fields = [
    'resourceType',
    'resourceId',
    'sourceResourceId',
    'externalOrgId',
    'targetUrl',
  ] as const;
  if (
    !artifact.capabilities.can_attach_to_chat ||
    !reference ||
    fields.some((field) => reference[field] !== expected?.[field])
  ) {
    throw new ArtifactChatError();
  }
  return reference;
}

/** Reads the artifact again and returns it as an attachment. A cloud file is downloaded first. */
export async function resolveAttachment(
  procedures: ArtifactSpaceAPI['procedures'],
  selected: ArtifactItem,
): Promise<Attachment> {
  const item = await procedures.detail.query(artifactRef(selected));
  const { id, name, mimeType: mediaType, size, resourceId } = item;
  if (!isFileArtifact(item)) {
    const reference = checkedExternalArtifactReference(
      item,
      externalArtifactReferenceFromArtifact(selected),
    );
    const text = renderPageContextBlock([reference]);
    return { id, name, mediaType: 'text/plain', size: text.length, text };
  }
  const path =
    item.localPath ??
    (await procedures.cacheFile.mutate({ resourceId, purpose: 'attachment' })).filePath;
  return { id, name, mediaType, size, path, isOwnFile: item.localPath !== undefined };
}
