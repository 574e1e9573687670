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

/** The first runtime that applies the content policy of a view. */
export const VIEW_SECURITY_MIN_RUNTIME = '1.0.0-beta.4';
/** The first runtime that admits WebAssembly in views. */
export const WASM_UNSAFE_EVAL_MIN_RUNTIME = '1.0.0-beta.5';
