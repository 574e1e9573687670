import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';
import { filledText, listOf, readFields } from './server-fields.ts';

/** An unusable entry in the server's response. */
export interface CatalogIssue {
  scene: string;
  issue: 'scene-invalid' | 'model-invalid';
}

/** The content of a catalogue, still in the server's own records. */
export interface NormalizedCatalog {
  catalogVersion: string;
  /** Maps each scene (a place in the application that offers models) to its models. */
  rawSceneMap: Readonly<Record<string, readonly Record<string, unknown>[]>>;
  rawUtilityRoutes: readonly unknown[];
  /** Maps the model names that sub-agents use to model keys. */
  subtaskModelKeys: Readonly<Record<string, string>>;
  issues: readonly CatalogIssue[];
}

/** Locates the parts of a catalogue in a response. Returns undefined if the response is not a record. */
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

export function normalizeCatalog(
  response: unknown,
  versionHint?: string,
): NormalizedCatalog | undefined {
  const root = readCatalogRoot(response);
  if (!root) return undefined;
  const { scenes, catalogVersion = versionHint ?? canonicalJsonDigest(scenes), ...rest } = root;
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
