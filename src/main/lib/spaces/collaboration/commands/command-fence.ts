import { isRecord } from '#shared/json.ts';

/** The codes that tell that the identity or the channel of a command has changed. */
const fenceCodes: readonly unknown[] = [
  'IDENTITY_REQUIRED',
  'IDENTITY_SCOPE_STALE',
  'IDENTITY_OWNER_MISMATCH',
  'IDENTITY_AUTHORIZATION_PAUSED',
  'IDENTITY_CHANNEL_GENERATION_STALE',
  'IDENTITY_CHANNEL_CONFIG_STALE',
];

/** What the collaboration layer provides. */
interface Deps {
  protect: <Result>(command: () => Promise<Result>) => Promise<Result>;
  readDiagnosticData: (error: unknown, key: 'code' | 'details') => unknown;
  createImError: (
    code: string,
    details: { operationId: string; executionUncertain: boolean },
  ) => Error;
}

/**
 * Returns a function that runs collaboration commands. If the identity has changed, its error tells whether the command
 * may have been executed.
 */
export function createCommandProtection({ protect, readDiagnosticData, createImError }: Deps) {
  const throwAsImError = (
    error: unknown,
    details: { operationId: string; executionUncertain: boolean },
  ): never => {
    const code = readDiagnosticData(error, 'code');
    if (!fenceCodes.includes(code)) throw error;
    throw createImError(String(code), details);
  };

  return function protectCommand<Result>(
    operationId: string,
    checkFence: () => void,
    command: () => Promise<Result>,
  ): Promise<Result> {
    return protect(async () => {
      try {
        checkFence();
      } catch (error) {
        return throwAsImError(error, { operationId, executionUncertain: false });
      }
      try {
        return await command();
      } catch (error) {
        const details = readDiagnosticData(error, 'details');
        if (isRecord(details) && details.executionUncertain === false) throw error;
        return throwAsImError(error, { operationId, executionUncertain: true });
      }
    });
  };
}
