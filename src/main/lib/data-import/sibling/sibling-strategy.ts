import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { openDatabaseSnapshot, toSourceDatabaseError } from '../foreign-data/database-snapshot.ts';
import { resolvePhysicalDirectory } from '../foreign-data/files.ts';
import {
  resolveMigrationSourcePaths,
  type SiblingSource,
  userDirectories,
} from '../sources/source-paths.ts';
import type { DataImportStrategy } from '../workflow/types.ts';
import { TaskSourceReader } from './task-source-reader.ts';

/** Imports the tasks and schedules of the sibling product's older edition. */
export function createSiblingStrategy(
  directories = userDirectories(),
  snapshotDirectory?: string,
): DataImportStrategy<SiblingSource> {
  return {
    async isInstalled(source) {
      const { appDataPath, devizovevDirPath, legacyProjectRoots } = resolveMigrationSourcePaths(
        source,
        directories,
      );
      const places = [appDataPath, devizovevDirPath, ...legacyProjectRoots];
      const found = await Promise.all(places.map(resolvePhysicalDirectory));
      return found.some((directory) => directory !== undefined);
    },
    async open(source, signal) {
      const paths = resolveMigrationSourcePaths(source, directories);
      if (!(await pathExists(paths.databasePath))) return null;
      const roots = await Promise.all(
        [paths.devizovevDirPath, paths.appDataPath].map(resolvePhysicalDirectory),
      );
      const snapshot = await openDatabaseSnapshot(paths.databasePath, {
        signal,
        directory: snapshotDirectory,
      });
      try {
        return new TaskSourceReader({
          sourceInstance: `devizovev:${source.id}`,
          agentHome: paths.devizovevDirPath,
          defaultWorkspace: path.join(paths.appDataPath, 'workspace'),
          workspaces: path.join(paths.devizovevDirPath, 'workspace'),
          snapshot,
          managedRoots: roots.filter((root) => root !== undefined),
          log: createCategoryLogger('DataImport'),
        });
      } catch (error) {
        await snapshot[Symbol.asyncDispose]();
        throw toSourceDatabaseError(error, paths.databasePath);
      }
    },
  };
}
