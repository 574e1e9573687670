import { existsSync } from 'node:fs';
import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { sqlitePackage } from '#platform/system/sqlite-package.ts';
import { CodedError } from '#shared/errors.ts';

/** These packages contain binaries and are shipped beside the bundle, where a virus scanner may remove them. */
const criticalModules = [sqlitePackage, '@napi-rs/keyring'];

/** Throws `NATIVE_MODULES_MISSING` with the names of the critical modules that the installation lacks. */
export function assertNativeModulesPresent(installPath = applicationDirectory()): void {
  const missing = criticalModules.filter(
    (name) => !existsSync(path.join(installPath, 'node_modules', name, 'package.json')),
  );
  if (missing.length === 0) return;
  const missingModules = missing.map((name) => `  - ${name}`).join('\n');
  throw new CodedError('NATIVE_MODULES_MISSING', { details: { kind: 'start', missingModules } });
}
