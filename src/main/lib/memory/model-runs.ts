import { CodedError } from '#shared/errors.ts';

/** Reports that the engine of a background model run did not close. */
export class AwarenessQueryCloseError extends CodedError {
  constructor(cause: unknown) {
    super('MEMORY_RUN_NOT_CLOSED', { message: 'The memory model run did not close', cause });
  }
}

const running = new Map<AbortController, Promise<unknown>>();
/** Set once a run may have outlived its end. The identity then cannot be switched safely until a restart. */
let uncertainClose: AwarenessQueryCloseError | undefined;

/** Runs background model work on the memory, which ends when the identity switches. */
export async function runAwarenessModel<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const controller = new AbortController();
  const run = work(controller.signal);
  running.set(controller, run);
  try {
    return await run;
  } catch (error) {
    if (error instanceof AwarenessQueryCloseError) uncertainClose = error;
    throw error;
  } finally {
    running.delete(controller);
  }
}

/** Ends all background model runs on the memory. Throws if one of them may still be running. */
export async function stopAwarenessIdentityRuntimes(): Promise<void> {
  const runs = Array.from(running);
  for (const [controller] of runs) controller.abort();
  await Promise.allSettled(runs.map(([, run]) => run));
  if (uncertainClose) throw uncertainClose;
}
