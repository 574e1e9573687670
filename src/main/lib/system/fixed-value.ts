import { CodedError } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';

/** Holds a value that start-up sets once for the life of the process. */
export class FixedValue<Value extends object> {
  #value: Value | null = null;

  read(): Value | null {
    return this.#value;
  }

  /** Installs the value. Installing an equal one again does nothing, and a different one throws. */
  install(value: Value): void {
    if (!this.#value) this.#value = deepFreeze(value);
    else if (JSON.stringify(this.#value) !== JSON.stringify(value)) {
      throw new CodedError('IDENTITY_STARTUP_ALREADY_FIXED');
    }
  }
}
