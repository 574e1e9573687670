import { isRecord } from './json.ts';
import { isSelectiveJobId } from './selective-job-id.ts';

interface SharedDirectories {
  version: 2;
  /** Hidden directory names, relative to the home directory. */
  sdkDirName: string;
  deviceSdkDirName?: string;
}

/**
 * Says whether this launch uses the device's shared directories or those of one migration job. It is fixed
 * before the main module loads.
 */
export type LocalIdentityStartup = Readonly<
  SharedDirectories & ({ mode: 'shared'; jobId?: never } | { mode: 'isolated'; jobId: string })
>;

/**
 * Returns the record without further fields, or undefined if it is invalid. The browser is launched after this check, so
 * it does not load the schema library.
 */
export function parseLocalIdentityStartup(value: unknown): LocalIdentityStartup | undefined {
  if (!isRecord(value) || value.version !== 2) return undefined;
  const { mode, jobId, sdkDirName, deviceSdkDirName } = value;
  if (!isDirectoryName(sdkDirName)) return undefined;
  if (deviceSdkDirName !== undefined && !isDirectoryName(deviceSdkDirName)) return undefined;
  const common = { version: 2, sdkDirName, ...(deviceSdkDirName && { deviceSdkDirName }) } as const;
  if (mode === 'shared' && jobId === undefined) return { ...common, mode };
  if (mode === 'isolated' && isSelectiveJobId(jobId)) return { ...common, mode, jobId };
  return undefined;
}

/** Tests for a hidden directory name, relative to the home directory, that cannot point outside it. */
function isDirectoryName(value: unknown): value is string {
  if (typeof value !== 'string' || !value.startsWith('.') || /[\0\\]/.test(value)) return false;
  return value.split('/').every((segment) => !['', '.', '..'].includes(segment));
}
