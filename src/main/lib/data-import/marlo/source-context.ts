import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { latestWrite, listEntries } from '../foreign-data/files.ts';
import type { UserDirectories } from '../sources/source-paths.ts';
import { inspectAgentDatabase } from './agent-database.ts';
import {
  MARLO_APP_NAMES,
  marloUserFiles,
  marloUserPrefix,
  marloUsersFolder,
} from './marlo-format.ts';

/** The data of one account of Marlo. */
export interface MarloSourceContext {
  /** The same at each import. */
  sourceInstance: string;
  agentDatabasePath: string;
  skillDatabasePath: string;
  workspaceRoot: string;
}

/** Marlo exists only for macOS and Windows. */
export async function isMarloInstalled(
  { home, applicationData }: UserDirectories,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  if (platform !== 'darwin' && platform !== 'win32') return false;
  if ((await listAccounts(home)).length > 0) return true;
  const folders = MARLO_APP_NAMES.map((name) => path.join(applicationData, name));
  const found = await Promise.all(folders.map((folder) => pathExists(folder).catch(() => false)));
  return found.includes(true);
}

/** Returns the account that was used last and has conversations, or null if there is no data. */
export async function findMarloSourceContext(
  { home }: Pick<UserDirectories, 'home'>,
  signal?: AbortSignal,
): Promise<MarloSourceContext | null> {
  const accounts = await Promise.all(
    (await listAccounts(home)).map(async (root) => {
      const database = path.join(root, marloUserFiles.agentDatabase);
      return { root, database, usedAt: await latestWrite(database, `${database}-wal`) };
    }),
  );
  const byUse = accounts.toSorted((a, b) => b.usedAt - a.usedAt);
  const [latest] = byUse;
  if (!latest) return null;
  if (byUse.length > 1) {
    for (const { root, database } of byUse) {
      if ((await inspectAgentDatabase(database, signal))?.hasMessages) return toContext(root);
    }
  }
  return toContext(latest.root);
}

async function toContext(root: string): Promise<MarloSourceContext> {
  return {
    sourceInstance: `marlo:${sha256Hex(await realpath(root))}`,
    agentDatabasePath: path.join(root, marloUserFiles.agentDatabase),
    skillDatabasePath: path.join(root, marloUserFiles.skillDatabase),
    workspaceRoot: path.join(root, marloUserFiles.workspaces),
  };
}

async function listAccounts(home: string): Promise<string[]> {
  const users = path.join(home, ...marloUsersFolder);
  return (await listEntries(users))
    .filter((entry) => entry.isDirectory() && entry.name.startsWith(marloUserPrefix))
    .map(({ name }) => path.join(users, name));
}
