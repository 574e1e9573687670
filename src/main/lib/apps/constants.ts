import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';

const mebibyte = 1024 ** 2;

/** What a package may hold. */
export interface AppPackageLimits {
  readonly maxEntries: number;
  /** In UTF-16 code units. */
  readonly maxPathLength: number;
  readonly maxPathDepth: number;
  readonly maxTotalUncompressedBytes: number;
  /** Bounds each declaration that is read into memory: the manifest and the Tool Catalog. */
  readonly maxManifestBytes: number;
  readonly maxArchiveBytes: number;
}

export const defaultPackageLimits: AppPackageLimits = {
  maxEntries: 10_000,
  maxPathLength: 512,
  maxPathDepth: 32,
  maxTotalUncompressedBytes: 1024 * mebibyte,
  maxManifestBytes: mebibyte,
  maxArchiveBytes: 256 * mebibyte,
};

/** The module that runs as the Main of every application. */
export const APP_MAIN_FILE = 'dist/main.mjs';
/** The module that runs as the service of an application. */
export const APP_SERVICE_FILE = 'dist/service.mjs';
/** The id under which tools refer to the service of their application. */
export const APP_SERVICE_ID = 'service';
/** The folder of a package that holds its views. */
export const APP_UI_ROOT = 'ui';

/** Returns the connector name under which an application's tools and views are known. */
export function createAppServerName(appId: string): string {
  return `nkapp.${appId}`;
}

/**
 * Returns the host of an application's views in their addresses. It is one name of at most 38 characters, which is what a
 * browser's host name leaves for it. The digest gives each installation an origin of its own, so that no other account and no
 * later application of the same id finds what its pages have stored.
 */
export function createAppViewHost({ appId, installationId }: AppScope): string {
  const digest = sha256Hex(JSON.stringify([appId, installationId])).slice(0, 12);
  const name = appId.replaceAll(/[._]/g, '-').slice(0, 25).replace(/-$/, '');
  return `${name}-${digest}`;
}

/** The application that manages the others. It is a part of the product. */
export const APP_MANAGER_ID = 'roz.iredezoze.dov-urazuru';

/** The host tools that the sub-agents of an application may use. */
export const agentHostTools: readonly string[] = [
  'Read',
  'Write',
  'Edit',
  'Glob',
  'Grep',
  'Bash',
  'WebFetch',
  'WebSearch',
];

/** What an agent of an application may hold, whether the manifest or the application's code describes it. */
export const agentLimits = {
  tools: 256,
  skills: 64,
  subagents: 64,
  descriptionLength: 2048,
  instructionsLength: 65_536,
} as const;

/** The first runtime that applies the content policy of a view. */
export const VIEW_SECURITY_MIN_RUNTIME = '1.0.0-beta.4';
/** The first runtime that admits WebAssembly in views. */
export const WASM_UNSAFE_EVAL_MIN_RUNTIME = '1.0.0-beta.5';

/** The folder of an identity that holds its installed packages. */
export const APP_INSTALLATION_DIRECTORY = 'nkapps-installation';
/** The folder of an identity that holds what the host remembers about applications. */
export const APP_STATE_DIRECTORY = 'nkapps-state';
/** The folder of an identity that holds downloaded updates until the next start. */
export const APP_UPDATE_DIRECTORY = 'nkapps-updates';
/** The folder of an identity that holds a folder of data for each application. */
export const APP_DATA_DIRECTORY = 'app-data';

/** The folder of an identity that holds what it has from the open platform. */
export const OPEN_PLATFORM_DIRECTORY = 'open-platform';
/** The installation source of applications from the open platform. */
export const OPEN_PLATFORM_PROVIDER = 'open-platform';

/** The files and folders of a package store. */
export const packageStoreLayout = {
  marker: 'store-marker',
  markerText: 'nuvikwork-app-package-store-v1\n',
  registry: 'installations.json',
  packages: 'packages',
  transactions: 'transactions',
  /** Keeps what could not be recovered or repaired. */
  setAside: 'set-aside',
  lock: 'writers.lock',
} as const;
export const REGISTRY_SCHEMA_VERSION = 1;

const shortNameLength = 12;

/** Returns the short name of the directories that belong to an operation. Long ones exceed the limits of Windows. */
export function createShortDirectoryName(operationId: string): string {
  return operationId.replaceAll('-', '').slice(0, shortNameLength);
}

/** Views read their files whole into memory. */
export const MAX_UI_FILE_BYTES = 16 * mebibyte;

/** Returns the id under which the code of an installed application runs. */
export function createInstalledOwnerId(appId: string): string {
  return `nkapp:${appId}`;
}

/** Returns the revision that pages and addresses carry. It changes whenever the application is installed again. */
export function createInstallationRevision(operationId: string): string {
  return sha256Hex(`installation:${operationId}`).slice(0, 16);
}

/** The folder of a package whose folders are its skills. */
export const PACKAGE_SKILLS_FOLDER = 'resources/skills/';
export const MAX_PACKAGE_SKILLS_BYTES = 32 * mebibyte;
/** The folder that the installation adds to a package, with verified copies of its skills. */
export const MANAGED_SKILLS_DIRECTORY = '.managed-skills';
/** Marks the directory of an old version, which is deleted later. */
export const DELETION_MARK_FILE = '.nkapp-deleted';
