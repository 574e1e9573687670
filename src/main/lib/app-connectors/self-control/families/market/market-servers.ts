import * as z from 'zod';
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
import {
  getMarketServerParameters,
  renderMarketServerConfig,
} from '#main/lib/mcp/markets/definitions/installed-parameters.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { MarketParameter, MarketServer } from '#shared/mcp/market.ts';
import { describeInstalled, failUnseen, refuseUnseen } from './approved-program.ts';
import {
  describeConnectorFailure,
  describeParameter,
  reportConnection,
} from './connection-report.ts';
import { refuseOperation, type ServerSignIn } from './server-sign-in.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName'>;
  service: Pick<McpService, 'getServers' | 'setServerEnabled' | 'status'>;
  installs: Pick<
    MarketInstalls,
    | 'getMarketServerParameters'
    | 'installMarketServer'
    | 'readDefinition'
    | 'setMarketServerParameters'
    | 'uninstallMarketServer'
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

  async queryMarketServer(name: string): Promise<CapabilityResult> {
    const { service, findDefinition, installs } = this.#deps;
    const record = this.#find(name);
    const listed = findDefinition(name);
    if (!record && !listed) return notFound(name);
    // The list does not say which values a connector needs.
    const definition = await installs.readDefinition(name, 'market').catch(() => listed);
    const scope = requireChatIdentityScope();
    const { status, tools } = service.status.getCachedStatus(scope, record?.name ?? name) ?? {};
    const { failure } =
      service.getServers(scope).find((server) => server.name === record?.name) ?? {};
    const isEnabled = record?.enabled ?? false;
    return succeed(undefined, {
      name,
      displayName: definition?.name ?? record?.displayName,
      description: definition?.description,
      installed: record !== undefined,
      enabled: isEnabled,
      status: isEnabled ? (status ?? 'pending') : 'disabled',
      error: failure && describeConnectorFailure(failure, this.#deps.t),
      tools,
      ...(definition?.parameters && { parameters: definition.parameters.map(describeParameter) }),
    });
  }

  /** Says what would change. Rejects if the market does not offer the connector. */
  async describeChange(name: string, request: ChangeRequest): Promise<ChangeDescription> {
    const { installs, t } = this.#deps;
    const record = this.#find(name);
    if (request.action !== 'install') return record ? describeInstalled(record, request, t) : {};
    if (record) return describeProposedValues(record, request, t);
    const definition = await installs.readDefinition(name, 'market');
    const { defaultConfig, parameters = [] } = definition;
    const values = readProposedValues(request, parameters);
    const filled = { _marketParameterDefinitions: parameters, _parameters: values };
    const config = values
      ? renderMarketServerConfig({ ...defaultConfig, ...filled })
      : defaultConfig;
    return {
      name: definition.name,
      ...describeServer(config, t),
      params: { ...request.params, definition: canonicalJsonDigest(definition) },
    };
  }

  /** Installs a connector, or fills in values that an installed one lacks. */
  installMarketServer(name: string, request: ToggleRequest): Promise<CapabilityResult> {
    return this.#report('installed', name, async () => {
      const { installs } = this.#deps;
      const record = this.#find(name);
      if (record) return this.#fillIn(record, request);
      const resolvedDefinition = await installs.readDefinition(name, 'market');
      if (canonicalJsonDigest(resolvedDefinition) !== request.params?.definition) {
        return failUnseen(name);
      }
      const parameters = readProposedValues(request, resolvedDefinition.parameters ?? []);
      const options = { resolvedDefinition, parameters };
      const { success } = await installs.installMarketServer(name, 'market', undefined, options);
      if (!success) return fail(`${kind} "${name}" could not be installed`);
      return this.#succeedWithState(name, 'installed');
    });
  }

  async #fillIn(record: ConnectorRecord, request: ToggleRequest): Promise<CapabilityResult> {
    const { name, config } = record;
    const values = readProposedValues(request, getMarketServerParameters(config));
    if (!values) return this.#succeedWithState(name, 'is already installed');
    const refusal = refuseUnseen(record, request);
    if (refusal) return refusal;
    const kept = Object.keys(config._parameters ?? {}).map((key) => [key, null]);
    await this.#deps.installs.setMarketServerParameters(name, {
      ...Object.fromEntries(kept),
      ...values,
    });
    return this.#succeedWithState(name, 'has its values');
  }

  async #succeedWithState(name: string, done: string): Promise<CapabilityResult> {
    return succeed(`${kind} "${name}" ${done}. ${await reportConnection(name, this.#deps)}`);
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
      return this.#succeedWithState(name, 'enabled');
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

/** Returns the values that the agent proposes. Throws for one that only the user may enter, or that does not exist. */
function readProposedValues(
  { params }: ToggleRequest,
  definitions: readonly MarketParameter[],
): Record<string, string> | undefined {
  if (params?.parameters === undefined) return undefined;
  const values = z.record(z.string(), z.string()).parse(params.parameters);
  for (const key of Object.keys(values)) {
    const definition = definitions.find((known) => known.key === key);
    if (!definition) {
      const known = definitions.map(describeParameter).join('; ') || 'none';
      throw new Error(`The connector has no value "${key}". It takes: ${known}`);
    }
    if (definition.sensitive)
      throw new Error(`Only the user can enter "${key}", under Add-ons, Connectors`);
  }
  return values;
}

/** Says what an installed connector would run with the values that the agent proposes. */
function describeProposedValues(
  record: ConnectorRecord,
  request: ChangeRequest,
  t: PageTranslator,
): ChangeDescription {
  const { displayName: name, config, configRevision } = record;
  const values = readProposedValues(request, getMarketServerParameters(config));
  if (!values) return { name };
  const own = Object.values(config._parameters ?? {});
  const filled = { ...config, _parameters: { ...config._parameters, ...values } };
  return {
    name,
    ...describeServer(renderMarketServerConfig(filled), t, (value) => own.includes(value)),
    params: { ...request.params, configRevision },
  };
}
