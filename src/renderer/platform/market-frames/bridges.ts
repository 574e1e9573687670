import { refreshConnectorMarkets } from '../connectors/refresh-markets.ts';
import type { PageBridgeHost } from './bridge-host.ts';
import { type FrameBinding, MarketBridge } from './market-bridge.ts';
import {
  createConnectorMethods,
  createMarketInstallMethod,
} from '#shared/market-bridge/methods/connector-methods.ts';
import {
  createNavigateMethod,
  createToIndexMethod,
} from '#shared/market-bridge/methods/page-methods.ts';
import { createPluginMethods } from '#shared/market-bridge/methods/plugin-methods.ts';
import { createSkillChangeMethods } from '#shared/market-bridge/methods/skill-changes.ts';
import { createSkillInstallMethods } from '#shared/market-bridge/methods/skill-installs.ts';
import {
  createSkillListMethods,
  createSkillReadMethods,
} from '#shared/market-bridge/methods/skill-reads.ts';

export type BridgeConstructor = new (binding: FrameBinding, host: PageBridgeHost) => MarketBridge;

/** Answers the public market: plugins, connectors and skills. */
export class MarketIframeBridge extends MarketBridge {
  constructor(binding: FrameBinding, host: PageBridgeHost) {
    super(binding);
    const refreshAndNotify = async (): Promise<void> => {
      await refreshConnectorMarkets(host.queryClient, host.rpc.mcp);
      host.onConnectorsChanged?.();
      this.send('connector.changed', {});
    };
    const options = { isEnterprise: false };
    this.register({
      ...createToIndexMethod(host, { logMessage: 'iframe requested page.toIndex' }),
      ...createPluginMethods(host, () => this.send('expertKit.changed', {})),
      ...createSkillChangeMethods(host, options),
      ...createSkillInstallMethods(host, this.send),
      ...createSkillReadMethods(host, options),
      ...createConnectorMethods(host, {
        afterChange: refreshAndNotify,
        send: this.send,
        logsOpen: true,
      }),
      ...createMarketInstallMethod(host, refreshAndNotify),
    });
  }
}

/** Answers the skill center of an organisation. */
export class SkillCenterBridge extends MarketBridge {
  constructor(binding: FrameBinding, host: PageBridgeHost) {
    super(binding);
    const options = { isEnterprise: true, entrySource: 'bridge' };
    this.register({
      ...createNavigateMethod(host),
      ...createSkillChangeMethods(host, options),
      ...createSkillInstallMethods(host, this.send),
      ...createSkillReadMethods(host, options),
      ...createSkillListMethods(host),
    });
  }
}

/** Answers the market of an organisation, which can also start tasks. */
export class EnterpriseMarketBridge extends MarketBridge {
  constructor(binding: FrameBinding, host: PageBridgeHost) {
    super(binding);
    const options = { isEnterprise: true, entrySource: 'bridge' };
    this.register({
      ...createToIndexMethod(host, {
        logMessage: 'Bridge: page.toIndex - open chat with capability',
        isEnterprise: true,
      }),
      ...createNavigateMethod(host),
      ...createSkillChangeMethods(host, options),
      ...createSkillInstallMethods(host, this.send),
      ...createSkillReadMethods(host, options),
      ...createSkillListMethods(host),
      ...createConnectorMethods(host, {
        afterChange: () => undefined,
        send: this.send,
        logsOpen: false,
      }),
    });
  }
}

/** Answers the connector market. */
export class ConnectorMarketBridge extends MarketBridge {
  constructor(binding: FrameBinding, host: PageBridgeHost) {
    super(binding);
    this.register(
      createConnectorMethods(host, {
        afterChange: () => host.onConnectorsChanged?.(),
        send: this.send,
        logsOpen: true,
      }),
    );
  }
}
