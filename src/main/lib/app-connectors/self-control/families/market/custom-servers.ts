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
import type { ConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { isUserCustomMcpServerEntry } from '#main/lib/mcp/connector-service/custom-entries.ts';
import { assertConnectorAccess } from '#main/lib/mcp/connector-service/manual-approval.ts';
import type { McpService } from '#main/lib/mcp/connector-service/mcp-service.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { describeInstalled, refuseUnseen } from './approved-program.ts';
import { reportConnection } from './connection-report.ts';
import { refuseOperation, type ServerSignIn } from './server-sign-in.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'list'>;
  service: Pick<McpService, 'getServers' | 'setServerEnabled' | 'status'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  signIn: Pick<ServerSignIn, 'reset' | 'start'>;
  t: PageTranslator;
  log: CategoryLogger;
}

type ToggleRequest = Pick<CapabilityRequest, 'params'>;

const kind = 'Custom MCP server';

/** Switches the connectors that the user has configured. */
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

  /** Says what would change. Throws if there is no such connector. */
  describeChange(name: string, request: ChangeRequest): ChangeDescription {
    const record = this.#find(name);
    if (!record) throw new Error(`${kind} not found: ${name}`);
    return describeInstalled(record, request, this.#deps.t);
  }

  enableCustomServer(name: string, request: ToggleRequest): Promise<CapabilityResult> {
    return this.#report('enabled', name, async () => {
      const record = this.#find(name);
      if (!record) return customMcpNotFound(name);
      const refusal = refuseUnseen(record, request);
      if (refusal) return refusal;
      assertConnectorAccess(this.#deps.accessPolicy(), record, 'enable');
      return this.#toggle(name, true);
    });
  }

  disableCustomServer(name: string): Promise<CapabilityResult> {
    return this.#report('disabled', name, async () =>
      this.#find(name) ? this.#toggle(name, false) : customMcpNotFound(name),
    );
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

  async #toggle(name: string, isEnabled: boolean): Promise<CapabilityResult> {
    await this.#deps.service.setServerEnabled(requireChatIdentityScope(), name, isEnabled);
    if (!isEnabled) return succeed(`${kind} "${name}" disabled`);
    return succeed(`${kind} "${name}" enabled. ${await reportConnection(name, this.#deps)}`);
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
