import type { TaskErrorCode } from '#shared/background-tasks.ts';

/** A failure that the application explains to the user by its code. */
export class TaskError extends Error {
  readonly code: TaskErrorCode;

  constructor(code: TaskErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}
