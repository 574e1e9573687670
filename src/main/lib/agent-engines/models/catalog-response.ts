import { jsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { filledText, listOf, readFields } from './server-fields.ts';

/** Something in the answer of the server that cannot be used. */
export interface CatalogIssue {
  scene: string;
  issue: 'scene-invalid' | 'model-invalid';
}

/** What a catalogue says, in the records of the server. */
export interface NormalizedCatalog {
  catalogVersion: string;
  /** Models by scene, which is the place in the application where they are offered. */
  rawSceneMap: Readonly<Record<string, readonly Record<string, unknown>[]>>;
  rawUtilityRoutes: readonly unknown[];
  /** Names under which sub-agents ask for models, and the keys of those models. */
  subtaskModelKeys: Readonly<Record<string, string>>;
  issues: readonly CatalogIssue[];
}

/** Where in an answer of the server the parts of a catalogue stand; undefined when it is none. */
export function readCatalogRoot(response: unknown):
  | {
      scenes: Record<string, unknown>;
      catalogVersion?: string;
      rawUtilityRoutes: readonly unknown[];
      subtaskModelKeys: Record<string, string>;
    }
  | undefined {
  const root = readFields(response);
  if (!root) return undefined;
  const data = readFields(root.data) ?? {};
  const version = root.catalogVersion ?? root.version ?? data.catalogVersion;
  const keys = isRecord(root.subtaskModelKeys) ? root.subtaskModelKeys : {};
  return {
    scenes: [root.scenes, root.data, response].find(isRecord) ?? {},
    catalogVersion: filledText.safeParse(version).data,
    rawUtilityRoutes: listOf([root.utilityRoutes, data.utilityRoutes].find(Array.isArray)),
    subtaskModelKeys: Object.fromEntries(Object.entries(keys).filter(isFilledEntry)),
  };
}

export function normalizeCatalog(response: unknown): NormalizedCatalog | undefined {
  const root = readCatalogRoot(response);
  if (!root) return undefined;
  const { scenes, catalogVersion = jsonDigest(scenes), ...rest } = root;
  const issues: CatalogIssue[] = [];
  const rawSceneMap: Record<string, Record<string, unknown>[]> = {};
  for (const [scene, models] of Object.entries(scenes)) {
    const records = listOf(models).filter(isRecord);
    if (Array.isArray(models)) rawSceneMap[scene] = records;
    else issues.push({ scene, issue: 'scene-invalid' });
    if (records.length < listOf(models).length) issues.push({ scene, issue: 'model-invalid' });
  }
  return { ...rest, catalogVersion, rawSceneMap, issues };
}

function isFilledEntry(entry: [string, unknown]): entry is [string, string] {
  return typeof entry[1] === 'string' && entry[1] !== '';
}
