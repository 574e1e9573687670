import type { AccessTokens } from '#main/auth/access-tokens.ts';
import type { RunShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface GatewayEnvironmentParts {
  resolveBaseUrl: () => string;
  /** Gives out tokens that soon expire, however the account has signed in. */
  tokens: Pick<AccessTokens, 'ensureFreshAccessToken'>;
  log: CategoryLogger;
}

type GatewayEnvironment = Record<'NUVIKWORK_BASE_URL' | 'NUVIKWORK_TOKEN', string>;

/** With these the programs of skills and plugins ask the product's services as the signed-in account. */
export async function buildNuvikWorkGatewayEnv(
  parts: GatewayEnvironmentParts,
): Promise<GatewayEnvironment> {
  const { resolveBaseUrl, tokens, log } = parts;
  const baseUrl = resolveBaseUrl();
  const token = await tokens.ensureFreshAccessToken().catch((error: unknown) => {
    log.warn('No token for the SDK runtime', { error: errorMessage(error) });
  });
  const facts = { baseUrl, hasToken: Boolean(token) };
  log.debug('Resolved NuvikWork gateway env for SDK runtime', facts);
  return { NUVIKWORK_BASE_URL: baseUrl, NUVIKWORK_TOKEN: token ?? '' };
}

/** Every command gets a fresh token. What it prints reaches the model without it. */
export function withGatewayEnvironment(
  run: RunShellCommand,
  buildEnvironment: () => Promise<GatewayEnvironment>,
): RunShellCommand {
  return async (request) => {
    const environment = await buildEnvironment();
    const { NUVIKWORK_TOKEN: token } = environment;
    return run({
      ...request,
      env: { ...request.env, ...environment },
      onOutput: (text) =>
        request.onOutput(token ? text.replaceAll(token, '$NUVIKWORK_TOKEN') : text),
    });
  };
}
