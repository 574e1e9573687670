import * as z from 'zod';
import {
  artifactRef,
  type ArtifactItem,
  type ArtifactReference,
} from '#shared/artifact-space/records.ts';
import { isSafeArtifactLinkUrl } from '#shared/messages/safe-link.ts';
import { ArtifactApiError } from '../artifact-api-error.ts';
import type { CloudAccess } from './artifact-client.ts';

const shareSchema = z.object({
  id: z.string(),
  state: z.string(),
  url: z.string().refine(isSafeArtifactLinkUrl),
});
const shareStateSchema = z.object({
  available_visibilities: z.array(z.string()),
  can_manage_scope: z.boolean(),
  special_permissions_supported: z.boolean(),
  special_permission: z.boolean(),
  share: shareSchema.nullish(),
});

export interface ShareDetails {
  resource: ArtifactReference;
  scopeKind: 'link' | 'file' | 'document';
  availableVisibilities: string[];
  canManageScope: boolean;
  specialPermissionsSupported: boolean;
  specialPermission: boolean;
  reason?: 'page' | 'external';
  managementUrl?: string;
  share?: z.infer<typeof shareSchema> & { scopeEditable: boolean };
}

interface Deps extends CloudAccess {
  detail: (reference: ArtifactReference) => Promise<ArtifactItem>;
  /** Returns whether the account may share with people outside its organisation. */
  artifactSharePublicVisibility: () => boolean;
}

/** Describes how a cloud artifact is shared. */
export class ArtifactSharing {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async details(reference: ArtifactReference): Promise<ShareDetails> {
    const { scope, item } = await this.#read(reference);
    const isDocument = isDocumentShare(item);
    if (!isDocument && item.resourceType !== 'duxo_file') return describeLink(item);
    const path = item.previewPath ?? item.drivePath;
    if (!isDocument && !path) throw new ArtifactApiError(403, 'SHARE_NOT_ALLOWED');
    const query = isDocument ? { document_id: item.resourceId } : { path };
    const state = await this.#deps
      .client(scope)
      .callStore('GET', '/shares', shareStateSchema, { query });
    const mayBePublic = this.#deps.artifactSharePublicVisibility();
    return {
      resource: artifactRef(item),
      scopeKind: isDocument ? 'document' : 'file',
      availableVisibilities: state.available_visibilities.filter(
        (visibility) => mayBePublic || visibility !== 'public',
      ),
      canManageScope: state.can_manage_scope,
      specialPermissionsSupported: state.special_permissions_supported,
      specialPermission: state.special_permission,
      managementUrl: item.targetUrl,
      ...(state.share && { share: { ...state.share, scopeEditable: state.can_manage_scope } }),
    };
  }

  /** Returns the store's path and id of a file whose sharing can be managed. */
  async target(reference: ArtifactReference): Promise<{ path: string; fileId: string }> {
    const { item } = await this.#read(reference);
    const path = item.previewPath ?? item.drivePath;
    if (item.resourceType !== 'duxo_file' || !path)
      throw new ArtifactApiError(403, 'SHARE_MANAGEMENT_UNSUPPORTED');
    return { path, fileId: item.resourceId };
  }

  async #read(reference: ArtifactReference) {
    assertCloudShare(reference);
    const scope = this.#deps.capture();
    const item = await this.#deps.detail(reference);
    scope.assertCurrent();
    return { scope, item };
  }
}

function assertCloudShare({ resourceType }: ArtifactReference): void {
  if (resourceType === 'local_file') throw new ArtifactApiError(403, 'SHARE_NOT_ALLOWED');
}

function isDocumentShare({ resourceType }: ArtifactReference): boolean {
  return resourceType === 'tamblo_doc';
}

function artifactShareSourceUrl(url: string | undefined): string | undefined {
  return isSafeArtifactLinkUrl(url) ? url : undefined;
}

function describeLink(item: ArtifactItem): ShareDetails {
  const isPage = item.resourceType === 'page_app';
  const pageUrl =
    (item.pageState?.state ?? item.pageState?.status) === 'deployed' ? item.shareUrl : undefined;
  const url = artifactShareSourceUrl(isPage ? pageUrl : item.targetUrl);
  return {
    resource: artifactRef(item),
    scopeKind: 'link',
    availableVisibilities: [],
    canManageScope: false,
    specialPermissionsSupported: false,
    specialPermission: true,
    reason: isPage ? 'page' : 'external',
    managementUrl: item.targetUrl ?? item.shareUrl,
    ...(url && { share: { id: item.resourceId, state: 'active', url, scopeEditable: false } }),
  };
}
