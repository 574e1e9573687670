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
import type { AppleConnectors } from '../../../apple/apple-connectors.ts';
import { enrichConnectorQueryData } from './query-data.ts';

/** The part of the Apple connectors that agents control. */
export type AppleConnectorControl = Pick<
  AppleConnectors,
  'disableAppleConnector' | 'enableAppleConnector' | 'getAppleConnectorsStatus'
>;

type AppleConnectorState = Awaited<
  ReturnType<AppleConnectorControl['getAppleConnectorsStatus']>
>['connectors'][number];

interface Deps {
  connectors: () => Promise<AppleConnectorControl>;
  log: CategoryLogger;
}

const macOnly = 'Apple Connectors are only available on macOS';

/** Lets agents see and switch the connectors to Calendar, Contacts, Mail, Notes and Reminders. */
export class AppleCapability implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const pattern = 'nuvikwork.settings.connector.builtin.apple';
    const shared = {
      title: 'devizovev-connector.connectors.apple.title',
      owner: 'connectors',
      domain: 'settings',
      navigation: connectorsPage,
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern,
        description: 'devizovev-connector.connectors.apple.desc',
        actions: {
          query: () => this.queryAppleConnectors(),
          open: () => succeed('Apple connector settings opened.'),
        },
        examples: { query: '查询 Apple 应用连接器的状态' },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: `${pattern}.{appleId}`,
        description: 'devizovev-connector.connectors.apple.part.desc',
        actions: {
          query: ({ pathParams }) => this.queryAppleConnectorById(pathParams.appleId!),
          enable: ({ pathParams }) => this.toggleAppleConnector(pathParams.appleId!, true),
          disable: ({ pathParams }) => this.toggleAppleConnector(pathParams.appleId!, false),
        },
        examples: { enable: '启用 Apple 日历连接器' },
      }),
    );
  }

  async queryAppleConnectors(): Promise<CapabilityResult> {
    const { isMacOS, connectors } = await this.#readStatus();
    return isMacOS
      ? succeed(undefined, { connectors: connectors.map(toQueryData) })
      : fail(macOnly);
  }

  async queryAppleConnectorById(id: string): Promise<CapabilityResult> {
    const { isMacOS, connectors } = await this.#readStatus();
    if (!isMacOS) return fail(macOnly);
    const connector = connectors.find((known) => known.id === id);
    if (connector) return succeed(undefined, toQueryData(connector));
    const available = connectors.map((known) => known.id).join(', ');
    return fail(`Apple connector not found: ${id}. Available: ${available}`);
  }

  async toggleAppleConnector(id: string, isEnabled: boolean): Promise<CapabilityResult> {
    const refusal = await this.#refuseUnknown(id);
    if (refusal) return refusal;
    const word = isEnabled ? 'enabled' : 'disabled';
    return reportChange(
      this.#deps.log,
      { done: `Apple connector ${word}`, fields: { id } },
      async () => {
        const connectors = await this.#deps.connectors();
        if (isEnabled) await connectors.enableAppleConnector(id);
        else await connectors.disableAppleConnector(id);
        return succeed(`Apple connector "${id}" ${word}`);
      },
    );
  }

  async #readStatus() {
    return (await this.#deps.connectors()).getAppleConnectorsStatus();
  }

  async #refuseUnknown(id: string): Promise<CapabilityResult | undefined> {
    const { connectors } = await this.#readStatus();
    return connectors.some((known) => known.id === id)
      ? undefined
      : fail(`Unknown Apple connector: ${id}`);
  }
}

function toQueryData({ registered: _registered, ...connector }: AppleConnectorState): unknown {
  return enrichConnectorQueryData(connector, (id) =>
    id === connector.id ? connector.appName : undefined,
  );
}
