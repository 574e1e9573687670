import { readExactRecord } from '#shared/apps/errors.ts';
import { isRecord } from '#shared/json.ts';

/** The computers for which a package was made. */
export interface NkappPackageTarget {
  readonly platform: string;
  readonly arch: string;
}

const supportedTargets = [
  'darwin-arm64',
  'darwin-x64',
  'linux-arm64',
  'linux-x64',
  'openharmony-arm64',
  'win32-arm64',
  'win32-x64',
];

export function parseNkappPackageTarget(value: unknown): NkappPackageTarget | undefined {
  if (value === undefined) return undefined;
  if (!isRecord(value)) throw new TypeError('Invalid NKAPP package target');
  const { platform, arch } = readExactRecord(value, ['platform', 'arch']) ?? {};
  if (typeof platform === 'string' && typeof arch === 'string') {
    if (supportedTargets.includes(`${platform}-${arch}`)) return Object.freeze({ platform, arch });
  }
  throw new TypeError('Unsupported NKAPP package target');
}
