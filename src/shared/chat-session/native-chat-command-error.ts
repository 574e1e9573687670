import { CodedError } from '../errors.ts';

/** A command on a conversation was refused. The message is localised and can be shown as it is. */
export class NativeChatCommandError extends CodedError {
  constructor(code: 'PRECONDITION_FAILED', message: string) {
    super(code, { message });
  }
}
