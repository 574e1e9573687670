import type { TokenSource } from '#main/auth/api/api-session.ts';
import type { AuthRuntimeContextSnapshot, SignedInAccount } from '#main/auth/signed-in-account.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import type { ApiResponse } from '#main/lib/config/product-api/send-request.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';

export type UpdateAuthManager = TokenSource &
  Pick<SignedInAccount, 'getAuthRuntimeLaunchContextSnapshot' | 'matchesAuthRuntimeIdentity'>;

/** What a check was started for. An answer counts only as long as it holds. */
export interface RequestBinding {
  auth: AuthRuntimeContextSnapshot;
  profileGeneration: number;
  apiOrigin: string | undefined;
}

export interface BizRequestBinding extends RequestBinding {
  profileId: string;
  releaseLine: string;
}

type Profile = Pick<typeof AppProfile, 'id' | 'updateReleaseLine'>;

export interface UpdateRequestParams {
  /** Sends the request with the access token and returns the response, whatever its status. */
  send: (token: string) => Promise<Pick<ApiResponse, 'status' | 'data'>>;
  /** Defaults to `isRequestBindingCurrent`. */
  isBindingCurrent?: () => boolean;
}

export type UpdateRequestResult =
  | { kind: 'answer'; answer: Record<string, unknown> }
  /** `message` is the reason or the error. */
  | { kind: 'unavailable' | 'rejected'; message: string };

interface RequestFacts {
  currentVersion: string;
  platform: string;
  arch: string;
  /** The last plan revision that this installation has applied. */
  appliedPlanRevision?: string;
}

interface BizRequestFacts extends RequestFacts {
  releaseLine: string;
  installType: string;
  /** True if the source offers installers that the user runs. */
  isDedicated?: boolean;
}

interface CentralRequestFacts extends RequestFacts {
  appName: string;
  channel: string;
  deviceId: string;
  orgId?: string | null;
  userId?: string | null;
}

export const BIZ_SCHEMA_VERSION = 2;
const standardCapabilities = {
  package_kinds: ['full', 'delta'],
  upgrade_flow_ids: ['native'],
  checksums: ['sha512'],
  rollback: true,
};

export function buildRequestBody(facts: BizRequestFacts, schemaVersion: number) {
  const { currentVersion, platform, arch, appliedPlanRevision } = facts;
  return {
    current_version: currentVersion,
    platform,
    arch,
    ...(appliedPlanRevision && { applied_plan_revision: appliedPlanRevision }),
    ...(schemaVersion === BIZ_SCHEMA_VERSION && {
      schema_version: BIZ_SCHEMA_VERSION,
      release_line: facts.releaseLine,
      install_type: facts.installType,
      capabilities: {
        ...standardCapabilities,
        ...(facts.isDedicated && {
          package_kinds: ['full', 'installer'],
          upgrade_flow_ids: ['dedicated'],
        }),
      },
    }),
  };
}

export function buildCentralRequestBody(facts: CentralRequestFacts) {
  const { currentVersion, platform, arch, appliedPlanRevision } = facts;
  return {
    current_version: currentVersion,
    platform,
    arch,
    appInfo: { name: facts.appName, version: currentVersion, arch, channel: facts.channel },
    osInfo: { platform },
    hardwareInfo: { deviceId: facts.deviceId },
    userInfo: { orgId: facts.orgId ?? '', userId: facts.userId ?? '' },
    ext: {},
    ...(appliedPlanRevision && { applied_plan_revision: appliedPlanRevision }),
  };
}

/** Returns undefined if nobody is signed in. */
export function captureRequestBinding(
  authManager: UpdateAuthManager,
  readApiOrigin = readOpenApiOrigin,
): RequestBinding | undefined {
  const auth = authManager.getAuthRuntimeLaunchContextSnapshot();
  if (!auth) return undefined;
  return { auth, profileGeneration: auth.profileGeneration, apiOrigin: readApiOrigin() };
}

export function isRequestBindingCurrent(
  authManager: UpdateAuthManager,
  { auth, profileGeneration, apiOrigin }: RequestBinding,
  readApiOrigin = readOpenApiOrigin,
): boolean {
  const current = authManager.getAuthRuntimeLaunchContextSnapshot();
  return (
    current !== null &&
    authManager.matchesAuthRuntimeIdentity(auth) &&
    current.authContextGeneration === auth.authContextGeneration &&
    current.accountId === auth.accountId &&
    current.orgId === auth.orgId &&
    current.profileGeneration === profileGeneration &&
    readApiOrigin() === apiOrigin
  );
}

export function isBizRequestBindingCurrent(
  authManager: UpdateAuthManager,
  binding: BizRequestBinding,
  profile: Profile = AppProfile,
  readApiOrigin = readOpenApiOrigin,
): boolean {
  return (
    isRequestBindingCurrent(authManager, binding, readApiOrigin) &&
    profile.id === binding.profileId &&
    profile.updateReleaseLine === binding.releaseLine
  );
}

/** Sends a check, and once more with a new token if the service rejects the first. Never rejects. */
export async function requestWithAuthRecovery(
  { send, isBindingCurrent }: UpdateRequestParams,
  authManager: UpdateAuthManager,
  binding: RequestBinding,
): Promise<UpdateRequestResult> {
  const isCurrent = isBindingCurrent ?? (() => isRequestBindingCurrent(authManager, binding));
  const scopeChanged = { kind: 'unavailable', message: 'identity_scope_changed' } as const;
  const unauthenticated = { kind: 'unavailable', message: 'authentication_failed' } as const;
  const getToken = async (read: () => Promise<string | null>) => read().catch(() => null);

  let token = await getToken(() => authManager.ensureFreshAccessToken({}));
  for (const isRetry of [false, true]) {
    if (!isCurrent()) return scopeChanged;
    if (!token) return unauthenticated;
    const sent = token;
    const outcome = await attempt(() => send(sent));
    if (!isCurrent()) return scopeChanged;
    if (outcome.status !== 401 || isRetry) return outcome.result;
    token = await getToken(() =>
      authManager.recoverAccessTokenFromUnauthorized({
        rejectedToken: sent,
        expectedSessionGeneration: binding.auth.authContextGeneration,
        expectedIdentityVersion: binding.auth.identityVersion,
      }),
    );
  }
  return unauthenticated;
}

async function attempt(
  send: () => ReturnType<UpdateRequestParams['send']>,
): Promise<{ status?: number; result: UpdateRequestResult }> {
  try {
    const { status, data } = await send();
    if (status >= 200 && status < 300) {
      const result: UpdateRequestResult = isRecord(data)
        ? { kind: 'answer', answer: data }
        : { kind: 'rejected', message: 'The answer is no JSON object' };
      return { status, result };
    }
    const isTransient = status >= 500 || status === 408 || status === 429;
    const reason = isRecord(data) ? toTrimmedText(data.error) : '';
    const message = `HTTP ${status} ${reason}`.trim();
    return { status, result: { kind: isTransient ? 'unavailable' : 'rejected', message } };
  } catch (error) {
    return { result: { kind: 'unavailable', message: errorMessage(error) } };
  }
}

function readOpenApiOrigin(): string | undefined {
  return normalizeHttpsOrigin(getServiceEndpoints().getOpenApiBaseOverride());
}
