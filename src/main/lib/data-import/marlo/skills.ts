import path from 'node:path';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { readNamedSkillMd, skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { type DatabaseSnapshot, openDatabaseSnapshot } from '../foreign-data/database-snapshot.ts';
import { isInsideDirectory } from '../foreign-data/files.ts';
import { type ForeignRow, listColumns, readText } from '../foreign-data/read-rows.ts';
import type { MarloSourceContext } from './source-context.ts';

/** A skill that the user has installed in Marlo. */
export interface MarloSkill {
  name: string;
  folderName: string;
  directory: string;
  /** An invalid one cannot be imported. */
  compatibility: 'valid' | 'invalid';
}

const requiredColumns = [
  'id',
  'name',
  'source_type',
  'remote_source',
  'enabled',
  'central_path',
  'directory_identity',
];

/** Lists the skills that the user has installed and not switched off. */
export async function listMarloSkills({
  skillDatabasePath,
}: Pick<MarloSourceContext, 'skillDatabasePath'>): Promise<MarloSkill[]> {
  if (!(await pathExists(skillDatabasePath))) return [];
  await using snapshot = await openMarloSkillDatabase(skillDatabasePath);
  const query = `SELECT name, central_path, directory_identity FROM skills
    WHERE source_type = 'remote_hub' AND enabled = 1 AND coalesce(remote_source, '') <> 'BUILT_IN' ORDER BY name, id`;
  const root = path.dirname(skillDatabasePath);
  const skills = (snapshot.database.prepare(query).all() as ForeignRow[]).map((row) =>
    analyzeSkill(root, row),
  );
  return (await Promise.all(skills)).filter((skill) => skill !== undefined);
}

/** Throws a `DataImportDomainError` if the database cannot be read or has another structure. */
async function openMarloSkillDatabase(file: string): Promise<DatabaseSnapshot> {
  const snapshot = await openDatabaseSnapshot(file);
  const present = listColumns(snapshot.database, 'skills');
  const missing = requiredColumns.filter((column) => !present.includes(column));
  if (missing.length === 0) return snapshot;
  await snapshot[Symbol.asyncDispose]();
  throw new DataImportDomainError({ code: 'SOURCE_DATABASE_INCOMPATIBLE', missing });
}

/** Returns undefined for a folder outside that of Marlo's skills. */
async function analyzeSkill(root: string, row: ForeignRow): Promise<MarloSkill | undefined> {
  const directory = path.resolve(root, readText(row.central_path) ?? '');
  if (!isInsideDirectory(root, directory)) return undefined;
  const document = await readNamedSkillMd(skillDocumentPath(directory)).catch(() => undefined);
  const folderName = path.basename(directory);
  return {
    name: readText(row.name) ?? folderName,
    folderName,
    directory,
    compatibility: document ? 'valid' : 'invalid',
  };
}
