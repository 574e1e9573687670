import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readRegularFile } from '#main/lib/system/contained-files.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { isRecord, parseJson, toTrimmedText } from '#shared/json.ts';
import { BUILTIN_MIGRATION_SOURCES } from '#shared/profile/plugin-kinds/migration-source.ts';
import { latestWrite } from '../foreign-data/files.ts';
import {
  type HalvoSource,
  resolveHalvoSourcePaths,
  type UserDirectories,
} from '../sources/source-paths.ts';
import { migratedFromMarker } from './halvo-format.ts';

/** The folder from which an edition of Halvo is read. */
export interface HalvoDataRoot {
  dataRoot: string;
  /** True if it is the folder of the standard edition. */
  fromFallback: boolean;
  /** True if nothing in that folder says to which edition it belongs. */
  attributionInferred: boolean;
  /** Other folders with data, and when they were last written to. */
  passedOver: readonly { dataRoot: string; recency: number }[];
}

const configLimit = 1024 * 1024;
const log = createCategoryLogger('HalvoImport');

/**
 * Finds the folder with the data of an edition. Before it had one of its own, an edition with another brand shared that of
 * the standard one; its workspaces then show that it was installed.
 */
export async function findHalvoDataRoot(
  source: HalvoSource,
  directories: Pick<UserDirectories, 'home'>,
): Promise<HalvoDataRoot | null> {
  const own = resolveHalvoSourcePaths(source, directories);
  const standard = BUILTIN_MIGRATION_SOURCES.find(
    (each) =>
      each.method === 'halvo-local-data' && each.brandName === source.standardBrandFallbackName,
  ) as HalvoSource | undefined;
  const shared = standard && resolveHalvoSourcePaths(standard, directories);
  const hasShared = shared !== undefined && (await pathExists(shared.databasePath));
  if (await pathExists(own.dataRoot)) {
    const passedOver = hasShared ? [await describe(shared.dataRoot)] : [];
    const chosen = { fromFallback: false, attributionInferred: false, passedOver };
    return { dataRoot: await realpath(own.dataRoot), ...chosen };
  }
  if (!hasShared || !(await pathExists(own.workspaceRoot))) return null;
  const { brandName } = await readAppConfig(shared.dataRoot);
  const attributionInferred = brandName !== source.brandName;
  const dataRoot = await realpath(shared.dataRoot);
  return { dataRoot, fromFallback: true, attributionInferred, passedOver: [] };
}

/** Tells the user which data was chosen, if there was a choice. */
export async function buildNotices(chosen: HalvoDataRoot): Promise<ImportItemIssue[]> {
  const { dataRoot: item, passedOver, fromFallback, attributionInferred } = chosen;
  const isMoved = await hasMigratedFromMarker(item);
  const notices: ImportItemIssue[] = [];
  for (const { dataRoot, recency } of passedOver) {
    const isStale = isMoved || (await hasMigratedFromMarker(dataRoot));
    const code = isStale ? 'STALE_DATA_ROOT_SKIPPED' : 'UNVERIFIED_DATA_ROOT_SKIPPED';
    notices.push({ code, item: dataRoot, at: Math.round(recency) });
  }
  if (fromFallback) notices.push({ code: 'FALLBACK_DATA_ROOT_SELECTED', item });
  if (attributionInferred) notices.push({ code: 'SOURCE_ATTRIBUTION_INFERRED', item });
  return notices;
}

/** Returns the folder that the user has chosen for Halvo's workspaces, or null. */
export async function readHalvoCustomWorkspaceRoot(dataRoot: string): Promise<string | null> {
  const root = toTrimmedText((await readAppConfig(dataRoot)).defaultWorkspacePath);
  return path.isAbsolute(root) ? path.resolve(root) : null;
}

async function readAppConfig(dataRoot: string): Promise<Record<string, unknown>> {
  const file = path.join(dataRoot, 'app', 'app-config.json');
  const content = await readRegularFile(file, configLimit).catch(() => undefined);
  if (!content) return {};
  const config = parseJson(content.toString('utf8'));
  if (config === undefined) {
    log.warn('Halvo app-config.json is not valid JSON; ignoring custom workspace root', { file });
  }
  return isRecord(config) ? config : {};
}

async function describe(dataRoot: string) {
  const database = path.join(dataRoot, 'halvo.db');
  return { dataRoot, recency: await latestWrite(database, `${database}-wal`) };
}

function hasMigratedFromMarker(dataRoot: string): Promise<boolean> {
  return pathExists(path.join(dataRoot, migratedFromMarker));
}
