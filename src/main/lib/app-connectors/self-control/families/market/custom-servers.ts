import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ActionConfirmations } from '#main/lib/capabilities/action-confirmation.ts';
import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
} from '#main/lib/capabilities/capability.ts';
import { reportChange } from '#main/lib/capabilities/change-reporter.ts';
import { buildConfirmationDeniedResult } from '#main/lib/capabilities/denied-results.ts';
import type { ConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { isUserCustomMcpServerEntry } from '#main/lib/mcp/connector-service/custom-entries.ts';
import { assertConnectorAccess } from '#main/lib/mcp/connector-service/manual-approval.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { refuseOperation, type ServerSignIn } from './server-sign-in.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'list'>;
  service: Pick<McpService, 'setServerEnabled' | 'status'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  signIn: Pick<ServerSignIn, 'reset' | 'start'>;
  confirmations: ActionConfirmations;
  log: CategoryLogger;
}

const kind = 'Custom MCP server';

/** Switches the connectors that the user has configured. The user is asked each time, because they run programs. */
export class CustomServers {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  queryCustomServers(): CapabilityResult {
    const records = this.#deps.store
      .list(requireChatIdentityScope())
      .filter(isUserCustomMcpServerEntry);
    return succeed(`Found ${records.length} custom MCP server(s)`, {
      servers: records.map((record) => this.#describe(record)),
    });
  }

  queryCustomServer(name: string): CapabilityResult {
    const record = this.#find(name);
    return record ? succeed(undefined, this.#describe(record)) : customMcpNotFound(name);
  }

  enableCustomServer(name: string, request: CapabilityRequest): Promise<CapabilityResult> {
    return this.#toggle(name, request, true);
  }

  disableCustomServer(name: string, request: CapabilityRequest): Promise<CapabilityResult> {
    return this.#toggle(name, request, false);
  }

  executeCustomServerOp(
    name: string,
    { params = {} }: Pick<CapabilityRequest, 'params'>,
  ): Promise<CapabilityResult> {
    return this.#report('signed in or out', name, async () => {
      const { operation } = params;
      const refusal = refuseOperation(operation);
      if (refusal) return refusal;
      return operation === 'auth' ? this.authCustomServer(name) : this.resetCustomServerAuth(name);
    });
  }

  async authCustomServer(name: string): Promise<CapabilityResult> {
    const record = this.#find(name);
    return record ? this.#deps.signIn.start(record) : customMcpNotFound(name);
  }

  async resetCustomServerAuth(name: string): Promise<CapabilityResult> {
    const record = this.#find(name);
    return record ? this.#deps.signIn.reset(record, kind) : customMcpNotFound(name);
  }

  #toggle(name: string, request: CapabilityRequest, enabled: boolean): Promise<CapabilityResult> {
    const { service, accessPolicy, confirmations } = this.#deps;
    const { requestContext, signal } = request;
    const action = enabled ? 'enable' : 'disable';
    return this.#report(`${action}d`, name, async () => {
      const record = this.#find(name);
      if (!record) return customMcpNotFound(name);
      if (enabled) assertConnectorAccess(accessPolicy(), record, 'enable');
      const { config, configRevision } = record;
      const question = { ...requestContext, action, name, config } as const;
      const decision = await confirmations.requestMcpConfigConfirmation(question, signal);
      signal.throwIfAborted();
      if (!decision.approved) return buildConfirmationDeniedResult(decision, action, name);
      // The user has agreed to run this program, and not another one.
      if (this.#find(name)?.configRevision !== configRevision) {
        return fail(`${kind} "${name}" was changed while the user was asked. Nothing was done.`);
      }
      await service.setServerEnabled(requireChatIdentityScope(), name, enabled);
      return succeed(`${kind} "${name}" ${action}d`);
    });
  }

  #find(name: string): ConnectorRecord | undefined {
    const record = this.#deps.store.byName(requireChatIdentityScope(), name);
    return record && isUserCustomMcpServerEntry(record) ? record : undefined;
  }

  #describe({ name, displayName, enabled }: ConnectorRecord) {
    const { status, error, tools } =
      this.#deps.service.status.getCachedStatus(requireChatIdentityScope(), name) ?? {};
    return {
      key: `nuvikwork.settings.connector.custom.${name}`,
      name,
      displayName,
      enabled,
      status: enabled ? (status ?? 'pending') : 'disabled',
      ...(enabled && { error, tools }),
    };
  }

  #report(
    word: string,
    name: string,
    work: () => Promise<CapabilityResult>,
  ): Promise<CapabilityResult> {
    return reportChange(this.#deps.log, { done: `${kind} ${word}`, fields: { name } }, work);
  }
}

function customMcpNotFound(name: string): CapabilityResult {
  return fail(`${kind} not found: ${name}`);
}
