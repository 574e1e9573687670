import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { writeTransaction } from '#main/lib/data/db/database.ts';
import { t } from '#main/lib/desktop/language.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

/** "local": on this computer as the user. "vm" and "vzx" shut the commands in. */
export type ShellExecutionEnvironment = 'local' | 'vm' | 'vzx';

/** Who has changed it: the user, or the application by itself. */
type ChangeSource = 'user' | 'system';

export interface ShellExecutionEnvironmentStatus {
  environment: ShellExecutionEnvironment;
  /** The organisation has decided, and the user cannot. */
  managedByPolicy: boolean;
  sandbox: SandboxState;
}

interface SandboxState {
  supported: boolean;
  available: boolean;
  unavailableReason: string | null;
}

interface Deps {
  managed: () => ShellExecutionEnvironment | undefined;
  sandbox: () => SandboxState;
}

const explicitSetting = 'internal:shellExecutionEnvironment';
const sandboxPreferenceSetting = 'internal:sandboxPreference';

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

  /**
   * What the organisation prescribes holds even where it cannot be had: the commands are then refused, not run
   * elsewhere. The user's own choice of a virtual machine waits until there is one.
   */
  getShellExecutionEnvironment(): ShellExecutionEnvironment {
    const managed = this.#deps.managed();
    if (managed) return managed;
    return readStoredSetting(explicitSetting) === 'vzx' ? 'vzx' : 'local';
  }

  getShellExecutionEnvironmentStatus(): ShellExecutionEnvironmentStatus {
    return {
      environment: this.getShellExecutionEnvironment(),
      managedByPolicy: this.#deps.managed() !== undefined,
      sandbox: this.#deps.sandbox(),
    };
  }

  /** Grows with each change, so that work that takes long can tell whether its ground has moved. */
  getShellSettingsGeneration(): number {
    return this.#generation;
  }

  setShellExecutionEnvironment(environment: ShellExecutionEnvironment, source: ChangeSource): void {
    writeStoredSetting(explicitSetting, environment);
    this.#announce(environment, source);
  }

  /**
   * Stores what a repair of the sandbox has led to. Null, and nothing stored, when the choice has changed since
   * it began.
   */
  commitSandboxRecoverySetting(generation: number, enabled: boolean): number | null {
    const isStale = generation !== this.#generation;
    if (isStale || this.getShellExecutionEnvironment() === 'vm') return null;
    const environment = enabled ? 'vzx' : 'local';
    writeTransaction(() => {
      writeStoredSetting(explicitSetting, environment);
      writeStoredSetting(sandboxPreferenceSetting, enabled);
    });
    this.#announce(environment, 'system');
    return this.#generation;
  }

  #announce(environment: ShellExecutionEnvironment, source: ChangeSource): void {
    this.#generation++;
    this.#changes.emit({ environment, source });
  }
}

export const shellEnvironmentChoice = new ShellEnvironmentChoice({
  managed: () => AppProfile.agent.sandboxExecutionEnvironment(),
  sandbox: () => ({
    supported: false,
    available: false,
    unavailableReason: t('settings.sandbox.missing'),
  }),
});
