import { CodedError } from '#shared/errors.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';

/** The variable that points the agent at a model gateway of the user's choice. */
export const ROZEDEV_SERVER_ENDPOINT_ENV_KEY = 'ROZEDEV_SERVER_ENDPOINT';

export class ModelGatewayConfigurationError extends CodedError {
  constructor(message: string, { cause }: { cause: unknown }) {
    const code = 'MODEL_GATEWAY_ADDRESS_INVALID';
    super(code, { message, details: { kind: 'model', reason: code }, cause });
  }
}

/**
 * Returns the gateway origin that the user names, if any. Throws on an invalid address rather than fall back to
 * another gateway.
 */
export function readExplicitEndpoint(endpoint: string | undefined): string | undefined {
  if (!endpoint?.trim()) return undefined;
  const origin = normalizeHttpsOrigin(endpoint);
  if (origin) return origin;
  throw new ModelGatewayConfigurationError(
    'Explicit direct model gateway environment is incomplete or invalid',
    { cause: new Error(`${ROZEDEV_SERVER_ENDPOINT_ENV_KEY} must be an HTTPS origin`) },
  );
}
