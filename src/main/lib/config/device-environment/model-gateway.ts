import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';
import { readOptionalCaCertFile } from './certificates.ts';

/** The variable that points the agent at a model gateway of the user's choice. */
export const ROZEDEV_SERVER_ENDPOINT_ENV_KEY = 'ROZEDEV_SERVER_ENDPOINT';

/** The variables of the private-network gateway route. An explicit endpoint wins, so they are removed. */
const VPC_ENV_KEYS = ['ROZEDEV_VPC_ENDPOINT', 'ROZEDEV_VPC_REGION'] as const;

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

/** Returns the variables to set and unset for the agent when the user names a gateway, else undefined. */
export async function resolveExplicitEnv(
  environment: Readonly<Record<string, string | undefined>>,
  sessionOrigin: string | undefined,
  log: CategoryLogger,
) {
  const origin = readExplicitEndpoint(environment[ROZEDEV_SERVER_ENDPOINT_ENV_KEY]);
  if (!origin) return undefined;
  const set: Record<string, string> = { [ROZEDEV_SERVER_ENDPOINT_ENV_KEY]: origin };
  const certificates = environment.NODE_EXTRA_CA_CERTS;
  if (certificates) {
    // A rejected file gives an empty value, because the child process would otherwise inherit it.
    set.NODE_EXTRA_CA_CERTS = (await readOptionalCaCertFile(certificates, log))?.filePath ?? '';
  }
  return {
    set,
    unset: VPC_ENV_KEYS,
    diagnostics: { source: 'explicitEnv' as const, sessionOrigin },
  };
}
