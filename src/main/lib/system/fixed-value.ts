import { CodedError } from '#shared/errors.ts';
import { deepFreeze } from '#shared/profile/merge.ts';

/** What start-up decides once and nobody changes as long as the process lives. */
export class FixedValue<Value extends object> {
  #value: Value | null = null;

  read(): Value | null {
    return this.#value;
  }

  /** Installing an equal value again is harmless; another one is refused. */
  install(value: Value): void {
    if (!this.#value) this.#value = deepFreeze(value);
    else if (JSON.stringify(this.#value) !== JSON.stringify(value)) {
      throw new CodedError('IDENTITY_STARTUP_ALREADY_FIXED');
    }
  }
}
