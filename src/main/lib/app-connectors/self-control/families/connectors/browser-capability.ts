import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BrowserAgent } from '../../../browser-relay/host/browser-agent.ts';
import type { BrowserRelayHost } from '../../../browser-relay/host/browser-relay-host.ts';
import { enrichConnectorQueryData } from './query-data.ts';

/** The part of the connector's host that agents control. */
export type BrowserConnectorControl = Pick<
  BrowserRelayHost,
  'disableExtensionRelay' | 'enableExtensionRelay' | 'getExtensionRelayStatus'
>;

interface Deps {
  connector: () => Promise<BrowserConnectorControl>;
  /** Returns the system's browser agent while it serves the connector. */
  getActiveAgent: () => Pick<BrowserAgent, 'disableBrowserAgentConnector'> | undefined;
  log: CategoryLogger;
}

/** Lets agents see and switch the connector to the user's browser. */
export class BrowserCapability implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    context.register(
      defineCapability({
        pattern: 'nuvikwork.settings.connector.builtin.browser',
        title: 'devizovev-connector.connectors.browser.title',
        description: 'devizovev-connector.connectors.browser.desc',
        owner: 'connectors',
        domain: 'settings',
        navigation: connectorsPage,
        actions: {
          query: () => this.queryStatus(),
          open: () => succeed('Browser connector settings opened.'),
          enable: () => this.enableBrowserConnector(),
          disable: () => this.disableBrowserConnector(),
        },
        examples: { query: '查询浏览器连接器的状态', enable: '启用浏览器连接器' },
      }),
    );
  }

  async queryStatus(): Promise<CapabilityResult> {
    const status = await (await this.#deps.connector()).getExtensionRelayStatus();
    return succeed(
      undefined,
      enrichConnectorQueryData(status, () => undefined),
    );
  }

  enableBrowserConnector(): Promise<CapabilityResult> {
    const done = 'Browser connector enabled';
    return reportChange(this.#deps.log, { done, fields: {} }, async () => {
      if (this.#deps.getActiveAgent()) {
        return fail('Open the browser connector in the app to review and enable browser access.');
      }
      await (await this.#deps.connector()).enableExtensionRelay();
      return succeed(done);
    });
  }

  disableBrowserConnector(): Promise<CapabilityResult> {
    const done = 'Browser connector disabled';
    return reportChange(this.#deps.log, { done, fields: {} }, async () => {
      const agent = this.#deps.getActiveAgent();
      if (agent) await agent.disableBrowserAgentConnector();
      else await (await this.#deps.connector()).disableExtensionRelay();
      return succeed(done);
    });
  }
}
