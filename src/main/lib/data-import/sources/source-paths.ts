import { homedir } from 'node:os';
import path from 'node:path';
import { applicationDataDirectory } from '#main/lib/data/paths/source-directories.ts';
import type { MigrationSource } from '#shared/profile/plugin-kinds/migration-source.ts';

type SourceOf<Method extends MigrationSource['method']> = Extract<
  MigrationSource,
  { method: Method }
>;

export type SiblingSource = SourceOf<'devizovev-app-data'>;
export type HalvoSource = SourceOf<'halvo-local-data'>;

/** The user's directories, in which other programs keep their data. */
export interface UserDirectories {
  home: string;
  applicationData: string;
}

export function userDirectories(): UserDirectories {
  return { home: homedir(), applicationData: applicationDataDirectory() };
}

export interface SiblingSourcePaths {
  appDataPath: string;
  devizovevDirPath: string;
  legacyProjectRoots: readonly string[];
  databasePath: string;
}

/** Returns where the older edition of the sibling product keeps its data. */
export function resolveMigrationSourcePaths(
  source: SiblingSource,
  { home, applicationData }: UserDirectories = userDirectories(),
): SiblingSourcePaths {
  const appDataPath = path.join(applicationData, source.appDataDirectoryName);
  return {
    appDataPath,
    devizovevDirPath: path.join(home, source.sdkDirectoryName),
    legacyProjectRoots: source.legacyProjectRootNames.map((name) =>
      path.join(home, 'Documents', name),
    ),
    databasePath: path.join(appDataPath, 'data', 'agents.db'),
  };
}

export interface HalvoSourcePaths {
  dataRoot: string;
  databasePath: string;
  skillsRoot: string;
  projectsRoot: string;
  memoryRoot: string;
  artifactIndexRoot: string;
  workspaceRoot: string;
}

/** Returns where Halvo keeps its data. Pass `dataRoot` to read another folder than the edition's own. */
export function resolveHalvoSourcePaths(
  { dataDirectoryName, brandName }: HalvoSource,
  { home }: Pick<UserDirectories, 'home'> = userDirectories(),
  dataRoot = path.join(home, dataDirectoryName),
): HalvoSourcePaths {
  return {
    dataRoot,
    databasePath: path.join(dataRoot, 'halvo.db'),
    skillsRoot: path.join(dataRoot, 'skills'),
    projectsRoot: path.join(dataRoot, 'projects'),
    memoryRoot: path.join(dataRoot, 'memory'),
    artifactIndexRoot: path.join(dataRoot, 'artifact-index'),
    workspaceRoot: path.join(home, brandName),
  };
}
