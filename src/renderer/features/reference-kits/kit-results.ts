import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import type { ReferenceKitResult } from '#shared/reference-kits/views.ts';

/** Returns what an operation on kits has found. Throws an error with the code of its failure. */
export function readResult<Data>(result: ReferenceKitResult<Data>): Data {
  if (result.ok) return result.data;
  throw new Error(result.code);
}

export const kitFailureTexts: FailureTexts = {
  conflict: 'referenceKits.nameTaken',
  downloadFailed: 'referenceKits.downloadFailed',
  invalidResponse: 'referenceKits.invalidResponse',
  notFound: 'referenceKits.gone',
  readFailed: 'referenceKits.readFailed',
  saveFailed: 'referenceKits.saveFailed',
  unauthenticated: 'failure.signedOut',
  unavailable: 'referenceKits.unavailable',
};
