import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { MarketInstalls } from '#main/lib/mcp/markets/service/market-installs.ts';
import { delay } from '#shared/async/abort.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { ConnectorFailure, ConnectorState } from '#shared/mcp/connector.ts';
import type { MarketParameter } from '#shared/mcp/market.ts';
import { findMissingProgram } from '#shared/mcp/missing-program.ts';

interface Deps {
  service: Pick<McpService, 'getServers'>;
  installs?: Pick<MarketInstalls, 'getMarketServerParameters'>;
  t: PageTranslator;
}

const pollMs = 200;
const startTimeoutMs = 30_000;
const connectorsPage =
  'The user finds it under Add-ons, Connectors, which nuvikwork.settings.connector opens.';

/** Returns why a connector does not work, in the words that the user reads in the window. */
export function describeConnectorFailure(failure: ConnectorFailure, t: PageTranslator): string {
  const program = findMissingProgram(failure)?.name;
  if (program) return t('connectors.failure.program', { program });
  return `${t(`connectors.failure.${failure.code}`)} ${failure.message}`;
}

/** Waits until a connector that was just switched on works or needs somebody, and says what became of it. */
export async function reportConnection(name: string, deps: Deps): Promise<string> {
  const scope = requireChatIdentityScope();
  const read = (): ConnectorState | undefined =>
    deps.service.getServers(scope).find((server) => server.name === name);
  const deadline = Date.now() + startTimeoutMs;
  let state = read();
  while (state && ['pending', 'discovering'].includes(state.status) && Date.now() < deadline) {
    await delay(pollMs);
    state = read();
  }
  switch (state?.status) {
    case 'connected':
      return `It is connected and has ${state.tools.length} tools.`;
    case 'needs-auth':
      return 'The user has to sign in first. Start that with the action "execute" and the operation "auth".';
    case 'needs-setup':
      return `It does not work yet. ${await describeMissingValues(name, deps)}`;
    case undefined:
    case 'disabled':
      return 'It is switched off.';
    case 'pending':
    case 'discovering':
      return 'It is still starting. Query it in a minute.';
    case 'failed':
    case 'unhealthy':
      return `It does not work yet. ${state.failure ? describeConnectorFailure(state.failure, deps.t) : ''} ${connectorsPage}`;
  }
}

async function describeMissingValues(name: string, { installs }: Deps): Promise<string> {
  const found = await installs?.getMarketServerParameters(name);
  const missing = (found?.parameters ?? []).filter(({ key }) => !found?.filledKeys.includes(key));
  const open = missing.filter(({ sensitive }) => !sensitive);
  const secret = missing.filter(({ sensitive }) => sensitive);
  return [
    open.length > 0 &&
      `Call "install" again with params {"parameters": {…}} and values for: ${open.map(describeParameter).join('; ')}.`,
    secret.length > 0 &&
      `Only the user can enter: ${secret.map(describeParameter).join('; ')}. ${connectorsPage}`,
  ]
    .filter(Boolean)
    .join(' ');
}

export function describeParameter(parameter: MarketParameter): string {
  const { key, label, description, required, kind } = parameter;
  const notes = [label, description, kind, !required && 'optional'].filter(Boolean);
  return notes.length > 0 ? `${key} (${notes.join(', ')})` : key;
}
