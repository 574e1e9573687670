import { homedir } from 'node:os';
import path from 'node:path';
import { assertSelectiveSourceExclusive } from '#main/lib/system/identity-startup/instance-lock.ts';
import {
  identityIsolationStartupFor,
  readIdentityIsolationStartup,
  type IdentityIsolationStartup,
} from '#main/lib/system/identity-startup/isolation-flag.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { hasLegacyFreshIdentitySource } from '#main/lib/system/identity-startup/legacy-layout.ts';
import { assertSelectivePlatformSupported } from '#main/lib/system/identity-startup/source-instance-lease.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityStartup } from '#shared/identity-startup.ts';
import { SelectiveEnvironmentStore, type OnCommitted } from './environment-store.ts';
import { assertLegacyDatabaseFormat } from './legacy-database.ts';
import { captureMigrationEvents } from './telemetry/migration-facts.ts';
import {
  shouldDeferSelectiveAutomaticUpdate,
  shouldPreserveSelectiveMigrationExecutable,
  updateMigrationGuard,
} from './update-guard.ts';

/** The context of a launch that runs in a migration job's environment or may start a migration. */
export type SelectiveEnvironmentContext = Readonly<{
  store: SelectiveEnvironmentStore;
  /** The roots of this launch's business data. */
  roots: SelectiveRoots;
  snapshot: LocalIdentityStartup;
}>;

interface StartupOptions {
  source: SelectiveRoots;
  home: string;
  /** Throws unless this process owns the device's data. */
  assertExclusive: () => void;
  /** Whether a launch on the device's shared data gets a context too. */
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

/** Returns null if this launch has no job environment and no shared data to migrate. */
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
  assertSelectivePlatformSupported();
  const durability = createSelectiveDurability(assertExclusive);
  const store = new SelectiveEnvironmentStore(source, durability, onCommitted, startup);
  if (!active) {
    assertExclusive();
    assertLegacyDatabaseFormat(source.userData);
  }
  const { roots } = store.resolve();
  const directory = path.relative(home, store.source.sdkRoot).replaceAll('\\', '/');
  if (directory.split('/')[0] === '..' || !directory.startsWith('.')) {
    throw new CodedError('SELECTIVE_SDK_ROOT_INVALID');
  }
  const names = { sdkDirName: directory, deviceSdkDirName: directory };
  const snapshot: LocalIdentityStartup = active
    ? { version: 2, mode: 'isolated', jobId: active.jobId, ...names }
    : { version: 2, mode: 'shared', ...names };
  return Object.freeze({ store, roots, snapshot });
}

/** Installs the context and binds the update guard if this launch runs in a job's environment. */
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
  const { store } = resolved;
  updateMigrationGuard.bindMigrationState(() =>
    shouldPreserveSelectiveMigrationExecutable(store.readStartupReadiness()),
  );
  updateMigrationGuard.bindAutomaticMigrationState(() =>
    shouldDeferSelectiveAutomaticUpdate(store.readStartupReadiness()),
  );
}
