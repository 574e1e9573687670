import { compatibilityReasons } from './compatibility.ts';
import * as z from 'zod';
import type { AuthorizationDiagnostic } from '../rpc/authorization-diagnostic.ts';

/** The platform's id of an application. Its package has another one. */
export const openPlatformAppIdSchema = z.string().regex(/^[\dA-Za-z][\w.-]{0,254}$/);

const appsPath = '/open-platform/v1/apps/';

/** The paths of the platform's API, below its web origin. */
export const openPlatformPaths = {
  app: (appId: string) => appsPath + appId,
  package: (appId: string) => `${appsPath}${appId}/package`,
  authorization: (appId: string) => `${appsPath}${appId}/authorization`,
  approve: (appId: string) => `${appsPath}${appId}/authorization/approve`,
  revoke: (appId: string) => `${appsPath}${appId}/authorization/revoke`,
  launchGrant: (appId: string) => `${appsPath}${appId}/launch-grant`,
  authorizationCode: (appId: string) => `${appsPath}${appId}/authorization-code`,
};

const scopeSchema = z.object({
  scope_code: z.string().min(1),
  name: z.string().default(''),
  description: z.string().default(''),
  granted: z.boolean(),
});

/** What a user has allowed an application to do for them. */
export const appAuthorizationSchema = z.object({
  authorization_state: z.enum(['none', 'partial', 'complete']),
  /** Changes with the scopes and with each decision of the user. */
  revision: z.string().min(1),
  /** What the application asks for. */
  scopes: z.array(scopeSchema),
  /** The codes of the scopes that the platform has set up for the application. */
  configured_scopes: z.array(z.string()),
});

export type AppAuthorization = z.infer<typeof appAuthorizationSchema>;
export type AppAuthorizationScope = AppAuthorization['scopes'][number];

/** A user's decision about the authorization that they have seen. */
export const authorizationChangeSchema = z.object({
  revision: z.string().min(1),
  /** The platform carries out requests with the same id only once. */
  request_id: z.string().min(1).max(128),
});

export type AuthorizationChange = z.infer<typeof authorizationChangeSchema>;

export const openPlatformAppSchema = z.object({
  app: z.object({
    app_id: openPlatformAppIdSchema,
    /** The id that the application's package must have. */
    manifest_app_id: z.string().optional(),
    name: z.string().min(1),
    description: z.string().default(''),
    publisher: z.string().default(''),
    icon_url: z.string().optional(),
  }),
  launch: z.discriminatedUnion('mode', [
    z.object({
      mode: z.literal('package'),
      /** The content of the package's `manifest.json`. */
      manifest: z.string(),
      package_version: z.string(),
      package_sha256: z.string().regex(/^[\da-f]{64}$/),
    }),
    z.object({ mode: z.literal('web'), url: z.url() }),
  ]),
});

export type OpenPlatformApp = z.infer<typeof openPlatformAppSchema>;

export const launchGrantSchema = z.object({
  grant_id: z.string().min(1),
  expires_at: z.iso.datetime(),
});

export const authorizationCodeSchema = z.object({
  code: z.string().min(1),
  /** In seconds. */
  expires_in: z.number().positive(),
});

export type AuthorizationAction = 'approve' | 'revoke';

/** How far an operation on the authorization of an application is. */
export interface AuthorizationView {
  readonly operationId: string;
  readonly action: AuthorizationAction;
  /** "conflict" says that the authorization has changed since the user saw it. */
  readonly state: 'loading' | 'confirmation' | 'submitting' | 'succeeded' | 'failed' | 'conflict';
  readonly authorization?: AppAuthorization;
  /** Says why the operation has failed. */
  readonly error?: OpenPlatformErrorCode;
  readonly diagnostic?: AuthorizationDiagnostic;
  readonly canRetry: boolean;
  /** True if nobody knows whether the platform has carried out the user's decision. */
  readonly executionUncertain: boolean;
}

/** What installing an application would do now. */
export interface InstallDecision {
  readonly action: 'install' | 'update' | 'replace' | 'none' | 'blocked';
  /** Says why there is nothing to do, or why it cannot be done. */
  readonly reason?: OpenPlatformErrorCode;
  /** What could be done if nothing blocked it. */
  readonly availableAction?: 'install' | 'update' | 'replace';
}

export interface InstallOperation {
  readonly operationId: string;
  readonly decision: InstallDecision;
  readonly detail: OpenPlatformApp;
  readonly state:
    | 'confirm'
    /** The package declares something else than the platform has said. */
    | 'manifest_confirmation'
    | 'downloading'
    | 'installing'
    | 'succeeded'
    | 'failed';
  /** The manifest of the downloaded package, if the user has to confirm it. */
  readonly manifest?: Readonly<Record<string, unknown>>;
  readonly toolPageServers?: readonly string[];
  readonly error?: OpenPlatformErrorCode;
  readonly warnings: readonly string[];
}

/** A web application that the user has added. */
export interface WebAppRegistration {
  readonly appId: string;
  readonly name: string;
  readonly iconUrl?: string;
  readonly url: string;
  readonly revision: string;
}

export const openPlatformErrorCodes = [
  'response_too_large',
  'installation_changed',
  'app_disabled',
  'caller_changed',
  'apps_disabled',
  'confirmation_required',
  'operation_in_progress',
  'operation_expired',
  'authorization_unavailable',
  'authorization_conflict',
  'authorization_incomplete',
  'authorization_target_invalid',
  'invalid_request',
  'invalid_response',
  'replacement_confirmation_required',
  'app_busy',
  'identity_mismatch',
  'host_not_ready',
  'invalid-metadata',
  'invalid-version',
  'manifest-unsupported',
  'installation_failed',
  'installation_source_conflict',
  'already_installed',
  'app_protected',
  'package_changed',
  'package_unavailable',
  'environment_unavailable',
  'credential_unavailable',
  'platform_unavailable',
  'scope_metadata_unavailable',
  'http_error',
  // Why this version of the product cannot run an application.
  ...compatibilityReasons,
  // The platform's own codes.
  'invalid_request_body',
  'login_required',
  'access_denied',
  'app_not_found',
  'identity_unavailable',
  'storage_unavailable',
] as const;

export type OpenPlatformErrorCode = (typeof openPlatformErrorCodes)[number];

/** The warning of an uninstallation that could not withdraw the application's authorization. */
export const AUTHORIZATION_REVOCATION_PENDING = 'authorization-revocation-pending';

/** Returns whether the application asks for nothing that the user has not granted it yet. */
export function asksForNothingNew({ authorization_state, scopes }: AppAuthorization): boolean {
  return (
    authorization_state === 'complete' ||
    (authorization_state === 'partial' && scopes.every(({ granted }) => granted))
  );
}
