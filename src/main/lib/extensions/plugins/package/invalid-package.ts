import { CodedError } from '#shared/errors.ts';

/** Returns the error for a package that its author has to correct. Reports and logs tell the cases apart by `message`. */
export function invalidPackage(
  message: string,
  code: 'PLUGIN_PACKAGE_INVALID' | 'PLUGIN_MANIFEST_MISSING' = 'PLUGIN_PACKAGE_INVALID',
): CodedError {
  return new CodedError(code, { message });
}
