import { errorMessage } from '#shared/errors.ts';

/** For the agent, if a server has failed or its answer was lost. It may have carried out the request. */
export const unknownOutcomeAdvice = 'Check whether a change took effect before you repeat it';

/** Does the rest of a change. If that fails, the error begins with what is done, so that nobody repeats the whole. */
export async function continueChange<Value>(
  done: string,
  rest: () => Promise<Value>,
): Promise<Value> {
  try {
    return await rest();
  } catch (error) {
    throw new Error(`${done}. Then: ${errorMessage(error)}`, { cause: error });
  }
}
