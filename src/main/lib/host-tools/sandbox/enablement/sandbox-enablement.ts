import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ShellEnvironmentChoice,
  ShellExecutionEnvironment,
} from '../../shell/execution-environment.ts';
import type { SandboxService } from '../../shell/sandbox-service.ts';
import type { HostPreparationStatus } from '../../shell/sandbox-backend.ts';

interface Deps {
  platform: NodeJS.Platform;
  choice: ShellEnvironmentChoice;
  sandbox: Pick<SandboxService, 'getHostPreparationStatus' | 'prepareHost' | 'repairHost'>;
  recovery: { recover: (fault: string, steps: RecoverySteps) => Promise<void> };
  /** Tells the user that commands now run in the sandbox. */
  notifyEnabled: () => void;
  /** Tells the user that commands no longer run in the sandbox. */
  notifyFallback: (reason: string) => void;
  log: CategoryLogger;
}

export interface RecoverySteps {
  probe: () => Promise<HostPreparationStatus>;
  repair: (allowElevation: boolean, signal: AbortSignal) => Promise<void>;
}

interface EnablementOptions {
  /** Lets Windows ask for administrator rights. */
  allowElevation?: boolean;
}

interface EnablementResult {
  success: boolean;
  environment: ShellExecutionEnvironment;
  /** Says why the change failed. */
  reason?: string;
}

/** Switches the sandbox on and off, for the user and for the rollout, and checks the host at start-up. */
export class SandboxEnablement {
  readonly #deps: Deps;
  #elevationPrompt: { id: string; platform: 'win32' } | undefined;
  #promptCount = 0;
  #isPromptDismissed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async setSandboxExecutionEnabledByUser(
    enabled: boolean,
    options: EnablementOptions = {},
  ): Promise<EnablementResult> {
    const { choice, platform, log } = this.#deps;
    choice.beginUserExecutionEnvironmentChange();
    const repair = platform === 'win32' && enabled;
    const result = await this.#setSandboxExecutionEnabled(enabled, {
      ...options,
      source: 'user',
      repair,
    });
    if (result.success) {
      choice.setSandboxPreference(enabled);
      this.#elevationPrompt = undefined;
      log.info('Sandbox user preference updated', { enabled, environment: result.environment });
    }
    return result;
  }

  /** Switches the sandbox on unless the user has chosen. If that needs administrator rights, the user is asked. */
  async enableAutomatically(): Promise<void> {
    const { choice, sandbox } = this.#deps;
    const isWanted = (): boolean =>
      choice.getSandboxPreference() === null && choice.getShellExecutionEnvironment() === 'local';
    if (!isWanted() || choice.isExecutionEnvironmentManagedByPolicy()) return;
    const { ready, requiresElevation } = await sandbox.getHostPreparationStatus();
    if (!isWanted()) return;
    if (!ready && requiresElevation) {
      this.requestElevationConfirmation();
      return;
    }
    const options = { source: 'system', repair: false } as const;
    const { success } = await this.#setSandboxExecutionEnabled(true, options);
    if (success) this.#deps.notifyEnabled();
  }

  /** On Windows, repairs a host that is no longer prepared, or falls back to the local environment. */
  async reconcileSandboxHostOnStartup(isCurrent: () => boolean = () => true): Promise<void> {
    const { platform, choice, sandbox, recovery, notifyFallback, log } = this.#deps;
    const applies = (): boolean =>
      isCurrent() && choice.getShellExecutionEnvironmentStatus().environment === 'vzx';
    if (platform !== 'win32' || !applies()) return;
    const probe = () => sandbox.getHostPreparationStatus();
    const status = await probe().catch((error: unknown) => {
      // Commands refuse to run while the sandbox is broken, which is safer than running them outside it.
      log.warn('Failed to read the sandbox host status', { reason: errorMessage(error) });
    });
    if (!status || status.ready || !applies()) return;
    const { repairFault: fault, reason } = status;
    if (fault) {
      const repair: RecoverySteps['repair'] = (allowElevation, signal) =>
        sandbox.repairHost({ allowElevation, fault, signal });
      return recovery.recover(fault, { probe, repair });
    }
    if (choice.isExecutionEnvironmentManagedByPolicy()) return;
    choice.setShellExecutionEnvironment('local', 'system');
    log.warn('Reset stale sandbox execution environment because host is not prepared', { reason });
    notifyFallback(reason ?? '');
  }

  requestElevationConfirmation(): void {
    if (this.#elevationPrompt || this.#isPromptDismissed) return;
    this.#elevationPrompt = { id: `sandbox-auto-enable-${++this.#promptCount}`, platform: 'win32' };
    this.#deps.log.info('Sandbox elevation confirmation requested', {
      platform: 'win32',
      reasonCode: 'admin_confirmation_required',
      privilegeState: 'administrator-limited',
    });
  }

  getElevationPrompt(): { id: string; platform: 'win32' } | undefined {
    return this.#elevationPrompt;
  }

  /** No further prompt is raised until the application restarts. */
  dismissElevationPrompt(): void {
    this.#elevationPrompt = undefined;
    this.#isPromptDismissed = true;
  }

  async #setSandboxExecutionEnabled(
    enabled: boolean,
    options: EnablementOptions & { source: 'user' | 'system'; repair: boolean },
  ): Promise<EnablementResult> {
    const { choice } = this.#deps;
    const generation = choice.getShellSettingsGeneration();
    try {
      if (choice.isExecutionEnvironmentManagedByPolicy())
        throw new Error('The organisation manages the sandbox.');
      if (enabled) await this.#prepareHost(options);
      if (generation !== choice.getShellSettingsGeneration())
        throw new Error('The setting was changed meanwhile.');
      choice.setShellExecutionEnvironment(enabled ? 'vzx' : 'local', options.source);
      return { success: true, environment: choice.getShellExecutionEnvironment() };
    } catch (error) {
      const reason = errorMessage(error);
      this.#deps.log.warn('Failed to switch the sandbox', { enabled, reason });
      return { success: false, environment: choice.getShellExecutionEnvironment(), reason };
    }
  }

  async #prepareHost({
    repair,
    allowElevation = false,
  }: EnablementOptions & { repair: boolean }): Promise<void> {
    const { sandbox, choice } = this.#deps;
    const status = repair ? await sandbox.getHostPreparationStatus() : undefined;
    if (status && !status.ready)
      await sandbox.repairHost({ allowElevation, fault: status.repairFault });
    await sandbox.prepareHost();
    const { available, unavailableReason } = choice.getShellExecutionEnvironmentStatus().sandbox;
    if (!available)
      throw new Error(unavailableReason ?? 'The sandbox is switched off for this account.');
  }
}
