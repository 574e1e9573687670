import type { ErrorDetails } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { normalizeHttpsOrigin } from '#shared/profile/urls.ts';
import { readOptionalCaCertFile } from './certificates.ts';

/** Names the variable with which a user leads the agent to a model gateway of their own. */
export const ROZEDEV_SERVER_ENDPOINT_ENV_KEY = 'ROZEDEV_SERVER_ENDPOINT';

export class ModelGatewayConfigurationError extends Error {
  override readonly name = 'ModelGatewayConfigurationError';
  readonly trpcDetails: ErrorDetails = { kind: 'model', reason: 'MODEL_GATEWAY_ADDRESS_INVALID' };
}

/**
 * The gateway that the user names, if any. An address that is no good throws: the agent must not go to
 * another gateway than the one asked for.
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

/** What the agent's environment gets when the user names a gateway; undefined when there is none to follow. */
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
    // Emptied rather than left out, or the program would inherit the rejected file.
    set.NODE_EXTRA_CA_CERTS = (await readOptionalCaCertFile(certificates, log))?.filePath ?? '';
  }
  return { set, diagnostics: { source: 'explicitEnv' as const, sessionOrigin } };
}
