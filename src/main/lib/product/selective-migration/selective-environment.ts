import { homedir } from 'node:os';
import path from 'node:path';
import { selectiveDatabase } from '#main/lib/data/paths/data-locations.ts';
import { assertClaimRegularFile } from '#main/lib/system/claim-files/regular-file.ts';
import { assertSelectiveSourceExclusive } from '#main/lib/system/identity-startup/instance-lock.ts';
import {
  identityIsolationStartupFor,
  readIdentityIsolationStartup,
  type IdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import type { AssertExclusive } from '#main/lib/system/identity-startup/job-directories.ts';
import { hasLegacyFreshIdentitySource } from '#main/lib/system/identity-startup/legacy-layout.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityStartup } from '#shared/identity-startup.ts';
import { SelectiveEnvironmentStore, type OnCommitted } from './environment-store.ts';
import { isReadableSqliteDatabase } from './sqlite-probe.ts';
import { captureMigrationEvents } from './telemetry/migration-facts.ts';
import {
  shouldPreserveSelectiveMigrationExecutable,
  updateMigrationGuard,
} from './update-guard.ts';

/** What a launch has that runs in the environment of a migration job, or may begin one. */
export type SelectiveEnvironmentContext = Readonly<{
  store: SelectiveEnvironmentStore;
  /** Where the business data of this launch lies. */
  roots: SelectiveRoots;
  snapshot: LocalIdentityStartup;
}>;

interface StartupOptions {
  source: SelectiveRoots;
  home: string;
  assertExclusive: AssertExclusive;
  /** Whether shared data of the device counts too; otherwise only the environment of a job does. */
  discoverSource?: boolean;
  onCommitted?: OnCommitted;
  startup?: IdentityIsolationStartup;
}

let context: SelectiveEnvironmentContext | null = null;

export function getSelectiveEnvironmentContext(): SelectiveEnvironmentContext | null {
  return context;
}

export function installSelectiveEnvironmentContext(value: SelectiveEnvironmentContext): void {
  if (context) throw new CodedError('SELECTIVE_CONTEXT_ALREADY_FIXED');
  context = value;
}

/** Null where neither applies. */
export function resolveSelectiveEnvironmentStartup({
  source,
  home,
  assertExclusive,
  discoverSource = true,
  onCommitted,
  startup = identityIsolationStartupFor(source),
}: StartupOptions): SelectiveEnvironmentContext | null {
  const { active } = startup;
  if (!active && (!discoverSource || hasLegacyFreshIdentitySource(source.userData))) return null;
  const store = new SelectiveEnvironmentStore({ source, assertExclusive, onCommitted, startup });
  if (!active) {
    assertExclusive();
    assertLegacyDatabaseFormat(source.userData);
  }
  const { roots } = store.resolve();
  const directory = path.relative(home, store.source.sdkRoot).replaceAll('\\', '/');
  if (directory.startsWith('../') || !directory.startsWith('.')) {
    throw new CodedError('SELECTIVE_SDK_ROOT_INVALID');
  }
  const names = { sdkDirName: directory, deviceSdkDirName: directory };
  const snapshot: LocalIdentityStartup = active
    ? { version: 2, mode: 'isolated', jobId: active.jobId, ...names }
    : { version: 2, mode: 'shared', ...names };
  return Object.freeze({ store, roots, snapshot });
}

/** For a launch in the environment of a job; any other has nothing to do here. */
export function startSelectiveEnvironment(): void {
  const startup = readIdentityIsolationStartup();
  if (!startup?.active) return;
  const { source } = startup;
  const resolved = resolveSelectiveEnvironmentStartup({
    source,
    home: homedir(),
    assertExclusive: () => assertSelectiveSourceExclusive(source.userData),
    discoverSource: false,
    onCommitted: captureMigrationEvents,
    startup,
  });
  if (!resolved) return;
  installSelectiveEnvironmentContext(resolved);
  const isBlocked = (): boolean =>
    shouldPreserveSelectiveMigrationExecutable(resolved.store.readStartupReadiness());
  updateMigrationGuard.bindMigrationState(isBlocked);
  updateMigrationGuard.bindAutomaticMigrationState(isBlocked);
}

function assertLegacyDatabaseFormat(userData: string): void {
  const { path: file } = selectiveDatabase(userData);
  if (assertClaimRegularFile(file, true) && !isReadableSqliteDatabase(file)) {
    throw new CodedError('SELECTIVE_SOURCE_DATABASE_INVALID');
  }
}
