import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ConnectorLifecycle } from '#main/lib/mcp/lifecycle/connector-lifecycle.ts';
import {
  type AppleConnectorFailure,
  type AppleConnectorId,
  appleConnectorIds,
  type AppleConnectorsStatus,
} from '#shared/app-connectors/apple.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  APPLE_CONNECTORS_META,
  APPLE_LIFECYCLE_ID,
  getAppleChildLifecycleId,
  isAppleConnectorId,
} from './connector-meta.ts';
import { PermissionDeniedError } from './jxa/errors.ts';
import type { ExecuteJxa } from './jxa/execute-jxa.ts';
import { checkPermission } from './permission-probe.ts';
import type { InProcessPoolEntry } from './pool-entry.ts';
import { AppleCalendarMcpServer } from './servers/apple-calendar-server.ts';
import { AppleContactsMcpServer } from './servers/apple-contacts-server.ts';
import { AppleMailMcpServer } from './servers/apple-mail-server.ts';
import type { AppleMcpServer } from './servers/apple-mcp-server.ts';
import { AppleNotesMcpServer } from './servers/apple-notes-server.ts';
import { AppleRemindersMcpServer } from './servers/apple-reminders-server.ts';

interface Deps {
  platform: string;
  executeJxa: ExecuteJxa;
  entry: InProcessPoolEntry;
  settings: {
    isEnabled: (scope: LocalIdentityScope, id: AppleConnectorId) => boolean;
    setEnabled: (scope: LocalIdentityScope, id: AppleConnectorId, isEnabled: boolean) => void;
  };
  lifecycle: Pick<
    ConnectorLifecycle,
    | 'markConnectorInstalled'
    | 'markConnectorReadyIfInstalled'
    | 'markConnectorNotReady'
    | 'markConnectorUninstalled'
  >;
  /** Throws if the account's policy rules the connectors out. */
  assertAllowed: () => void;
  /** The application's English name. */
  productName: string;
  log: CategoryLogger;
}

const APPLE_CONNECTOR_SERVER_CLASSES = {
  calendar: AppleCalendarMcpServer,
  contacts: AppleContactsMcpServer,
  mail: AppleMailMcpServer,
  notes: AppleNotesMcpServer,
  reminders: AppleRemindersMcpServer,
} as const;

/** Lets agents use Calendar, Contacts, Mail, Notes and Reminders. The user switches on each of them. */
export class AppleConnectors {
  readonly #deps: Deps;
  readonly #activeServers = new Map<AppleConnectorId, AppleMcpServer>();
  readonly #connectorErrors = new Map<AppleConnectorId, AppleConnectorFailure>();
  readonly #changed = new Emitter();
  /** Two changes of one connector must not overlap, or it would get two servers. */
  readonly #changing = new KeyedMutex();

  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async getAppleConnectorsStatus(): Promise<AppleConnectorsStatus> {
    const scope = requireChatIdentityScope();
    const connectors = appleConnectorIds.map((id) => {
      const failure = this.#connectorErrors.get(id);
      return {
        id,
        appName: APPLE_CONNECTORS_META[id].appName,
        enabled: this.#deps.settings.isEnabled(scope, id),
        registered: this.#activeServers.has(id),
        ...(failure && { failure }),
      };
    });
    return { isMacOS: this.#isMacOS, connectors };
  }

  /** Switches a connector on. Throws if macOS does not let this application control the other one. */
  async enableAppleConnector(connectorId: string): Promise<void> {
    if (!this.#isMacOS) throw new Error('Apple Connectors are only available on macOS');
    const id = requireConnectorId(connectorId);
    const scope = requireChatIdentityScope();
    this.#deps.assertAllowed();
    await this.#changing.run(id, () => this.#enable(id, scope)).finally(() => this.#changed.emit());
  }

  async disableAppleConnector(connectorId: string): Promise<void> {
    const id = requireConnectorId(connectorId);
    const { settings, entry } = this.#deps;
    const scope = requireChatIdentityScope();
    await this.#changing.run(id, async () => {
      assertLocalIdentityScope(scope);
      settings.setEnabled(scope, id, false);
      entry.markDisabled(scope, APPLE_CONNECTORS_META[id].poolName);
      this.#connectorErrors.delete(id);
      await this.#unregister(id);
    });
    this.#changed.emit();
  }

  /** Brings back the connectors that the identity has switched on. Their applications stay closed until they are used. */
  async initAppleConnectorsOnStartup(): Promise<void> {
    if (!this.#isMacOS) return;
    const { settings, lifecycle, log } = this.#deps;
    const scope = requireChatIdentityScope();
    const enabled = appleConnectorIds.filter((id) => settings.isEnabled(scope, id));
    if (enabled.length === 0) return;
    this.#deps.assertAllowed();
    for (const id of enabled) {
      try {
        await this.#changing.run(id, () => this.registerAppleConnector(id, scope));
      } catch (error) {
        assertLocalIdentityScope(scope);
        const message = errorMessage(error);
        this.#connectorErrors.set(id, { message, isDenied: false });
        log.error('Failed to restore Apple connector', { id, error: message });
        continue;
      }
      lifecycle.markConnectorInstalled(APPLE_LIFECYCLE_ID);
      lifecycle.markConnectorInstalled(getAppleChildLifecycleId(id));
      this.#markReady(id);
    }
    this.#changed.emit();
  }

  /** Takes the connectors away from the identity that leaves. Its choices stay. */
  async teardownAllAppleConnectors(): Promise<void> {
    await Promise.all(
      appleConnectorIds.map((id) => this.#changing.run(id, () => this.#unregister(id))),
    );
    this.#connectorErrors.clear();
    this.#changed.emit();
  }

  /** Starts or stops the connectors after the account's policy has changed. */
  async reconcileAccess(): Promise<void> {
    try {
      this.#deps.assertAllowed();
    } catch {
      await this.teardownAllAppleConnectors();
      return;
    }
    await this.initAppleConnectorsOnStartup();
  }

  async uninstallAppleConnectors(): Promise<void> {
    const { lifecycle } = this.#deps;
    for (const id of appleConnectorIds) {
      await this.disableAppleConnector(id);
      lifecycle.markConnectorUninstalled(getAppleChildLifecycleId(id));
    }
    lifecycle.markConnectorUninstalled(APPLE_LIFECYCLE_ID);
  }

  /** Offers the connector's tools to agents, unless it does so already. */
  async registerAppleConnector(id: AppleConnectorId, scope: LocalIdentityScope): Promise<void> {
    if (this.#activeServers.has(id)) return;
    const { entry, executeJxa, log } = this.#deps;
    const { poolName, displayName } = APPLE_CONNECTORS_META[id];
    const server = await entry.registerConnectorToPool({
      scope,
      poolName,
      displayName,
      logTag: `Apple connector (${id})`,
      createServer: () => new APPLE_CONNECTOR_SERVER_CLASSES[id]({ executeJxa, log }),
    });
    this.#activeServers.set(id, server);
  }

  get #isMacOS(): boolean {
    return this.#deps.platform === 'darwin';
  }

  async #enable(id: AppleConnectorId, scope: LocalIdentityScope): Promise<void> {
    const { lifecycle, settings, log } = this.#deps;
    const { appName } = APPLE_CONNECTORS_META[id];
    log.info('Enabling Apple connector', { id, appName });
    lifecycle.markConnectorInstalled(APPLE_LIFECYCLE_ID);
    lifecycle.markConnectorInstalled(getAppleChildLifecycleId(id));
    await this.#requirePermission(id);
    assertLocalIdentityScope(scope);
    await this.registerAppleConnector(id, scope);
    this.#markReady(id);
    settings.setEnabled(scope, id, true);
    this.#connectorErrors.delete(id);
    log.info('Apple connector enabled', { id, appName });
  }

  async #requirePermission(id: AppleConnectorId): Promise<void> {
    const permission = await checkPermission(id, this.#deps);
    if (permission.granted) return;
    const { appName } = APPLE_CONNECTORS_META[id];
    const isDenied = permission.error === 'permission_denied';
    const message = isDenied
      ? `Permission denied: ${this.#deps.productName} is not authorized to control ${appName}`
      : permission.error || 'Permission check failed';
    this.#connectorErrors.set(id, { message, isDenied });
    throw isDenied ? new PermissionDeniedError(appName) : new Error(message);
  }

  #markReady(id: AppleConnectorId): void {
    this.#deps.lifecycle.markConnectorReadyIfInstalled(getAppleChildLifecycleId(id));
    this.#deps.lifecycle.markConnectorReadyIfInstalled(APPLE_LIFECYCLE_ID);
  }

  async #unregister(id: AppleConnectorId): Promise<void> {
    const server = this.#activeServers.get(id);
    if (!server) return;
    const { entry, lifecycle } = this.#deps;
    const { poolName } = APPLE_CONNECTORS_META[id];
    await entry.unregisterConnectorFromPool({
      poolName,
      server,
      logTag: `Apple connector (${id})`,
    });
    this.#activeServers.delete(id);
    lifecycle.markConnectorNotReady(getAppleChildLifecycleId(id));
    if (this.#activeServers.size === 0) lifecycle.markConnectorNotReady(APPLE_LIFECYCLE_ID);
  }
}

function requireConnectorId(id: string): AppleConnectorId {
  if (!isAppleConnectorId(id)) throw new Error(`Unknown Apple connector: ${id}`);
  return id;
}
