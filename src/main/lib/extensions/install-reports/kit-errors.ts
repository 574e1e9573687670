import { errorCode, errorMessage } from '#shared/errors.ts';

export interface KitError {
  /** The user can still decide to go on. */
  needsConfirmation?: boolean;
  stage?: string;
  code?: string;
}

const conflictMessages = new Set([
  'PLUGIN_ALREADY_INSTALLED',
  'PLUGIN_FOLDER_CONFLICT',
  'Plugin already exists',
]);

const kitErrorCodes = new Set([
  'ARCHIVE_REFUSED',
  'BODY_TOO_LARGE',
  'DOWNLOAD_ADDRESS_REFUSED',
  'DOWNLOAD_DIGEST_MISMATCH',
  'IDENTITY_SCOPE_STALE',
  'PLUGIN_INDUSTRY_METADATA_MISSING',
  'PLUGIN_MARKET_IDENTITY_MISMATCH',
  'PLUGIN_MARKET_NOT_FOUND',
]);

const invalidManifest = { stage: 'validate', code: 'PLUGIN_MANIFEST_INVALID' };

const packageFailures: Readonly<Record<string, KitError>> = {
  'Plugin package is missing plugin.json': { stage: 'validate', code: 'PLUGIN_MANIFEST_MISSING' },
  'Invalid plugin.json format': invalidManifest,
  "plugin.json must contain a 'name' field": invalidManifest,
  'Invalid plugin folder name': { stage: 'validate', code: 'PLUGIN_FOLDER_INVALID' },
  'Resource bundle contains a symbolic link': { stage: 'validate', code: 'PACKAGE_UNSAFE' },
  'Resource bundle contains a special file': { stage: 'validate', code: 'PACKAGE_UNSAFE' },
  'Resource bundle exceeds limit': { stage: 'validate', code: 'PACKAGE_TOO_LARGE' },
  'Resource bundle depth exceeds limit': { stage: 'validate', code: 'PACKAGE_TOO_LARGE' },
};

/** Classifies the error of an installation for its report. */
export function kitError(error: unknown): KitError {
  const message = error instanceof Error ? errorMessage(error) : '';
  if (conflictMessages.has(message) || message.startsWith('Plugin folder conflict:')) {
    return { needsConfirmation: true };
  }
  if (kitErrorCodes.has(message)) return { code: message };
  if (/^(Market plugin|Local market plugin.*) not found:/.test(message)) {
    return { stage: 'source_lookup', code: 'NOT_FOUND' };
  }
  return packageFailures[message] ?? { code: resourceFailureCode(error) };
}

/** Returns a short code for an HTTP, system or protocol error. Reports never quote messages. */
function resourceFailureCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null) return undefined;
  const status = 'status' in error ? Number(error.status) : Number.NaN;
  if (status >= 400 && status < 600) return `HTTP_${status}`;
  const code = errorCode(error);
  if (code !== undefined && /^[A-Z][A-Z\d_]{1,63}$/.test(code)) return code;
  if ('code' in error && Number.isInteger(error.code)) return `MCP_${String(error.code)}`;
  return undefined;
}
