import { errorName, hasErrorCode } from '#shared/errors.ts';
import type { ReferenceKitResult } from '#shared/reference-kits/views.ts';
import { log, ReferenceKitDataError, type ReferenceKitErrorCode } from '../errors.ts';

/** Returns the outcome of an operation in the form that pages read. Rejects only while the identity's data is being moved. */
export async function settle<Data>(
  operation: () => Promise<Data>,
  fallbackCode: ReferenceKitErrorCode,
  operationName: string,
): Promise<ReferenceKitResult<Data>> {
  try {
    return { ok: true, data: await operation() };
  } catch (error) {
    if (hasErrorCode(error, 'SELECTIVE_MIGRATION_IN_PROGRESS')) throw error;
    const details = { errorName: errorName(error), operation: operationName };
    const message = 'Reference kit provider operation failed';
    if (!(error instanceof ReferenceKitDataError)) {
      log.warn(message, details);
      return { ok: false, code: fallbackCode };
    }
    const { code, serverMessage } = error;
    if (!error.isLogged) log.warn(message, { ...details, code });
    error.isLogged = true;
    return { ok: false, code, ...(serverMessage && { message: serverMessage }) };
  }
}
