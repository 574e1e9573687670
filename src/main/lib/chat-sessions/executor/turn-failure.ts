import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { t } from '#main/lib/desktop/language.ts';
import { classifyNetworkError } from '#main/lib/network/network-error.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { type FailureKind, failureKindSchema } from '#shared/messages/api-error.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { toApiError } from '../sdk-events/api-error.ts';

/** By the codes with which a turn can fail before the model is asked. */
const kindsByCode: Record<string, FailureKind> = {
  UNAUTHORIZED: 'authentication-required',
  WORKING_DIRECTORY_MISSING: 'folder-missing',
  model_catalog_unavailable: 'model-unavailable',
  model_catalog_schema_invalid: 'model-unavailable',
  model_route_missing: 'model-not-found',
  model_route_protocol_unsupported: 'model-not-found',
  model_route_limits_incomplete: 'model-not-found',
  model_route_catalog_scope_mismatch: 'model-not-found',
};

/** Why the agent of a turn did not start, or broke down. */
export function describeTurnFailure(error: unknown): SessionEvent {
  const { code = '', trpcDetails: details } = error instanceof CodedError ? error : {};
  if (code === 'PROMPT_REFUSED') {
    const reason = details?.reason ?? '';
    return { type: 'error', errorText: t('permissions.promptRefused', { reason }).trim() };
  }
  // The agent SDK names the failures of the model like we do.
  const ofModel =
    code === 'MODEL_REQUEST_FAILED' && failureKindSchema.safeParse(details?.kind).data;
  const ofNetwork = classifyNetworkError(error).type === 'unknown' ? 'unknown' : 'network';
  const ofSignIn = error instanceof LocalIdentityError && 'authentication-required';
  return toApiError({
    kind: ofModel || ofSignIn || (kindsByCode[code] ?? ofNetwork),
    message: (ofModel && details?.reason) || errorMessage(error),
  });
}
