import { isDeepStrictEqual } from 'node:util';
import { fixedToken, NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { ArtifactApiError } from '#main/lib/artifact-space/artifact-api-error.ts';
import { ArtifactClient } from '#main/lib/artifact-space/cloud/artifact-client.ts';
import { Lease } from '#main/lib/system/lease.ts';
import { cloudAttachmentSelectionReasonSchema } from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { CloudContext } from '../connection/cloud-context.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';

export interface CloudFileConfiguration {
  apiBaseUrl: string;
  /** The first folder of the files that tasks write. */
  agentId: string;
  /** The computer that runs the tasks, unless the cloud does. */
  deviceId?: string;
}

interface Deps {
  context: Pick<CloudContext, 'acquireCredential' | 'canUseCloudFiles' | 'isCurrent'>;
  configuration: () => CloudFileConfiguration | undefined;
  fetch: typeof globalThis.fetch;
}

export interface CloudFileOperation {
  scope: CloudScope;
  /** Ends when the caller no longer wants the result. */
  lease?: Lease;
}

/** Enough for one chunk on a slow connection. */
const timeoutMs = 120_000;

const codesByStatus: Partial<Record<number, CloudTaskErrorCode>> = {
  401: 'AUTH_REQUIRED',
  403: 'FORBIDDEN',
  404: 'NOT_FOUND',
  413: 'ARTIFACT_TOO_LARGE',
  507: 'QUOTA_EXCEEDED',
};

/** Calls the file store for one scope, each time with a fresh credential. */
export class CloudFileAccess {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws `CAPABILITY_UNAVAILABLE` if cloud tasks are not configured. */
  get configuration(): CloudFileConfiguration {
    const configuration = this.#deps.configuration();
    if (!configuration) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
    return configuration;
  }

  assertScope(scope: CloudScope): void {
    if (!this.#deps.context.canUseCloudFiles(scope)) throw new CloudTaskError('STALE_CONTEXT');
  }

  /**
   * Runs a call and returns its result. Throws `STALE_CONTEXT` if the identity, the configuration or the caller has
   * changed meanwhile. Every other failure is a `CloudTaskError` too.
   */
  async run<Result>(
    { scope, lease = new Lease() }: CloudFileOperation,
    call: (client: ArtifactClient) => Promise<Result>,
  ): Promise<Result> {
    const { context, fetch } = this.#deps;
    const { configuration } = this;
    const { signal } = lease;
    const credential = await lease.wait(context.acquireCredential(scope, signal));
    if (credential.kind !== 'ready')
      throw new CloudTaskError(
        credential.kind === 'error' ? credential.code : 'NETWORK_UNAVAILABLE',
      );
    const { token, identityKey } = credential.lease;
    const current = lease.with({
      assertCurrent: () => {
        const isSame = isDeepStrictEqual(configuration, this.#deps.configuration());
        if (!isSame || !context.isCurrent(credential.lease))
          throw new CloudTaskError('STALE_CONTEXT');
      },
    });
    const { appModeId } = AppProfile;
    const client = new ArtifactClient(
      {
        key: JSON.stringify(scope),
        identityKey,
        userId: '',
        orgId: '',
        appModeId,
        baseUrl: `${configuration.apiBaseUrl}/api`,
        assertCurrent: current.assertCurrent,
      },
      {
        signal,
        timeoutMs,
        createSession: (config) =>
          new NuvikWorkApiSession({
            config,
            fetchImpl: fetch,
            resolveAuthManager: () => fixedToken(token),
          }),
      },
    );
    try {
      return await current.wait(call(client));
    } catch (error) {
      throw toCloudFileError(error);
    }
  }

  /** Fetches an address that the store has signed. */
  async fetchContent(url: string, signal?: AbortSignal): Promise<Response> {
    const response = await this.#deps.fetch(url, { signal, redirect: 'error' }).catch(() => {
      throw new CloudTaskError(signal?.aborted ? 'STALE_CONTEXT' : 'NETWORK_UNAVAILABLE');
    });
    if (response.ok) return response;
    await response.body?.cancel();
    throw new CloudTaskError(codesByStatus[response.status] ?? 'NETWORK_UNAVAILABLE');
  }
}

/** Keeps the store's own error as the cause, because an upload decides by it how to go on. */
function toCloudFileError(error: unknown): Error {
  if (error instanceof CloudTaskError) return error;
  const code = codeOf(error);
  return Object.assign(new CloudTaskError(code), { cause: error });
}

function codeOf(error: unknown): CloudTaskErrorCode {
  if (error instanceof LocalIdentityError) return 'STALE_CONTEXT';
  if (hasErrorCode(error, 'API_UNREACHABLE')) return 'NETWORK_UNAVAILABLE';
  if (hasErrorCode(error, 'UNAUTHORIZED')) return 'AUTH_REQUIRED';
  if (!(error instanceof ArtifactApiError)) return 'PROTOCOL_UNSUPPORTED';
  if (errorCode(error) === 'FILE_NOT_FOUND') return 'ARTIFACT_DELETED';
  const known = codesByStatus[error.status];
  if (known) return known;
  const isTransient = [408, 429].includes(error.status) || error.status >= 500;
  return isTransient && errorCode(error) !== 'INVALID_RESPONSE'
    ? 'NETWORK_UNAVAILABLE'
    : 'PROTOCOL_UNSUPPORTED';
}

/** Returns what a log may tell about a failure. */
export function cloudFileErrorDetails(error: unknown): Record<string, string | number | undefined> {
  const reason =
    error instanceof CloudTaskError && error.trpcDetails.cloudAttachmentSelectionReason;
  const selection = cloudAttachmentSelectionReasonSchema.safeParse(reason).data;
  const { cause = error } = error instanceof CloudTaskError ? error : {};
  return {
    selectionReason: selection,
    errorCode: /^[A-Z\d_]{1,64}$/.exec(errorCode(error) ?? '')?.[0],
    httpStatus: cause instanceof ArtifactApiError ? cause.status : undefined,
    reason: describeReason(selection, cause),
  };
}

function describeReason(selection: string | undefined, cause: unknown): string {
  if (selection === 'file-changed') return 'local_file_changed';
  if (hasErrorCode(cause, 'INVALID_RESPONSE')) return 'response_schema_mismatch';
  return cause instanceof ArtifactApiError ? 'http_request_failed' : 'operation_failed';
}
