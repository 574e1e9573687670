import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type CapabilityRequest,
  type CapabilityResult,
  type ChangeDescription,
  type ChangeRequest,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { MarketInstalls } from '#main/lib/mcp/markets/service/market-installs.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { describeInstalled, failUnseen, refuseUnseen } from './approved-program.ts';
import { refuseOperation, type ServerSignIn } from './server-sign-in.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName'>;
  service: Pick<McpService, 'setServerEnabled' | 'status'>;
  installs: Pick<
    MarketInstalls,
    'installMarketServer' | 'readDefinition' | 'uninstallMarketServer'
  >;
  /** Returns the market's definition of a connector, if it is loaded. */
  findDefinition: (name: string) => MarketServer | undefined;
  signIn: Pick<ServerSignIn, 'reset' | 'start'>;
  t: PageTranslator;
  log: CategoryLogger;
}

type ToggleRequest = Pick<CapabilityRequest, 'params'>;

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

  /** Says what would change. Rejects if the market does not offer the connector. */
  async describeChange(name: string, request: ChangeRequest): Promise<ChangeDescription> {
    const { installs, t } = this.#deps;
    const record = this.#find(name);
    if (record) return describeInstalled(record, request, t);
    if (request.action !== 'install') return {};
    const definition = await installs.readDefinition(name, 'market');
    return {
      name: definition.name,
      ...describeServer(definition.defaultConfig, t),
      params: { ...request.params, definition: canonicalJsonDigest(definition) },
    };
  }

  installMarketServer(name: string, { params }: ToggleRequest): Promise<CapabilityResult> {
    return this.#report('installed', name, async () => {
      const { installs } = this.#deps;
      const resolvedDefinition = await installs.readDefinition(name, 'market');
      const isSeen = canonicalJsonDigest(resolvedDefinition) === params?.definition;
      if (!this.#find(name) && !isSeen) return failUnseen(name);
      const options = { resolvedDefinition };
      const { success, alreadyInstalled } = await installs.installMarketServer(
        name,
        'market',
        undefined,
        options,
      );
      if (!success) return fail(`${kind} "${name}" could not be installed`);
      return succeed(
        `${kind} "${name}" ${alreadyInstalled ? 'is already installed' : 'installed'}`,
      );
    });
  }

  uninstallMarketServer(name: string): Promise<CapabilityResult> {
    return this.#report('uninstalled', name, async () => {
      if (!this.#find(name)) return succeed(`${kind} "${name}" is already uninstalled`);
      await this.#deps.installs.uninstallMarketServer(name);
      return succeed(`${kind} "${name}" uninstalled`);
    });
  }

  /** Switches an installed connector on again. */
  enableMarketServer(name: string, request: ToggleRequest): Promise<CapabilityResult> {
    return this.#report('enabled', name, async () => {
      const record = this.#find(name);
      if (!record) return fail(`${notInstalled(name)} Use the action "install".`);
      const refusal = refuseUnseen(record, request);
      if (refusal) return refusal;
      await this.#deps.service.setServerEnabled(requireChatIdentityScope(), name, true);
      return succeed(`${kind} "${name}" enabled`);
    });
  }

  disableMarketServer(name: string): Promise<CapabilityResult> {
    return this.#report('disabled', name, async () => {
      const record = this.#find(name);
      if (!record && !this.#deps.findDefinition(name)) return notFound(name);
      if (!record?.enabled) return succeed(`${kind} "${name}" is already disabled`);
      await this.#deps.service.setServerEnabled(requireChatIdentityScope(), name, false);
      return succeed(`${kind} "${name}" disabled`);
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
