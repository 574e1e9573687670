import { AppPackageError } from '../errors.ts';
import type { InstallationRecord } from './installation-record.ts';

/** The installation that a caller has seen. */
export type ExpectedInstallation = Pick<InstallationRecord, 'installationId' | 'operationId'>;

/** Throws if an installation is not the one that the caller has seen. */
export function assertExpected(
  current: InstallationRecord | undefined,
  expected: ExpectedInstallation | undefined,
): void {
  if (
    expected &&
    (current?.installationId !== expected.installationId ||
      current.operationId !== expected.operationId)
  ) {
    throw changed('installation-changed');
  }
}

/** The error of a change that was decided on for another state than the present one. */
export function changed(message: string): AppPackageError {
  return new AppPackageError('APP_PACKAGE_CONFLICT', 'install', message);
}
