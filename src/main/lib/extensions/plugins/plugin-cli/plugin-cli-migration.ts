import path from 'node:path';
import * as z from 'zod';
import {
  onPluginCliMigrationEnabled,
  pluginCliMigrationGate,
} from '#main/lib/config/gates/catalogue.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getPluginService, type PluginService } from '../plugin-service.ts';
import { PluginCliInstalls } from './plugin-cli-installs.ts';

const migrationSucceeded = defineSetting({
  key: 'internal:pluginCliMigrationSucceeded',
  schema: z.boolean(),
  default: false,
  scope: 'identity',
});

interface Deps {
  isEnabled: () => boolean;
  onEnabled: (listener: () => Promise<void>) => Dispose;
  hasSucceeded: () => boolean;
  markSucceeded: () => void;
  service: Pick<PluginService, 'scanInstalledPluginsForRuntimeCompatibility'>;
  installs: () => Pick<PluginCliInstalls, 'synchronize'>;
  log: CategoryLogger;
}

/** Hands the installed plugins to the plugin command line: once at start-up, and whenever its gate opens. */
export class PluginCliMigration {
  readonly #deps: Deps;
  readonly #reconciliation = new SingleFlight<'all', void>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async runPluginCliStartupSync(reason: string): Promise<void> {
    const { isEnabled, hasSucceeded, markSucceeded, log } = this.#deps;
    if (!isEnabled()) {
      log.info('Plugin CLI migration skipped: feature disabled', { reason });
      return;
    }
    if (hasSucceeded()) {
      log.info('Plugin CLI migration skipped: already succeeded', { reason });
      return;
    }
    await this.#synchronize();
    markSucceeded();
  }

  registerPluginCliReconciliationOnGateEnabled(): Dispose {
    return this.#deps.onEnabled(() => this.reconcile('feature_enabled'));
  }

  async reconcile(reason: string): Promise<void> {
    const { isEnabled, log } = this.#deps;
    if (!isEnabled()) {
      log.info('Plugin CLI reconciliation skipped: feature disabled', { reason });
      return;
    }
    if (this.#reconciliation.isRunning('all')) {
      log.info('Plugin CLI reconciliation skipped: already running', { reason });
    }
    await this.#reconciliation.run('all', () => this.#synchronize());
  }

  async #synchronize(): Promise<void> {
    const { service, installs } = this.#deps;
    await installs().synchronize(await service.scanInstalledPluginsForRuntimeCompatibility());
  }
}

/** Returns a thrown value for the log: an error's stack, an object's identifying fields, or its text. */
export function describeFailure(error: unknown): string {
  if (error instanceof Error) return error.stack ?? error.message;
  if (typeof error !== 'object' || error === null) return String(error);
  const { name, message, code } = error as Record<string, unknown>;
  const isCode = typeof code === 'string' || typeof code === 'number';
  return JSON.stringify({ name, message, ...(isCode && { code }) });
}

let migration: PluginCliMigration | undefined;

export function getPluginCliMigration(): PluginCliMigration {
  migration ??= new PluginCliMigration({
    isEnabled: pluginCliMigrationGate.get,
    onEnabled: onPluginCliMigrationEnabled,
    hasSucceeded: () => getSetting(migrationSucceeded),
    markSucceeded: () => setSetting(migrationSucceeded, true),
    service: getPluginService(),
    installs: () =>
      new PluginCliInstalls({
        file: path.join(getPluginService().getUserPluginsDir(), 'plugin-cli', 'installed.json'),
      }),
    log: createCategoryLogger('Plugins'),
  });
  return migration;
}
