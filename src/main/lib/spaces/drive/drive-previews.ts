import { randomBytes } from 'node:crypto';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { assertServiceUrl } from '#shared/spaces/service-url.ts';
import type { SpacePreview } from '#shared/spaces/transfers.ts';
import { resolveSpacePreview, type UsablePreview, usableDrivePreview } from './preview-kinds.ts';
import type { SpaceDrive } from './space-drive.ts';

/** The scheme of the addresses from which windows load files of spaces. */
export const SPACE_FILE_SCHEME = 'space-file';

/** What the browser shows by itself. Viewers open all else from a local copy. */
const servedKinds = new Set(['image', 'audio', 'video', 'pdf']);
const servedTypes = /^(?:image|audio|video)\/[\w.+-]+$|^application\/pdf$/;
const passedHeaders = ['content-length', 'content-range', 'accept-ranges'];

interface Deps {
  drive: SpaceDrive;
  /** Throws unless the context's account is signed in. */
  assertDriveContext: (context: SpaceDriveContext) => void;
  fetch: NetworkFetch;
}

/** Lets one document load one version of a file. */
interface Grant {
  context: SpaceDriveContext;
  entryId: string;
  identity: LocalIdentityScope;
  /** The id of the document that may show the file. */
  owner: string;
  /** How many views of that document show it. */
  references: number;
  version: string;
  source: { url: string; type: string; expiresAt: number };
}

/** Serves files of spaces to the windows that show them. */
export class DrivePreviews {
  readonly #deps: Deps;
  readonly #grants = new Map<string, Grant>();
  /** Ends the subscription to each document that has grants. */
  readonly #owners = new Map<string, Dispose>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Describes how to show a file, with an address if the calling document can load it by itself. A second view of the same
   * version gets the same address.
   */
  async open(
    context: SpaceDriveContext,
    entryId: string,
    caller: Sender,
    signal?: AbortSignal,
  ): Promise<SpacePreview> {
    const identity = captureLocalIdentityScope(getChatIdentityScope());
    const preview = usableDrivePreview(await this.#deps.drive.preview(context, entryId, signal));
    if (!preview) throw new DriveApiError(415, 'preview_unavailable');
    signal?.throwIfAborted();
    this.#deps.assertDriveContext(context);
    const { file_name: name, size_bytes: sizeBytes, version } = preview;
    const policy = resolveSpacePreview(preview);
    const described = { ...policy, name, sizeBytes, version };
    if (!policy.isShown || !servedKinds.has(policy.kind)) return described;
    // A document that has gone can no longer revoke anything.
    if (!caller.isCurrent) throw new DriveApiError(409, 'preview_owner_gone');
    const owner = caller.documentId;
    const source = readSource(preview);
    const key = this.#findKey({ context, entryId, version, owner });
    const known = key && this.#grants.get(key);
    if (known) {
      known.references += 1;
      known.source = source;
      return { ...described, address: toAddress(key, name) };
    }
    const host = randomBytes(16).toString('hex');
    this.#grants.set(host, { context, entryId, identity, owner, references: 1, version, source });
    this.#watchOwner(caller);
    return { ...described, address: toAddress(host, name) };
  }

  /** Ends one view's use of an address. Ignores an address of another space or account. */
  revokeSpacePreview(address: string, context: SpaceDriveContext): void {
    const url = URL.parse(address);
    const grant = url?.protocol === `${SPACE_FILE_SCHEME}:` && this.#grants.get(url.host);
    if (!grant || !isSameContext(grant.context, context)) return;
    this.#deps.assertDriveContext(context);
    assertLocalIdentityScope(grant.identity);
    grant.references -= 1;
    if (grant.references === 0) this.#grants.delete(url.host);
  }

  /** Ends all grants of a space that the user has left. */
  revokeSpace(spaceId: string): void {
    this.#revokeWhere(({ context }) => context.spaceId === spaceId);
  }

  /** Ends all grants, because their account has left. */
  dispose(): void {
    this.#grants.clear();
    for (const stopWatching of this.#owners.values()) stopWatching();
    this.#owners.clear();
  }

  async serve(request: Request): Promise<Response> {
    const grant = this.#grants.get(new URL(request.url).host);
    if (!grant) return new Response(null, { status: 404 });
    try {
      const scope = captureLocalIdentityScope(grant.identity);
      return await runWithChatIdentityScope(scope, () => this.#load(grant, request));
    } catch {
      return new Response(null, { status: 403 });
    }
  }

  async #load(grant: Grant, request: Request): Promise<Response> {
    const { drive, assertDriveContext, fetch } = this.#deps;
    const { context, entryId, version } = grant;
    assertDriveContext(context);
    if (grant.source.expiresAt <= Date.now()) {
      const preview = usableDrivePreview(await drive.preview(context, entryId));
      // Parts of two versions do not make a file.
      if (preview?.version !== version) return new Response(null, { status: 410 });
      grant.source = readSource(preview);
    }
    const { url, type } = grant.source;
    const range = request.headers.get('range');
    const response = await fetch(url, {
      // The length of a compressed answer would not be that of the file.
      headers: { 'accept-encoding': 'identity', ...(range && { range }) },
      redirect: 'error',
      signal: request.signal,
    });
    assertDriveContext(context);
    if (!response.ok) {
      await response.body?.cancel();
      return new Response(null, { status: response.status });
    }
    const headers = new Headers({
      'content-type': type,
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
      // An SVG file that is opened as a document could otherwise run scripts.
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
    });
    for (const name of passedHeaders) {
      const value = response.headers.get(name);
      if (value !== null) headers.set(name, value);
    }
    return new Response(response.body, { status: response.status, headers });
  }

  #findKey(wanted: Pick<Grant, 'context' | 'entryId' | 'version' | 'owner'>): string | undefined {
    for (const [key, { context, entryId, version, owner }] of this.#grants) {
      const isSameFile = entryId === wanted.entryId && version === wanted.version;
      if (isSameFile && owner === wanted.owner && isSameContext(context, wanted.context))
        return key;
    }
    return undefined;
  }

  /** Ends a document's grants when it unloads: by navigation, by a crash or with its window. */
  #watchOwner({ page, documentId }: Sender): void {
    if (this.#owners.has(documentId)) return;
    const stopWatching = page.onUnloaded((unloaded) => {
      if (unloaded.documentId !== documentId) return;
      stopWatching();
      this.#owners.delete(documentId);
      this.#revokeWhere(({ owner }) => owner === documentId);
    });
    this.#owners.set(documentId, stopWatching);
  }

  #revokeWhere(isRevoked: (grant: Grant) => boolean): void {
    for (const [key, grant] of this.#grants) if (isRevoked(grant)) this.#grants.delete(key);
  }
}

function readSource({ url = '', url_expires_in: seconds = 0, mime_type: type }: UsablePreview) {
  assertServiceUrl(url);
  if (!servedTypes.test(type)) throw new DriveApiError(415, 'preview_unavailable');
  return { url, type, expiresAt: Date.now() + seconds * 1000 };
}

function toAddress(host: string, name: string): string {
  return `${SPACE_FILE_SCHEME}://${host}/${encodeURIComponent(name)}`;
}

function isSameContext(first: SpaceDriveContext, second: SpaceDriveContext): boolean {
  return (
    first.spaceId === second.spaceId &&
    first.collection === second.collection &&
    first.scope.userId === second.scope.userId &&
    first.scope.orgId === second.scope.orgId
  );
}
