import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { followIdentity } from '#main/auth/identity/follow-identity.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  describeFailure,
  getPluginCliMigration,
} from '#main/lib/extensions/plugins/plugin-cli/plugin-cli-migration.ts';
import { getIdentityExtensionStore } from '#main/lib/extensions/identity-extensions/identity-extension-store.ts';
import { subscribePluginCatalogChanged } from '#main/lib/extensions/plugins/catalog-events.ts';
import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { getPluginRuntimePrewarm } from '#main/lib/extensions/plugin-runtime/runtime-prewarm.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getMcpRuntime } from '../mcp-runtime.ts';
import { createConnectorHost } from './connector-host.ts';
import { getPluginConnectors } from './plugin-connectors.ts';

/** Prepares the plugins of each identity that signs in, and runs their connectors. */
class PluginLifecycle {
  readonly #log = createCategoryLogger('Plugins');
  readonly #identity = getAuthManagerV2();
  readonly #store = getMcpRuntime().identityConnectorConfigOwner;
  readonly #connectors = getPluginConnectors();
  readonly #migration = getPluginCliMigration();
  #knownChoices = '';

  start(): Dispose {
    const activeScope = () => this.#identity.getLocalIdentityStatus().scope;
    const disposals = [
      getPluginService().attachConnectorHost(createConnectorHost(this.#connectors, activeScope)),
      followIdentity({
        accounts: this.#identity,
        activate: (scope) => businessAdmission.run(() => this.#prepare(scope)),
        log: this.#log,
      }),
      this.#store.onChanged((scope) => this.#runInBackground(scope, () => this.#follow(scope))),
      getIdentityExtensionStore().onChanged((scope) =>
        this.#runInBackground(scope, () => this.#connectors.synchronize(scope)),
      ),
      this.#migration.registerPluginCliReconciliationOnGateEnabled(),
      subscribePluginCatalogChanged(() => {
        const scope = activeScope();
        const prewarm = getPluginRuntimePrewarm();
        if (!scope) return;
        this.#runInBackground(scope, () => prewarm.buildTrackedUncachedConfigAfterSourceWrites());
      }),
    ];
    return () => disposeAll(disposals);
  }

  async #prepare(scope: LocalIdentityScope): Promise<void> {
    // The connector area initialises its storage on the same event, maybe later.
    this.#store.initialize(scope);
    await this.#attempt('prepare the manifests', () =>
      getPluginService().normalizeInstalledPluginManifestsForSdk(),
    );
    await this.#attempt('clean up connectors', () =>
      this.#connectors.cleanupOrphanedConnectors(scope),
    );
    await this.#attempt('start connectors', () => this.#connectors.synchronize(scope));
    await this.#migration
      .runPluginCliStartupSync('config_service_ready')
      .catch((error: unknown) => {
        this.#log.warn('Plugin CLI migration failed', { error: describeFailure(error) });
      });
    const isCurrent = (): boolean => isIdentityHostScopeCurrent(scope);
    await this.#attempt('load the plugins', () =>
      getPluginRuntimePrewarm().prewarmMainSessionPluginRuntimeConfig({ isCurrent }),
    );
  }

  /** Ignores changes that concern neither the names of connectors nor the switches of those of plugins. */
  async #follow(scope: LocalIdentityScope): Promise<void> {
    const { connectors, preferences } = this.#store.snapshot(scope);
    const names = connectors.map(({ name, source }) => [name, source]);
    const choices = JSON.stringify([scope, preferences.pluginConnectorEnabledList, names]);
    if (choices === this.#knownChoices) return;
    this.#knownChoices = choices;
    await this.#connectors.synchronize(scope);
  }

  /** One failing step does not prevent the next. */
  async #attempt(step: string, work: () => Promise<unknown>): Promise<void> {
    await work().catch((error: unknown) => {
      this.#log.warn('Failed to prepare the plugins', { step, error: errorMessage(error) });
    });
  }

  #runInBackground(scope: LocalIdentityScope, work: () => Promise<void>): void {
    const run = businessAdmission.run(() => runWithChatIdentityScope(scope, work));
    run.catch((error: unknown) => {
      this.#log.warn('Failed to update the plugins', { error: errorMessage(error) });
    });
  }
}

export function startPlugins(): Dispose {
  return new PluginLifecycle().start();
}
