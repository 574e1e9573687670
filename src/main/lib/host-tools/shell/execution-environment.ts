import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import { defineGate } from '#main/lib/config/gates/gate.ts';
import { nullOrBoolean } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isHarmony } from '#main/lib/system/entry-names.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { type SandboxState, vzxService } from './sandbox-service.ts';
import { VmV2Gate } from './vm-gate.ts';

/** "local" runs commands on the host, "vm" in a virtual machine and "vzx" in the sandbox. */
export type ShellExecutionEnvironment = 'local' | 'vm' | 'vzx';

type ChangeSource = 'user' | 'system';

export interface ShellExecutionEnvironmentStatus {
  environment: ShellExecutionEnvironment;
  /** True if the organisation's policy sets the environment. */
  managedByPolicy: boolean;
  sandbox: SandboxState;
}

interface Deps {
  managed: () => ShellExecutionEnvironment | undefined;
  sandbox: () => SandboxState;
  platform: string;
  /** The architecture of this process, which may differ from the machine's. */
  arch: string;
  hasSandboxLayer: boolean;
  isSandboxExecutionGateEnabled: () => boolean;
  vmGate: Pick<VmV2Gate, 'isVmV2GateEnabled' | 'isVmV2UserOverridden'>;
}

const usingVmSetting = defineSetting({
  key: 'usingVM',
  schema: z.unknown(),
  default: false,
  scope: 'device',
});
const explicitSetting = defineSetting({
  key: 'internal:shellExecutionEnvironment',
  schema: z.enum(['local', 'vm', 'vzx']).nullable(),
  default: null,
  scope: 'device',
});
const sandboxPreferenceSetting = defineSetting({
  key: 'internal:sandboxPreference',
  schema: z.boolean().nullable(),
  default: null,
  scope: 'device',
});

/** Decides where the agents' commands run. */
export class ShellEnvironmentChoice {
  readonly #deps: Deps;
  readonly #changes = new Emitter<{
    environment: ShellExecutionEnvironment;
    source: ChangeSource;
  }>();
  #generation = 0;

  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the environment for new turns. A managed one is returned even if it is unavailable. */
  getShellExecutionEnvironment(): ShellExecutionEnvironment {
    const { platform, arch, hasSandboxLayer, vmGate } = this.#deps;
    const managed = this.#deps.managed();
    if (managed) return managed;
    const explicit = getSetting(explicitSetting, { throwOnError: true });
    if (explicit === 'vzx') return hasSandboxLayer ? 'vzx' : 'local';
    const lacksVm =
      platform === 'linux' || isHarmony(platform) || (platform === 'win32' && arch === 'arm64');
    if (lacksVm) return 'local';
    if (explicit) return explicit;
    if (getSetting(usingVmSetting) === true) return 'vm';
    return vmGate.isVmV2GateEnabled() && !vmGate.isVmV2UserOverridden() ? 'vm' : 'local';
  }

  isExecutionEnvironmentManagedByPolicy(): boolean {
    return this.#deps.managed() !== undefined;
  }

  getShellExecutionEnvironmentStatus(): ShellExecutionEnvironmentStatus {
    const environment = this.getShellExecutionEnvironment();
    // The service's switch decides whether a sandbox is offered, and never hides one that is in use.
    const isOffered = environment === 'vzx' || this.#deps.isSandboxExecutionGateEnabled();
    const state = this.#deps.sandbox();
    const supported = this.#deps.hasSandboxLayer && state.supported;
    const available = supported && isOffered && state.available;
    return {
      environment,
      managedByPolicy: this.isExecutionEnvironmentManagedByPolicy(),
      sandbox: {
        supported,
        available,
        unavailableReason: available ? null : state.unavailableReason,
      },
    };
  }

  /** Returns a counter that grows with each change, so that slow work can detect a newer choice. */
  getShellSettingsGeneration(): number {
    return this.#generation;
  }

  /** Keeps slow automatic changes that are still under way from overwriting what the user is about to choose. */
  beginUserExecutionEnvironmentChange(): void {
    this.#generation++;
  }

  /** Returns null if the user has never switched the sandbox on or off. */
  getSandboxPreference(): boolean | null {
    return getSetting(sandboxPreferenceSetting, { throwOnError: true });
  }

  setSandboxPreference(enabled: boolean): void {
    setSetting(sandboxPreferenceSetting, enabled);
  }

  setShellExecutionEnvironment(environment: ShellExecutionEnvironment, source: ChangeSource): void {
    setSetting(explicitSetting, environment);
    this.#announce(environment, source);
  }

  /**
   * Stores the outcome of a sandbox recovery and returns the new generation. Returns null if the choice has
   * changed since the recovery began, or is "vm".
   */
  commitSandboxRecoverySetting(generation: number, enabled: boolean): number | null {
    const isStale = generation !== this.#generation;
    if (isStale || this.getShellExecutionEnvironment() === 'vm') return null;
    const environment = enabled ? 'vzx' : 'local';
    writeTransaction(() => {
      setSetting(explicitSetting, environment);
      setSetting(sandboxPreferenceSetting, enabled);
    });
    this.#announce(environment, 'system');
    return this.#generation;
  }

  #announce(environment: ShellExecutionEnvironment, source: ChangeSource): void {
    this.#generation++;
    this.#changes.emit({ environment, source });
  }
}

/** It is on by default, so that commands never leave the sandbox just because the service is unreachable. */
const sandboxExecutionGate = defineGate({
  key: 'sandbox.execution.enabled',
  defaultValue: true,
  rule: nullOrBoolean,
  requireConfirmedInitialResponse: false,
});

export const vmV2Gate = new VmV2Gate({ log: createCategoryLogger('Shell') });

export const shellEnvironmentChoice = new ShellEnvironmentChoice({
  managed: () => AppProfile.agent.sandboxExecutionEnvironment(),
  sandbox: () => vzxService.getState(),
  platform: process.platform,
  arch: process.arch,
  hasSandboxLayer: true,
  isSandboxExecutionGateEnabled: sandboxExecutionGate.get,
  vmGate: vmV2Gate,
});
