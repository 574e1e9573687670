import type { CapabilityContext } from '#main/lib/capabilities/capability.ts';
import { getComputerUseConnector } from '#main/lib/mcp/computer-use/start.ts';
import { getConnectorMarkets } from '#main/lib/mcp/markets/markets.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { microsoft365SubConnectors } from '#shared/app-connectors/microsoft-365-tools.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { registeredBrowserAgent } from '../../../browser-relay/host/browser-agent.ts';
import { getAccountConnectors } from '../../../start.ts';
import { getAgentMarketNativeSourceItems, readAccountItem } from '../market/native-items.ts';
import { registerConnectorMarket } from '../market/register.ts';
import { AccountConnectorCapability } from './account-capability.ts';
import { AppleCapability } from './apple-capability.ts';
import { BrowserCapability } from './browser-capability.ts';
import { ComputerUseCapability } from './computer-use-capability.ts';

/** Registers the built-in connectors, those of the market and those of the user. */
export function registerConnectorCapabilities(
  context: CapabilityContext,
  log: CategoryLogger,
): void {
  // These are large, and many users never switch them on.
  const apple = async () => (await import('../../../apple/apple.ts')).getAppleConnectors();
  const browser = async () =>
    (await import('../../../browser-relay/browser-relay.ts')).getBrowserRelayHost();
  const providers = [
    new AppleCapability({ connectors: apple, log }),
    new AccountConnectorCapability({
      id: 'google',
      label: 'Google',
      shortLabel: 'Google',
      title: 'devizovev-connector.connectors.google.title',
      description: 'devizovev-connector.connectors.google.desc',
      partDescription: 'devizovev-connector.connectors.google.part.desc',
      subConnectors: googleSubConnectors,
      connector: () => getAccountConnectors().google,
      log,
    }),
    new AccountConnectorCapability({
      id: 'ms365',
      label: 'Microsoft 365',
      shortLabel: 'MS365',
      title: 'devizovev-connector.connectors.ms365.title',
      description: 'devizovev-connector.connectors.ms365.desc',
      partDescription: 'devizovev-connector.connectors.ms365.part.desc',
      subConnectors: microsoft365SubConnectors,
      connector: () => getAccountConnectors().microsoft,
      log,
    }),
    new BrowserCapability({
      connector: browser,
      getActiveAgent() {
        const agent = registeredBrowserAgent.current;
        return agent?.isBrowserAgentConnectorMode() ? agent : undefined;
      },
      log,
    }),
    new ComputerUseCapability({ connector: getComputerUseConnector, log }),
  ];
  for (const provider of providers) provider.register(context);

  const runtime = getMcpRuntime();
  registerConnectorMarket(context, {
    runtime,
    markets: getConnectorMarkets(),
    listNativeItems: () =>
      getAgentMarketNativeSourceItems({
        apple,
        microsoft: () => getAccountConnectors().microsoft,
        browser,
        computerUse: getComputerUseConnector,
        accessPolicy: runtime.executionPolicy.getSnapshot,
        log,
      }),
    listOtherItems() {
      const { google } = getAccountConnectors();
      const item = { id: 'google', name: 'Google' };
      return google.isVisible() ? [readAccountItem(item, () => google.getStatus(), log)] : [];
    },
    log,
  });
}
