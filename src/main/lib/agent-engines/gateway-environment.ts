import type { AccessTokens } from '#main/auth/access-tokens.ts';
import type { RunShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface GatewayEnvironmentDeps {
  resolveBaseUrl: () => string;
  /** Gives out tokens that soon expire, however the account has signed in. */
  tokens: Pick<AccessTokens, 'ensureFreshAccessToken'>;
  log: CategoryLogger;
}

type GatewayEnvironment = Record<'NUVIKWORK_BASE_URL' | 'NUVIKWORK_TOKEN', string>;

/** With these the programs of skills and plugins ask the product's services as the signed-in account. */
export async function buildNuvikWorkGatewayEnv(
  deps: GatewayEnvironmentDeps,
): Promise<GatewayEnvironment> {
  const { resolveBaseUrl, tokens, log } = deps;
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
    const env = { ...request.env, ...environment };
    if (!token) return run({ ...request, env });
    // Output comes in pieces, and the token may be in two of them.
    let held = '';
    try {
      return await run({
        ...request,
        env,
        onOutput(piece) {
          const text = (held + piece).replaceAll(token, '$NUVIKWORK_TOKEN');
          const end = text.length - lengthOfBeginning(token, text);
          held = text.slice(end);
          request.onOutput(text.slice(0, end));
        },
      });
    } finally {
      request.onOutput(held);
    }
  };
}

/** How much of the secret the text ends with. */
function lengthOfBeginning(secret: string, text: string): number {
  let length = Math.min(secret.length - 1, text.length);
  while (!text.endsWith(secret.slice(0, length))) length--;
  return length;
}
