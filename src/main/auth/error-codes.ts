import type { AuthErrorCode } from './auth-error.ts';
import type { LocalIdentityErrorCode } from './identity/errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    auth:
      | AuthErrorCode
      | LocalIdentityErrorCode
      | 'API_HTTP_ERROR'
      | 'API_RESPONSE_INVALID'
      | 'LOCAL_IDENTITY_PHASE_RESTRICTED'
      | 'IDENTITY_MIGRATION_BARRIER_REQUIRED';
  }
}
