import { type AppCompatibilityReason, appCompatibilityReason } from '#shared/apps/compatibility.ts';
import { isPlainRecord } from '#shared/json.ts';
import {
  compareRuntimeVersions,
  isAppVersion,
  NUVIKWORK_RUNTIME_VERSION,
} from '#shared/apps/versions.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { classifyManifestFormat } from '../manifest/manifest.ts';

export class NkappRuntimeCompatibilityError extends CodedError {
  readonly compatibilityReason: AppCompatibilityReason;

  constructor(compatibilityReason: AppCompatibilityReason, message: string) {
    super('APP_RUNTIME_INCOMPATIBLE', { message: `${compatibilityReason}: ${message}` });
    this.compatibilityReason = compatibilityReason;
  }
}

/** Throws if this version of the product cannot run an application with the given `manifest.json`. */
export function assertRuntimeCompatibility(rawManifest: unknown): void {
  const format = classifyManifestFormat(rawManifest);
  const runtime = isPlainRecord(rawManifest) ? rawManifest.runtime : undefined;
  const minVersion = isPlainRecord(runtime) ? runtime.minVersion : undefined;
  if (format === 'nkapp-unknown-version' || !isAppVersion(minVersion)) {
    const message = 'The application has an unknown format';
    throw new NkappRuntimeCompatibilityError('RUNTIME_MANIFEST_UNSUPPORTED', message);
  }
  if (compareRuntimeVersions(minVersion, NUVIKWORK_RUNTIME_VERSION) <= 0) return;
  const message = `The application needs runtime ${minVersion}, this is ${NUVIKWORK_RUNTIME_VERSION}`;
  throw new NkappRuntimeCompatibilityError('RUNTIME_VERSION_UNSUPPORTED', message);
}

/** Why an installed application does not run. */
export interface LaunchFailure {
  readonly operationId: string;
  readonly reason: 'incompatible' | 'activation-failed';
  readonly compatibilityReason?: AppCompatibilityReason;
  readonly message: string;
}

const maxMessageLength = 2048;

export function describeLaunchFailure(operationId: string, error: unknown): LaunchFailure {
  const message = errorMessage(error);
  const [, code] = /^(RUNTIME_[A-Z\d_]+):/.exec(message) ?? [];
  const given = error instanceof NkappRuntimeCompatibilityError ? error.compatibilityReason : code;
  const compatibilityReason = appCompatibilityReason(given);
  return {
    operationId,
    reason: given === undefined ? 'activation-failed' : 'incompatible',
    ...(compatibilityReason && { compatibilityReason }),
    message: message.slice(0, maxMessageLength),
  };
}
