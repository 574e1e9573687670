import type { AccessTokens } from '#main/auth/access-tokens.ts';
import type { RunShellCommand } from '#platform/agent-sdk/tools/shell-command.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface GatewayEnvironmentDeps {
  resolveBaseUrl: () => string;
  /** Provides short-lived tokens, whichever way the user signed in. */
  tokens: Pick<AccessTokens, 'ensureFreshAccessToken'>;
  log: CategoryLogger;
}

type GatewayEnvironment = Record<'NUVIKWORK_BASE_URL' | 'NUVIKWORK_TOKEN', string>;

/** Few commands need the token, and all of them would wait for a silent account service. */
const tokenTimeoutMs = 5000;

/**
 * Returns the variables with which skill and plugin scripts call the product's services as the signed-in user.
 */
export async function buildNuvikWorkGatewayEnv(
  deps: GatewayEnvironmentDeps,
): Promise<GatewayEnvironment> {
  const { resolveBaseUrl, log } = deps;
  const baseUrl = resolveBaseUrl();
  const token = await resolveNuvikWorkAccessToken(deps);
  const details = { baseUrl, hasToken: Boolean(token) };
  log.debug('Resolved NuvikWork gateway env for SDK runtime', details);
  return { NUVIKWORK_BASE_URL: baseUrl, NUVIKWORK_TOKEN: token ?? '' };
}

function resolveNuvikWorkAccessToken({ tokens, log }: GatewayEnvironmentDeps) {
  const refresh = (signal: AbortSignal) => tokens.ensureFreshAccessToken({ signal });
  return withDeadline(tokenTimeoutMs, refresh).catch((error: unknown) => {
    log.warn('Failed to get a token for the SDK runtime', { error: errorMessage(error) });
  });
}

/** Gives every command a fresh token, and redacts that token from the command's output. */
export function withGatewayEnvironment(
  run: RunShellCommand,
  buildEnvironment: () => Promise<GatewayEnvironment>,
): RunShellCommand {
  return async (request) => {
    const environment = await untilAborted(buildEnvironment(), request.signal);
    const { NUVIKWORK_TOKEN: token } = environment;
    const env = { ...request.env, ...environment };
    if (!token) return run({ ...request, env });
    // The token may be split across two chunks, so a possible prefix is held back.
    let held = '';
    try {
      return await run({
        ...request,
        env,
        onOutput(piece) {
          const text = (held + piece).replaceAll(token, '$NUVIKWORK_TOKEN');
          const end = text.length - trailingPrefixLength(token, text);
          held = text.slice(end);
          request.onOutput(text.slice(0, end));
        },
      });
    } finally {
      request.onOutput(held);
    }
  };
}

/** Returns the length of the longest prefix of `secret` that `text` ends with. */
function trailingPrefixLength(secret: string, text: string): number {
  let length = Math.min(secret.length - 1, text.length);
  while (!text.endsWith(secret.slice(0, length))) length--;
  return length;
}
