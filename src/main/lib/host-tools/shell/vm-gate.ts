import * as z from 'zod';
import { defineSetting, type Setting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const defaultGateValue = false;

function defineFlag(key: string): Setting<boolean | null> {
  return defineSetting({ key, schema: z.boolean().nullable(), default: null, scope: 'device' });
}

const snapshotSetting = defineFlag('internal:vmV2Snapshot');
const overrideSetting = defineFlag('internal:vmV2UserOverridden');

/** Registers a remote feature gate. `persist` is false for a local override. */
type RegisterGate = (gate: {
  key: string;
  defaults: { useVm: boolean };
  onChange: (value: { useVm: boolean } | null, persist: boolean) => void;
}) => void;

/** Tracks the remote switch that makes the virtual machine the default environment. */
export class VmV2Gate {
  readonly #log: CategoryLogger;
  #enabled = defaultGateValue;

  constructor(deps: { log: CategoryLogger }) {
    this.#log = deps.log;
  }

  /** Restores the last known value, which holds until the configuration service answers. */
  registerVmV2Feature(registerGate: RegisterGate): void {
    const snapshot = this.loadPersistedSnapshot();
    this.#enabled = snapshot ?? defaultGateValue;
    const message =
      snapshot === null
        ? 'No persisted vm_v2 snapshot found, using hardcoded default'
        : 'Restored vm_v2 gate state from persistent storage';
    this.#log.info(message, { value: this.#enabled });
    registerGate({
      key: 'vm_v2',
      defaults: { useVm: this.#enabled },
      onChange: (value, persist) => {
        this.#enabled = value?.useVm ?? defaultGateValue;
        if (persist) this.#write(snapshotSetting, this.#enabled, 'Failed to save vm-v2 snapshot');
      },
    });
  }

  isVmV2GateEnabled(): boolean {
    return this.#enabled;
  }

  loadPersistedSnapshot(): boolean | null {
    return this.#read(snapshotSetting, 'Failed to load persisted vm-v2 snapshot');
  }

  isVmV2UserOverridden(): boolean {
    return this.#read(overrideSetting, 'Failed to read the vm_v2 user override') === true;
  }

  markVmV2UserOverridden(): void {
    if (this.#write(overrideSetting, true, 'Failed to mark vm_v2 user overridden')) {
      this.#log.info('vm_v2: user override flag set');
    }
  }

  #read(setting: Setting<boolean | null>, failure: string): boolean | null {
    try {
      return getSetting(setting, { throwOnError: true });
    } catch (error) {
      this.#log.warn(failure, { error: errorMessage(error) });
      return null;
    }
  }

  #write(setting: Setting<boolean | null>, value: boolean, failure: string): boolean {
    try {
      setSetting(setting, value);
      return true;
    } catch (error) {
      this.#log.warn(failure, { error: errorMessage(error) });
      return false;
    }
  }
}
