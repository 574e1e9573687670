import type { AuthErrorCode } from './auth-error.ts';
import type { LocalIdentityErrorCode } from './identity/errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    auth:
      | AuthErrorCode
      | LocalIdentityErrorCode
      | 'ACCOUNT_CHANGED'
      | 'ACCOUNT_UNAVAILABLE'
      | 'API_HTTP_ERROR'
      | 'API_UNREACHABLE'
      | 'IDENTITY_SWITCH_TASKS_RUNNING'
      | 'LOGIN_METHOD_NOT_ALLOWED'
      | 'PREMIUM_ACCOUNT_BASE_MISSING'
      | 'PREMIUM_ORGANIZATION_UNKNOWN'
      | 'QUOTA_CYCLE_UNAVAILABLE'
      | 'STALE_CONTEXT'
      | 'TOKEN_PLAN_REFUSED'
      | 'API_RESPONSE_INVALID'
      | 'LOCAL_IDENTITY_PHASE_RESTRICTED'
      | 'IDENTITY_MIGRATION_BARRIER_REQUIRED';
  }
}
