import type { Logger, WebClientOptions } from '@slack/web-api';
import type { CategoryLogger } from '#shared/logger.ts';

/** Names a server on this machine that stands in for Slack in tests. */
export const slackOriginVariable = 'NUVIKWORK_SLACK_ORIGIN';

const timeoutMs = 30_000;

/** Returns the options of Slack's clients. They never repeat a request by themselves. */
export function createClientOptions(
  fetch: typeof globalThis.fetch,
  log: CategoryLogger,
): WebClientOptions {
  const standIn = readStandIn();
  return {
    ...(standIn && { slackApiUrl: `${standIn}/api/` }),
    fetch,
    logger: toSlackLogger(log),
    timeout: timeoutMs,
    // A repeated message could arrive twice.
    retryConfig: { retries: 0 },
    rejectRateLimitedCalls: true,
  };
}

/** Returns whether the address is one to which the bot token may be sent for a file. */
export function isSlackFileAddress(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  const isSlack = /(?:^|\.)slack(?:-files|-edge)?\.com$/.test(url.hostname);
  return (url.protocol === 'https:' && isSlack && !url.port) || url.origin === readStandIn();
}

/** Returns whether Slack itself has answered with an error. */
export function isRefusal(error: unknown): boolean {
  return error instanceof Error && 'data' in error;
}

function toSlackLogger(log: CategoryLogger): Logger {
  return {
    // Slack's clients write whole messages into their debug log.
    debug() {},
    info() {},
    warn: (...parts) => log.warn(`Slack client: ${parts.join(' ')}`),
    error: (...parts) => log.warn(`Slack client: ${parts.join(' ')}`),
    setLevel() {},
    getLevel: () => 'warn' as ReturnType<Logger['getLevel']>,
    setName() {},
  };
}

/** The application sends the tokens there, so it must not be another machine. */
function readStandIn(): string | undefined {
  const origin = process.env[slackOriginVariable];
  if (!origin) return undefined;
  const { hostname } = new URL(origin);
  if (hostname === '127.0.0.1' || hostname === 'localhost') return origin;
  throw new Error(`${slackOriginVariable} must name this machine`);
}
