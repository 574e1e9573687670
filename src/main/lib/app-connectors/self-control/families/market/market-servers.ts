import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ActionConfirmations } from '#main/lib/capabilities/action-confirmation.ts';
import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { changeIfConfirmed } from '#main/lib/capabilities/confirmed-change.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { MarketInstalls } from '#main/lib/mcp/markets/service/market-installs.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { refuseOperation, type ServerSignIn } from './server-sign-in.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName'>;
  service: Pick<McpService, 'setServerEnabled' | 'status'>;
  installs: Pick<MarketInstalls, 'installMarketServer' | 'uninstallMarketServer'>;
  /** Returns the market's definition of a connector, if it is loaded. */
  findDefinition: (name: string) => MarketServer | undefined;
  signIn: Pick<ServerSignIn, 'reset' | 'start'>;
  confirmations: ActionConfirmations;
  log: CategoryLogger;
}

const kind = 'Market MCP server';

/** Installs, switches and removes the connectors of the market for an agent. */
export class MarketServers {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  queryMarketServer(name: string): CapabilityResult {
    const { service, findDefinition } = this.#deps;
    const record = this.#find(name);
    const definition = findDefinition(name);
    if (!record && !definition) return notFound(name);
    const { status, error, tools } =
      service.status.getCachedStatus(requireChatIdentityScope(), record?.name ?? name) ?? {};
    const isEnabled = record?.enabled ?? false;
    return succeed(undefined, {
      name,
      displayName: definition?.name ?? record?.displayName,
      description: definition?.description,
      installed: record !== undefined,
      enabled: isEnabled,
      status: isEnabled ? (status ?? 'pending') : 'disabled',
      error,
      tools,
    });
  }

  installMarketServer(name: string): Promise<CapabilityResult> {
    return this.#report('installed', name, async () => {
      const { installs } = this.#deps;
      const { success, alreadyInstalled } = await installs.installMarketServer(name, 'market');
      if (!success) return fail(`${kind} "${name}" could not be installed`);
      return succeed(
        `${kind} "${name}" ${alreadyInstalled ? 'is already installed' : 'installed'}`,
      );
    });
  }

  uninstallMarketServer(name: string, request: CapabilityRequest): Promise<CapabilityResult> {
    return this.#report('uninstalled', name, async () => {
      if (!this.#find(name)) return succeed(`${kind} "${name}" is already uninstalled`);
      return this.#askTo('uninstall', name, request, async () => {
        await this.#deps.installs.uninstallMarketServer(name);
        return succeed(`${kind} "${name}" uninstalled`);
      });
    });
  }

  /** Switches an installed connector on again. */
  enableMarketServer(name: string): Promise<CapabilityResult> {
    return this.#report('enabled', name, async () => {
      if (!this.#find(name)) return fail(`${notInstalled(name)} Use the action "install".`);
      await this.#deps.service.setServerEnabled(requireChatIdentityScope(), name, true);
      return succeed(`${kind} "${name}" enabled`);
    });
  }

  disableMarketServer(name: string, request: CapabilityRequest): Promise<CapabilityResult> {
    return this.#report('disabled', name, async () => {
      const record = this.#find(name);
      if (!record && !this.#deps.findDefinition(name)) return notFound(name);
      if (!record?.enabled) return succeed(`${kind} "${name}" is already disabled`);
      return this.#askTo('disable', name, request, async () => {
        await this.#deps.service.setServerEnabled(requireChatIdentityScope(), name, false);
        return succeed(`${kind} "${name}" disabled`);
      });
    });
  }

  executeMarketServerOp(
    name: string,
    { params = {} }: Pick<CapabilityRequest, 'params'>,
  ): Promise<CapabilityResult> {
    return this.#report('signed in or out', name, async () => {
      const { operation } = params;
      const refusal = refuseOperation(operation);
      if (refusal) return refusal;
      return operation === 'auth' ? this.authMarketServer(name) : this.resetMarketServerAuth(name);
    });
  }

  async authMarketServer(name: string): Promise<CapabilityResult> {
    const record = this.#find(name);
    return record ? this.#deps.signIn.start(record) : fail(notInstalled(name));
  }

  async resetMarketServerAuth(name: string): Promise<CapabilityResult> {
    const record = this.#find(name);
    return record
      ? this.#deps.signIn.reset(record, kind)
      : fail(`${kind} "${name}" does not have an OAuth token to reset.`);
  }

  /** The user may have a connector of their own under the name of one in the market. */
  #find(name: string): ConnectorRecord | undefined {
    const record = this.#deps.store.byName(requireChatIdentityScope(), name);
    return record?.config._source === 'market' ? record : undefined;
  }

  #askTo(
    action: 'disable' | 'uninstall',
    name: string,
    request: CapabilityRequest,
    change: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    const question = { action, subject: 'connector', name } as const;
    return changeIfConfirmed(this.#deps.confirmations, request, question, change);
  }

  #report(
    word: string,
    name: string,
    work: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    return reportChange(this.#deps.log, { done: `${kind} ${word}`, fields: { name } }, work);
  }
}

function notFound(name: string): CapabilityResult {
  return fail(`${kind} not found: ${name}`);
}

function notInstalled(name: string): string {
  return `${kind} "${name}" is not installed.`;
}
