import type { ApplicationKind, AppTrustLevel } from '../permissions.ts';
import { AppStructureError, requireRecordOf } from '../structure.ts';
import { isAbsolutePath, isBoundedIdentifier } from './identifiers.ts';

export type AppActivation = 'onDemand' | 'startup';
export type AppRetention = 'idle' | 'resident';

/** When the Main of an application starts, and whether it stays. */
export interface AppMainRuntime {
  readonly scope: 'installation';
  readonly activation: AppActivation;
  readonly retention: AppRetention;
}

interface AppMainFacts {
  readonly runtimeVersion: string;
  readonly runtimeMinVersion: string;
  readonly appVersion: string;
  readonly supportedFeatures: readonly string[];
  readonly sdkVersion: string;
  /** The global variable through which application code reaches the SDK. */
  readonly globalName: string;
  readonly applicationKind: ApplicationKind;
  readonly sdkProfile: AppTrustLevel;
  readonly serviceEndpoint?: string;
  readonly mcpAppsEnabled?: boolean;
}

/** What the App Host runs as the Main of an application. */
export interface AppMainEntry extends AppMainFacts {
  readonly kind: 'app-main-v1';
  readonly mainScope: 'installation';
  readonly activation: AppActivation;
  readonly retention: AppRetention;
  readonly agentHooksEnabled?: true;
}

/** Returns the `runtime.main` of a manifest with its defaults. */
export function normalizeAppMainRuntime(value: unknown): AppMainRuntime {
  const main = requireRecordOf(value, ['scope', 'activation', 'retention'], 'runtime.main');
  const { scope, activation = 'onDemand', retention = 'idle' } = main;
  if (scope !== 'installation') {
    throw new AppStructureError('runtime.main.scope must be installation');
  }
  if (activation !== 'onDemand' && activation !== 'startup') {
    throw new AppStructureError('runtime.main.activation must be onDemand or startup');
  }
  if (retention !== 'idle' && retention !== 'resident') {
    throw new AppStructureError('runtime.main.retention must be idle or resident');
  }
  return Object.freeze({ scope, activation, retention });
}

export function resolveAppMainEntry({
  main,
  agentHooksEnabled,
  serviceEndpoint,
  mcpAppsEnabled,
  supportedFeatures,
  ...facts
}: AppMainFacts & { main: unknown; agentHooksEnabled?: boolean }): AppMainEntry {
  const { scope, activation, retention } = normalizeAppMainRuntime(main);
  return Object.freeze({
    kind: 'app-main-v1',
    ...facts,
    supportedFeatures: Object.freeze([...supportedFeatures]),
    mainScope: scope,
    activation,
    retention,
    ...(agentHooksEnabled && { agentHooksEnabled }),
    ...(serviceEndpoint !== undefined && { serviceEndpoint }),
    ...(mcpAppsEnabled !== undefined && { mcpAppsEnabled }),
  });
}

const standardEntryKinds = ['app-main-v1', 'app-service-v1'];

/** Returns the package root of a worker, which the entries of applications need and others must not have. */
export function normalizeWorkerPackageRoot(
  workerName: string,
  entry: { readonly kind: string },
  packageRoot: unknown,
): string | undefined {
  if (!standardEntryKinds.includes(entry.kind)) {
    if (packageRoot === undefined) return undefined;
    throw new AppStructureError(
      `Worker ${workerName} packageRoot is only supported by standard App entries`,
    );
  }
  if (isAbsolutePath(packageRoot)) return packageRoot;
  throw new AppStructureError(`Worker ${workerName} packageRoot must be an absolute path`);
}

const maxHostCapabilities = 128;

/** Returns the host capabilities that a worker may call. */
export function normalizeAllowedHostCapabilities(
  workerName: string,
  list: unknown,
): readonly string[] {
  if (list === undefined) return Object.freeze([]);
  if (
    !Array.isArray(list) ||
    list.length > maxHostCapabilities ||
    !Array.from(list).every(isBoundedIdentifier)
  ) {
    throw new AppStructureError(`Worker ${workerName} has an invalid Host capability allowlist`);
  }
  return Object.freeze([...new Set(list as string[])]);
}
