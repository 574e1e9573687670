import { afterAll, onTestFinished, type TestContext } from 'vitest';

type CleanUp = () => unknown;

/** Collects what the value that is being shared leaves behind. */
let suiteCleanUps: CleanUp[] | undefined;

/** Calls `cleanUp` after the test, or after the suite if it belongs to what `shareInSuite` creates. */
export function whenFinished(cleanUp: CleanUp): void {
  if (suiteCleanUps) suiteCleanUps.push(cleanUp);
  else
    onTestFinished(async () => {
      await cleanUp();
    });
}

/**
 * Returns a function that creates a value in the first test that asks for it, and gives the same one to the other tests
 * of the suite. Use it for what takes long to start.
 */
export function shareInSuite<Value>(
  create: (context: TestContext) => Promise<Value>,
): (context: TestContext) => Promise<Value> {
  const cleanUps: CleanUp[] = [];
  let shared: Promise<Value> | undefined;
  const begin = async (context: TestContext): Promise<Value> => {
    suiteCleanUps = cleanUps;
    try {
      return await create(context);
    } catch (error) {
      shared = undefined;
      throw error;
    } finally {
      suiteCleanUps = undefined;
    }
  };
  afterAll(async () => {
    for (const cleanUp of cleanUps.toReversed()) await cleanUp();
  });
  return (context) => (shared ??= begin(context));
}
