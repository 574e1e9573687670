import {
  type AuthorizationServerMetadata,
  validateAuthorizationResponseIssuer,
} from '@modelcontextprotocol/client';
import { CodedError } from '#shared/errors.ts';

/** Returns the authorisation code. Throws if the sign-in was refused, or if another server has answered. */
export function readCode(
  answer: URLSearchParams,
  metadata: AuthorizationServerMetadata | undefined,
): string {
  validateAuthorizationResponseIssuer({
    iss: answer.get('iss') ?? undefined,
    // A connector gateway hides the issuer of the provider behind it.
    expectedIssuer: metadata?.issuer || undefined,
    issParameterSupported: metadata?.authorization_response_iss_parameter_supported === true,
  });
  const code = answer.get('code');
  if (code) return code;
  const reason = answer.get('error_description') ?? answer.get('error') ?? 'no code was returned';
  throw new CodedError('MCP_OAUTH_DENIED', { message: `Authorization was refused: ${reason}` });
}
