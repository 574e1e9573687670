import {
  type CapabilityContext,
  type CapabilityProvider,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { connectorsPage, defineCapability } from '#main/lib/capabilities/define-capability.ts';
import type { SubConnectorTools } from '#shared/app-connectors/connector-tools.ts';
import type { TextKey } from '#shared/locale/translate.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AccountConnector } from '../../../worker-host/account-connector.ts';
import { builtinConnectorStatus } from './connector-status.ts';

type ControlledConnector = Pick<
  AccountConnector,
  | 'connectAccount'
  | 'disableConnector'
  | 'disableSubConnector'
  | 'disconnectAccount'
  | 'enableConnector'
  | 'enableSubConnector'
  | 'getStatus'
  | 'isSubConnectorVisible'
>;

interface Deps {
  /** The last part of the key. */
  id: 'google' | 'ms365';
  label: string;
  /** Names the connector in messages about its sub-connectors. */
  shortLabel: string;
  title: TextKey;
  description: TextKey;
  partDescription: TextKey;
  subConnectors: SubConnectorTools;
  connector: () => ControlledConnector;
  log: CategoryLogger;
}

/** Lets agents see, switch, connect and disconnect a connector that works with the user's account at a service. */
export class AccountConnectorCapability implements CapabilityProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  register(context: CapabilityContext): void {
    const { id, label, title, description, partDescription } = this.#deps;
    const pattern = `nuvikwork.settings.connector.builtin.${id}`;
    const shared = {
      title,
      owner: 'connectors',
      domain: 'settings',
      navigation: connectorsPage,
    } as const;
    context.register(
      defineCapability({
        ...shared,
        pattern,
        description,
        actions: {
          query: () => succeed(undefined, this.queryConnector()),
          open: () => succeed(`${label} connector settings opened.`),
          enable: () => this.toggleConnector(true),
          disable: () => this.toggleConnector(false),
          connect: () => this.connectAccount(),
          disconnect: () => this.disconnectAccount(),
        },
        examples: {
          query: `查询 ${label} 连接器的状态`,
          connect: `连接 ${label} 账号`,
          disable: `停用 ${label} 连接器`,
        },
      }),
    );
    context.register(
      defineCapability({
        ...shared,
        pattern: `${pattern}.{partId}`,
        description: partDescription,
        actions: {
          query: ({ pathParams }) => this.querySubConnector(pathParams.partId!),
          enable: ({ pathParams }) => this.toggleSubConnector(pathParams.partId!, true),
          disable: ({ pathParams }) => this.toggleSubConnector(pathParams.partId!, false),
        },
        examples: { disable: `停用 ${label} 的一个子连接器` },
      }),
    );
  }

  queryConnector() {
    const { id, label, connector } = this.#deps;
    const { enabled, authState, subConnectors, ...status } = connector().getStatus();
    return {
      name: id,
      displayName: label,
      status: builtinConnectorStatus(enabled, authState),
      enabled,
      authState,
      ...status,
      subConnectors: subConnectors
        .filter((part) => connector().isSubConnectorVisible(part.id))
        .map((part) => ({ ...part, name: part.id })),
    };
  }

  toggleConnector(isEnabled: boolean): Promise<CapabilityResult> {
    const { label, connector } = this.#deps;
    const done = `${label} connector ${isEnabled ? 'enabled' : 'disabled'}`;
    return this.#report(done, {}, async () => {
      await (isEnabled ? connector().enableConnector() : connector().disableConnector());
      return succeed(done);
    });
  }

  /** Answers as soon as the sign-in page is open. The sign-in goes on without the agent. */
  connectAccount(): Promise<CapabilityResult> {
    const { label, connector } = this.#deps;
    const { authState, hasClient } = connector().getStatus();
    if (authState === 'connected') {
      return Promise.resolve(succeed(`${label} account already connected`));
    }
    if (!hasClient) {
      const hint = 'Ask the user to set it up on the Connectors page.';
      return Promise.resolve(fail(`${label} needs an OAuth client of the user's own. ${hint}`));
    }
    return this.#report(`${label} sign-in started`, {}, async () => {
      // After the page is open, the connector itself logs a failure.
      const authUrl = await new Promise<string | undefined>((resolve, reject) => {
        connector()
          .connectAccount(resolve)
          .then(() => resolve(undefined), reject);
      });
      if (authUrl === undefined) return succeed(`${label} account already connected`);
      const message =
        'Authentication page opened in system browser. Poll query to check status after user completes login.';
      return succeed(message, { authUrl });
    });
  }

  disconnectAccount(): Promise<CapabilityResult> {
    const done = `${this.#deps.label} account disconnected`;
    return this.#report(done, {}, async () => {
      await this.#deps.connector().disconnectAccount();
      return succeed(done);
    });
  }

  querySubConnector(id: string): CapabilityResult {
    const { connector, subConnectors } = this.#deps;
    const refusal = this.#refuseUnknown(id) ?? this.#refuseHidden(id);
    if (refusal) return refusal;
    const { authState, orgMode, subConnectors: parts } = connector().getStatus();
    const enabled = parts.find((part) => part.id === id)?.enabled ?? false;
    const tools = Object.keys(subConnectors[id]!);
    return succeed(undefined, { id, name: id, enabled, authState, orgMode, tools });
  }

  /** A hidden part can still be switched off. */
  async toggleSubConnector(id: string, isEnabled: boolean): Promise<CapabilityResult> {
    const { connector, shortLabel } = this.#deps;
    const refusal = this.#refuseUnknown(id) ?? (isEnabled ? this.#refuseHidden(id) : undefined);
    if (refusal) return refusal;
    const word = isEnabled ? 'enabled' : 'disabled';
    return this.#report(`${shortLabel} sub-connector ${word}`, { id }, async () => {
      if (isEnabled) await connector().enableSubConnector(id);
      else connector().disableSubConnector(id);
      return succeed(`${shortLabel} sub-connector "${id}" ${word}`);
    });
  }

  #refuseUnknown(id: string): CapabilityResult | undefined {
    const { subConnectors, shortLabel } = this.#deps;
    if (Object.hasOwn(subConnectors, id)) return undefined;
    const available = Object.keys(subConnectors).join(', ');
    return fail(`Unknown ${shortLabel} sub-connector: ${id}. Available: ${available}`);
  }

  #refuseHidden(id: string): CapabilityResult | undefined {
    const { connector, shortLabel } = this.#deps;
    if (connector().isSubConnectorVisible(id)) return undefined;
    return fail(`${shortLabel} sub-connector requires enterprise mode: ${id}`);
  }

  #report(
    done: string,
    fields: Record<string, unknown>,
    work: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    return reportChange(this.#deps.log, { done, fields }, work);
  }
}
