import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type CapabilityResult, fail } from './capability.ts';

interface Change {
  /** Completes the log line, for example "Apple connector enabled". */
  done: string;
  fields: Record<string, unknown>;
  /** Returns the text of a failure. By default that is the error's message. */
  describe?: (message: string) => string;
}

type Work = () => Promise<CapabilityResult> | CapabilityResult;

/** Makes an agent's change and logs its outcome. An error becomes a failed result. */
export async function reportChange(
  log: CategoryLogger,
  { done, fields, describe = (message) => message }: Change,
  work: Work,
): Promise<CapabilityResult> {
  try {
    const result = await work();
    if (result.success) log.info(`${done} via Connector`, fields);
    else log.info(`Not done via Connector: ${done}`, { ...fields, error: result.error });
    return result;
  } catch (error) {
    const message = errorMessage(error);
    log.error(`Failed via Connector: ${done}`, { ...fields, error: message });
    return fail(describe(message));
  }
}
