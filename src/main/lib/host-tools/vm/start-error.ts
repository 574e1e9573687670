import { CodedError } from '#shared/errors.ts';
import type { VmErrorKey } from '#shared/vm-status.ts';

/** Says why the virtual machine could not start. */
export class VmStartError extends CodedError {
  readonly errorKey: VmErrorKey;

  constructor(errorKey: VmErrorKey, message: string) {
    super('VM_START_FAILED', { message });
    this.errorKey = errorKey;
  }
}
