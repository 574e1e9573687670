import path from 'node:path';
import {
  APP_DATA_DIRECTORY,
  APP_INSTALLATION_DIRECTORY,
  APP_STATE_DIRECTORY,
} from '#main/lib/apps/constants.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';

/** Something that the applications of all accounts have shared, and its place in an identity's data of applications. */
interface SharedItem {
  source: string;
  target: string;
}

const receipts = 'install-receipts.json';

/** Lists what the applications have stored. The two files about their windows lie in the user-data directory. */
export function listSharedAppItems(sdkRoot: string, userData?: string): SharedItem[] {
  const inRoot = (name: string): SharedItem => ({ source: path.join(sdkRoot, name), target: name });
  const windows = userData && PathManager.sharedApplicationResources(userData).apps;
  const windowFiles = windows ? ['sidebar-state.json', 'preferences.json'] : [];
  return [
    inRoot(APP_DATA_DIRECTORY),
    inRoot(APP_STATE_DIRECTORY),
    inRoot('host-agent-responses.db'),
    ...windowFiles.map((name) => ({
      source: path.join(String(windows), name),
      target: path.join('apps', name),
    })),
    {
      source: path.join(sdkRoot, APP_INSTALLATION_DIRECTORY, receipts),
      target: path.join(APP_STATE_DIRECTORY, receipts),
    },
  ];
}

const rowMigrated = [
  /^host-agent-responses\.db$/,
  /^app-data\/(?:host-content|host-session-context)\.db$/,
  /^nkapps-state\/settings\.db$/,
  /^app-data\/[^/]+\/host\/agent\.db$/,
];

/** Returns whether a path, which may be one in the data of an identity, names a database whose rows belong to several. */
export function isRowMigratedDatabase(relativePath: string): boolean {
  const name = relativePath
    .split(path.sep)
    .join('/')
    .replace(/^identities\/[^/]+\/[^/]+\//, '');
  return rowMigrated.some((pattern) => pattern.test(name));
}
