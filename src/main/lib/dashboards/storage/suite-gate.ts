import {
  assertLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getPluginMarket } from '#main/lib/extensions/plugin-market/plugin-market.ts';
import { subscribePluginCatalogChanged } from '#main/lib/extensions/plugins/catalog-events.ts';
import { getPluginService } from '#main/lib/extensions/plugins/plugin-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { UnifiedPlugin } from '#shared/plugins/plugin-records.ts';

/** A plugin with this folder name takes the place of the suite that comes with the application. */
const suiteFolder = 'dashboard-suite';
const minimumVersion = '1.0.0';

type UnavailableReason = 'installed-suite-unavailable' | 'local-suite-outdated';
type SuiteState = { status: 'ready' } | { status: 'unavailable'; reason: UnavailableReason };

export type SuiteInstall = Pick<
  UnifiedPlugin,
  'disabled' | 'installedVersion' | 'marketPluginId' | 'version'
> & { source: UnifiedPlugin['source'] | 'application' };

/** An outdated suite that the market can replace. */
interface UpgradableSuite {
  installed: SuiteInstall;
  pluginId: string;
}

const ownSuite: SuiteInstall = {
  source: 'application',
  version: minimumVersion,
  disabled: false,
};

/** Says whether one identity can use dashboards. */
export class SuiteGateEntry {
  readonly scope: LocalIdentityScope | undefined;
  #state: SuiteState = { status: 'ready' };

  constructor(scope: LocalIdentityScope | undefined) {
    this.scope = scope;
  }

  get state(): SuiteState {
    return this.#state;
  }

  publish(state: SuiteState): void {
    this.#state = state;
  }

  assertCurrent(): void {
    if (this.scope) assertLocalIdentityScope(this.scope);
  }
}

/** Returns the numbers of a semantic version, or null if the text is none. */
export function parseVersion(text: string): { parts: number[]; prerelease: boolean } | null {
  const number = '(0|[1-9]\\d*)';
  const identifier = '(?:0|[1-9]\\d*|\\d*[a-zA-Z-][\\da-zA-Z-]*)';
  const prerelease = `(-${identifier}(?:\\.${identifier})*)?`;
  const build = '(?:\\+[\\da-zA-Z-]+(?:\\.[\\da-zA-Z-]+)*)?';
  const pattern = new RegExp(`^${number}\\.${number}\\.${number}${prerelease}${build}$`);
  const match = pattern.exec(text);
  if (!match) return null;
  const parts = match.slice(1, 4).map(Number);
  return parts.every(Number.isSafeInteger) ? { parts, prerelease: match[4] !== undefined } : null;
}

/** Publishes whether the installed suite can be used. Returns one that has to be upgraded first. */
export function applyInstalledGate(
  entry: SuiteGateEntry,
  installs: readonly SuiteInstall[],
  minimum: string,
): UpgradableSuite | undefined {
  const [installed] = installs.length === 1 ? installs : [];
  let reason: UnavailableReason = 'installed-suite-unavailable';
  if (installed && !installed.disabled) {
    const version = installed.installedVersion ?? installed.version ?? '';
    if (parseVersion(version) && compareVersions(version, minimum) >= 0) {
      entry.publish({ status: 'ready' });
      return undefined;
    }
    const { source, marketPluginId: pluginId } = installed;
    if (source === 'market' && pluginId) return { installed, pluginId };
    reason = 'local-suite-outdated';
  }
  const { state } = entry;
  if (state.status === 'ready' || state.reason !== reason) {
    entry.publish(unavailableState(reason, installs));
  }
  return undefined;
}

export function unavailableState(
  reason: UnavailableReason,
  installs: readonly SuiteInstall[] | undefined,
): SuiteState {
  createCategoryLogger('Dashboards').warn('Dashboard suite unavailable', {
    reason,
    matchCount: installs?.length ?? null,
    installations: installs?.map((install) => {
      const version = install.installedVersion ?? install.version;
      return {
        source: install.source,
        hasMarketPluginId: Boolean(install.marketPluginId),
        disabled: install.disabled,
        version: version === undefined ? null : parseVersion(version) ? version : 'invalid',
      };
    }),
  });
  return { status: 'unavailable', reason };
}

/** Reads the installed plugins again. Returns the suite if it has to be upgraded first. */
export async function reobserveInstalledEntry(
  entry: SuiteGateEntry,
  minimum: string,
  listInstalls: () => Promise<SuiteInstall[]> = listSuites,
): Promise<UpgradableSuite | undefined> {
  const { scope } = entry;
  // Dashboards that all accounts share come from before there were suites.
  if (!scope) return undefined;
  try {
    entry.assertCurrent();
    const installs = await runWithChatIdentityScope(scope, listInstalls);
    entry.assertCurrent();
    return applyInstalledGate(entry, installs, minimum);
  } catch (error) {
    if (isCurrent(entry)) {
      const log = createCategoryLogger('Dashboards');
      log.warn('Dashboard suite local observation failed', { error: errorMessage(error) });
    }
    return undefined;
  }
}

let current: { entry: SuiteGateEntry; observation: Promise<void> } | undefined;
/** The outdated suites that this process has tried to upgrade, so that one without a newer version is tried once. */
const attempts = new Set<string>();

/** Returns whether the running operation's identity can use its suite. The first call looks at its plugins. */
export async function isDashboardSuiteReady(scope = getChatIdentityScope()): Promise<boolean> {
  // An operation without an identity cannot use any dashboards.
  if (!scope) return true;
  if (!current?.entry.scope || !isSameIdentityScope(current.entry.scope, scope)) {
    const entry = new SuiteGateEntry(scope);
    current = { entry, observation: observe(entry) };
  }
  const { entry, observation } = current;
  await observation;
  return entry.state.status === 'ready';
}

/** Looks at the suite again whenever plugins change, until disposed. Calls `onChanged` if that changes the answer. */
export function followDashboardSuite(onChanged: () => void): Dispose {
  return subscribePluginCatalogChanged(() => {
    if (!current) return;
    const { entry } = current;
    const { status } = entry.state;
    current.observation = observe(entry).then(() => {
      if (entry.state.status !== status) onChanged();
    });
  });
}

async function observe(entry: SuiteGateEntry): Promise<void> {
  const outdated = await reobserveInstalledEntry(entry, minimumVersion);
  if (outdated && entry.scope) void upgrade(entry, entry.scope, outdated);
}

async function upgrade(
  entry: SuiteGateEntry,
  scope: LocalIdentityScope,
  { pluginId, installed }: UpgradableSuite,
): Promise<void> {
  const attempt = [scope.activationId, pluginId, installed.installedVersion].join('\n');
  if (attempts.has(attempt)) return;
  attempts.add(attempt);
  try {
    await runWithChatIdentityScope(scope, () =>
      getPluginMarket().installs.installMarketRemote({
        pluginId,
        action: 'update',
        entry: 'dashboards',
        targetFolderName: suiteFolder,
        conflictStrategy: 'upgrade',
        isAutomatic: true,
        assertCurrentScope: () => entry.assertCurrent(),
      }),
    );
  } catch (error) {
    const log = createCategoryLogger('Dashboards');
    log.warn('Failed to upgrade the dashboard suite', { error: errorMessage(error) });
  }
}

async function listSuites(): Promise<SuiteInstall[]> {
  const plugins = await getPluginService().listInstalledUnified();
  const installs = plugins.filter(({ folderName }) => folderName === suiteFolder);
  return installs.length > 0 ? installs : [ownSuite];
}

function isCurrent(entry: SuiteGateEntry): boolean {
  try {
    entry.assertCurrent();
    return true;
  } catch {
    return false;
  }
}
