/**
 * The files of the dashboards root. Names that begin with a dot belong to the application: they are never published,
 * and previews do not serve them.
 */
export const DASHBOARD_MANIFEST_FILE = 'manifest.json';
export const DASHBOARD_SNAPSHOT_INDEX_FILE = 'data/index.js';
export const DASHBOARD_CLIENT_METADATA_FILE = '.client.json';
export const DASHBOARD_SETTINGS_FILE = '.settings.json';
export const DASHBOARD_REGISTRY_DIRECTORY = '.registry';

/** The limit of manifests, snapshot indexes and the application's own records. */
export const MAX_JSON_BYTES = 1024 * 1024;
export const MAX_SNAPSHOT_BYTES = 32 * 1024 * 1024;

/** Returns whether a path below a dashboard, with "/" between its segments, belongs to the application. */
export function isHostPath(relativePath: string): boolean {
  return relativePath.split('/').some((segment) => segment.startsWith('.'));
}
