import { isDeepStrictEqual } from 'node:util';
import { errorName } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { ManagedCli } from '../extensions.ts';
import { ConnectorServiceError } from '../service-error.ts';
import type { CliServerConfig } from './cli-config.ts';

/** The account, organisation and mode that an operation was started for. */
export interface CliContextSource {
  /** Identifies the signed-in session. */
  getAuthSession: () => unknown;
  getCurrentOrgId: () => string | undefined;
  appModeId: () => string;
}

interface Deps extends CliContextSource {
  managedCli: () => ManagedCli;
  parseCliConfig: (serverName: string, entry: StoredServerConfig) => CliServerConfig | null;
  log: CategoryLogger;
}

/** Brings the command-line tool of a connector in line after the connector was switched on. */
export class CliCommitSteps {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the connector changes meanwhile, because its tool would then belong to an older configuration. */
  async activateCommittedHttpCli(
    name: string,
    entry: StoredServerConfig,
    isCommitted: () => boolean,
  ): Promise<void> {
    assertCommitted(isCommitted);
    const managedCli = this.#deps.managedCli();
    const definition = await managedCli.prepareHttpCliDefinition(name, entry);
    const isCurrent = (): boolean => isCommitted() && definition.isCurrent();
    assertCommitted(isCurrent);
    const config = this.#deps.parseCliConfig(name, definition.config);
    if (!config) throw new ConnectorServiceError('IDENTITY_CLI_CONFIG_MISMATCH');
    const state = managedCli.getCliState(name);
    if (state?.status !== 'ready' || !isDeepStrictEqual(state.config, config)) {
      await managedCli.prepareCliOnEnable(name, config, isCurrent);
    }
    assertCommitted(isCurrent);
  }

  /** Returns a function that throws once the account, its organisation or the application's mode has changed. */
  captureKibuyCliContext(): () => void {
    const read = (): unknown[] => {
      const { getAuthSession, getCurrentOrgId, appModeId } = this.#deps;
      return [getAuthSession(), getCurrentOrgId(), appModeId()];
    };
    const captured = read();
    return () => {
      if (read().every((value, index) => value === captured[index])) return;
      const message = 'Connector context changed; retry the operation';
      throw new ConnectorServiceError('MCP_CONTEXT_CHANGED', message);
    };
  }

  /** Leaves the connector switched on if only its tool fails. */
  async prepareCommittedKibuyCli(
    name: string,
    entry: StoredServerConfig,
    isCommitted: () => boolean,
    assertContext: () => void,
  ): Promise<void> {
    assertCommitted(isCommitted);
    try {
      await this.#reconcileKibuyCli(name, entry, isCommitted, assertContext);
    } catch (error) {
      assertCommitted(isCommitted);
      const errorClass = error instanceof Error ? errorName(error) : 'UnknownError';
      this.#deps.log.warn('Kibuy MCP enabled but CLI reconcile failed', { name, errorClass });
    }
    assertCommitted(isCommitted);
  }

  async #reconcileKibuyCli(
    name: string,
    entry: StoredServerConfig,
    isCommitted: () => boolean,
    assertContext: () => void,
  ): Promise<void> {
    const managedCli = this.#deps.managedCli();
    if (!entry.cli) {
      await managedCli.teardownCliOnDisable(name, { preserveMcpAuthorization: true });
      return;
    }
    assertContext();
    const definition = await managedCli.prepareKibuyCliDefinition(name, entry);
    assertContext();
    if (!definition || definition.replacesCli) {
      throw new Error('Published CLI definition changed while enabling');
    }
    const isCurrent = (): boolean => isCommitted() && definition.isCurrent();
    await managedCli.prepareCliOnEnable(name, definition.config, isCurrent);
    if (!definition.isCurrent()) throw new Error('CLI connector operation was cancelled');
  }
}

function assertCommitted(isCommitted: () => boolean): void {
  if (isCommitted()) return;
  const message = 'Connector changed while enabling; retry the operation';
  throw new ConnectorServiceError('MCP_ENABLE_SUPERSEDED', message);
}
