import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ComputerUseStatus } from '#shared/mcp/computer-use.ts';
import type { ServerEnvironment } from '../servers/server-connection.ts';
import type { ComputerUseActivity } from './activity.ts';
import {
  getComputerUsePlatformSupport,
  getComputerUseUnsupportedMessage,
  type Machine,
} from './platform-support.ts';
import type { ProviderEntry } from './provider-entry.ts';
import { RuntimeClient } from './runtime-client.ts';
import { createConnectorRuntimeState } from './runtime-state.ts';
import type { ComputerUseRuntime } from './runtime/runtime-installer.ts';

interface Deps {
  machine: Machine;
  isIdentityMode: boolean;
  runtime: ComputerUseRuntime;
  entry: ProviderEntry;
  activity: ComputerUseActivity;
  environment: ServerEnvironment;
  syncSkills: () => Promise<unknown>;
  /** Keeps the record that the recommended connectors show. */
  lifecycle?: { markInstalled(): void; markReadyIfInstalled(): void };
  log: CategoryLogger;
}

interface State {
  windowsRuntimeInstallState?: 'installing' | 'prefetching' | 'failed';
  windowsRuntimeInstallError?: string;
  startupRestorePromise?: Promise<void>;
}

/** Gives the agents the tools of the computer-use runtime. Call it within an identity's scope. */
export class ComputerUseConnector {
  readonly #deps: Deps;
  readonly #state: State;
  readonly #isWindows: boolean;
  readonly #changed = new Emitter();
  /** Registrations and removals run in order, so that a disable is never overtaken by an earlier enable. */
  readonly #changes = new KeyedMutex();
  /** Kept outside the identity's state, so that the runtime can be ended after its identity has left. */
  #active: { client: RuntimeClient; scope: LocalIdentityScope } | undefined;

  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#isWindows = deps.machine.platform === 'win32';
    this.#state = createConnectorRuntimeState<State>(
      () => ({}),
      () => (deps.isIdentityMode ? requireChatIdentityScope() : undefined),
    );
  }

  async getComputerUseConnectorStatus(): Promise<ComputerUseStatus> {
    const { machine, runtime, entry } = this.#deps;
    const platform = getComputerUsePlatformSupport(machine);
    const isSupported = platform.isSupported && runtime.isOffered();
    const unsupportedReason = isSupported
      ? undefined
      : (platform.unsupportedReason ?? 'runtime_not_released');
    const runtimeReady = isSupported && runtime.isPresent();
    const runtimeVersion = runtimeReady ? await runtime.getLocalComputerUseVersion() : undefined;
    const scope = requireChatIdentityScope();
    const isInstalled = runtimeReady && entry.getFlag(scope, 'computerUseInstalled');
    const installState =
      this.#state.windowsRuntimeInstallState ?? (isInstalled ? 'installed' : 'not_installed');
    return {
      isSupported,
      unsupportedReason,
      platform: machine.platform,
      enabled: isSupported && entry.getFlag(scope, 'computerUseEnabled'),
      registered: this.#isRegistered(scope),
      runtimeReady,
      runtimeVersion,
      windowsInstallState: this.#isWindows ? installState : undefined,
      installError: this.#state.windowsRuntimeInstallError,
    };
  }

  async enableComputerUseConnector(): Promise<void> {
    const { entry, activity, lifecycle, log } = this.#deps;
    this.#assertSupported();
    await this.#change(async () => {
      const scope = requireChatIdentityScope();
      lifecycle?.markInstalled();
      await this.#register(scope);
      lifecycle?.markReadyIfInstalled();
      activity.dismissIndicator();
      activity.setNotifying(this.#isWindows);
      entry.setFlag(scope, 'computerUseEnabled', true);
    });
    log.info('Computer Use Connector enabled');
  }

  async installComputerUseConnector(): Promise<void> {
    this.#assertSupported();
    if (!this.#isWindows) return this.enableComputerUseConnector();
    await this.#installOnWindows('Connector', () => this.enableComputerUseConnector());
  }

  /** Downloads or updates the Windows runtime. A failure is only logged. */
  async prefetchComputerUseRuntime(): Promise<void> {
    const { machine, runtime, log } = this.#deps;
    if (!this.#isWindows || !getComputerUsePlatformSupport(machine).isSupported) return;
    const isInstalled = runtime.isPresent();
    const promoteWindowsRuntime = !this.#active;
    if (!isInstalled && !this.#state.windowsRuntimeInstallState) this.#setInstall('prefetching');
    try {
      const { updated, previousVersion, version } = await (isInstalled
        ? runtime.checkAndUpdateComputerUseBinary({ promoteWindowsRuntime })
        : runtime.prefetchComputerUseBinary());
      const mode = isInstalled ? 'update' : 'prefetch';
      const fields = { updated, from: previousVersion ?? '(none)', to: version, mode };
      log.info('Computer Use Windows runtime prepared', fields);
    } catch (error) {
      log.warn('Computer Use Windows runtime prepare failed', { error: errorMessage(error) });
    }
    if (isScopeCurrent() && this.#state.windowsRuntimeInstallState === 'prefetching') {
      this.#setInstall(undefined);
    }
  }

  async disableComputerUseConnector(): Promise<void> {
    const { entry, isIdentityMode, log } = this.#deps;
    await this.#change(async () => {
      const scope = requireChatIdentityScope();
      try {
        if (isIdentityMode) entry.persistDisabled(scope);
      } catch (error) {
        if (isScopeCurrent()) await this.#unregister().catch(() => {});
        throw error;
      }
      await this.#unregister({ persistDisabledFor: isIdentityMode ? undefined : scope });
      if (!isIdentityMode) entry.setFlag(scope, 'computerUseEnabled', false);
    });
    log.info('Computer Use Connector disabled');
  }

  /** The runtime's files stay, because the identities of this device share them. */
  async uninstallComputerUseConnector(): Promise<void> {
    await this.disableComputerUseConnector();
    this.#deps.entry.setFlag(requireChatIdentityScope(), 'computerUseInstalled', false);
    this.#setInstall(undefined);
  }

  /** Brings an enabled connector back after the start or a sign-in. */
  async initComputerUseConnectorOnStartup(): Promise<void> {
    const { isIdentityMode, machine } = this.#deps;
    if (isIdentityMode || !getComputerUsePlatformSupport(machine).isSupported) {
      return this.#restore();
    }
    const restore = (this.#state.startupRestorePromise ??= this.#restore());
    await restore.finally(() => {
      if (this.#state.startupRestorePromise !== restore) return;
      this.#state.startupRestorePromise = undefined;
    });
  }

  /** Ends the runtime and leaves the settings as they are. It needs no identity. */
  async teardownComputerUseConnector(): Promise<void> {
    const client = this.#active?.client;
    await this.#unregister();
    await client?.close();
  }

  async #restore(): Promise<void> {
    const { machine, entry, activity } = this.#deps;
    if (!getComputerUsePlatformSupport(machine).isSupported) return;
    await this.#change(async () => {
      const scope = requireChatIdentityScope();
      if (!entry.getFlag(scope, 'computerUseEnabled')) return;
      await this.#register(scope);
      activity.setNotifying(this.#isWindows);
    });
  }

  async #installOnWindows(what: string, enable?: () => Promise<void>): Promise<void> {
    const { runtime, entry, log } = this.#deps;
    entry.assertAllowed();
    this.#setInstall('installing');
    try {
      await runtime.ensureComputerUseBinary();
      await enable?.();
      entry.setFlag(requireChatIdentityScope(), 'computerUseInstalled', true);
      this.#setInstall(undefined);
      log.info(`Computer Use ${what} installed on Windows`);
    } catch (error) {
      log.error(`Failed to install Computer Use ${what} on Windows`, { error });
      if (isScopeCurrent()) this.#setInstall('failed', errorMessage(error));
      throw error;
    }
  }

  async #register(scope: LocalIdentityScope): Promise<void> {
    const { runtime, entry, activity, environment, syncSkills, log } = this.#deps;
    entry.assertAllowed();
    if (this.#isRegistered(scope)) return;
    await runtime.ensureComputerUseBinary();
    assertLocalIdentityScope(scope);
    await syncSkills();
    const client = await RuntimeClient.start({
      scope,
      config: await runtime.getServerConfig(),
      environment,
      isWindows: this.#isWindows,
      onCall: () => activity.showIndicator(),
      onLost: () => {
        activity.notifyRuntimeLost();
        void this.#unregister();
      },
      log,
    });
    void this.#active?.client.close();
    this.#active = { client, scope };
    try {
      await entry.register(scope, client);
    } catch (error) {
      await this.#unregister();
      throw error;
    }
  }

  async #unregister(options?: Parameters<ProviderEntry['remove']>[0]): Promise<void> {
    const { entry, activity, log } = this.#deps;
    const client = this.#active?.client;
    this.#active = undefined;
    try {
      await entry.remove(options);
    } finally {
      void client?.close();
      activity.dismissIndicator();
      activity.setNotifying(false);
      this.#changed.emit();
    }
    log.info('Computer Use Connector unregistered');
  }

  #isRegistered(scope: LocalIdentityScope): boolean {
    return this.#active !== undefined && isSameIdentityScope(this.#active.scope, scope);
  }

  #change(work: () => Promise<void>): Promise<void> {
    return this.#changes.run('connector', work).finally(() => this.#changed.emit());
  }

  #setInstall(state: State['windowsRuntimeInstallState'], error?: string): void {
    this.#state.windowsRuntimeInstallState = state;
    this.#state.windowsRuntimeInstallError = error;
    this.#changed.emit();
  }

  #assertSupported(): void {
    const { machine } = this.#deps;
    const { isSupported, unsupportedReason } = getComputerUsePlatformSupport(machine);
    if (isSupported) return;
    const message = getComputerUseUnsupportedMessage(unsupportedReason, machine);
    throw new CodedError('COMPUTER_USE_UNSUPPORTED', { message });
  }
}

function isScopeCurrent(): boolean {
  try {
    requireChatIdentityScope();
    return true;
  } catch {
    return false;
  }
}
