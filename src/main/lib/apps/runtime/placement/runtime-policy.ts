import type * as z from 'zod';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { isPlainRecord } from '#shared/json.ts';
import { NKAPP_RUNTIME_CONFIG } from '#shared/profile/manifest/nkapp-runtime.ts';
import { nkappRuntimeCompositionSchema } from '#shared/profile/schema/standalone.ts';
import { parseWorkerCapacityLimits, type WorkerCapacityLimits } from './worker-capacity.ts';
import {
  type PlacementPolicy,
  SameInstallationThreadsPlacement,
  type WorkerIsolation,
} from './worker-placement.ts';

const { processScopes, threadScopes, realms, baselineRecipe } = NKAPP_RUNTIME_CONFIG;

/** One way to run the workers of an application. `processScopes` lists the scopes from narrow to wide. */
export interface RuntimeRecipe {
  readonly id: string;
  readonly processScope: (typeof processScopes)[number];
  readonly threadScope: (typeof threadScopes)[number];
  readonly realm: (typeof realms)[number];
}

const maxIdLength = 1024;

export function parseRuntimeRecipe(value: unknown): RuntimeRecipe {
  if (!isPlainRecord(value)) throw new TypeError('Runtime recipe must be an object');
  const { id } = value;
  const isId =
    typeof id === 'string' &&
    id !== '' &&
    id.length <= maxIdLength &&
    id === id.trim() &&
    !id.includes('*');
  if (!isId) throw new TypeError('Invalid recipe ID');
  const processScope = processScopes.find((scope) => scope === value.processScope);
  const threadScope = threadScopes.find((scope) => scope === value.threadScope);
  const realm = realms.find((name) => name === value.realm);
  if (!processScope || !threadScope || !realm) {
    throw new TypeError('Invalid Runtime recipe dimensions');
  }
  if (processScope === 'cell' && threadScope === 'installation') {
    throw new TypeError('An installation thread cannot span dedicated Cell processes');
  }
  if (processScope !== 'cell' && threadScope !== 'cell' && realm === 'native') {
    throw new TypeError('Multiple Cells in one execution unit require Cell Contexts');
  }
  return Object.freeze({ id, processScope, threadScope, realm });
}

/** Returns the recipes to try, in order. A fallback never isolates less than the first recipe. */
export function validateRuntimePolicy(candidates: unknown): readonly RuntimeRecipe[] {
  if (!Array.isArray(candidates) || candidates.length === 0) {
    throw new TypeError('Runtime policy requires complete recipe candidates');
  }
  const recipes = candidates.map(parseRuntimeRecipe);
  const primary = recipes[0]!;
  const widthOf = ({ processScope }: RuntimeRecipe): number => processScopes.indexOf(processScope);
  const ids = new Set<string>();
  for (const recipe of recipes) {
    if (ids.has(recipe.id)) throw new TypeError(`Duplicate candidate recipe: ${recipe.id}`);
    ids.add(recipe.id);
    if (widthOf(recipe) > widthOf(primary)) {
      throw new TypeError('Fallback cannot widen process sharing');
    }
    if (primary.threadScope === 'process-main' && recipe.threadScope !== 'process-main') {
      throw new TypeError('Fallback cannot create additional JS Worker threads');
    }
    if (primary.realm === 'cell-context' && recipe.realm !== 'cell-context') {
      throw new TypeError('Fallback cannot remove required Cell Contexts');
    }
  }
  return Object.freeze(recipes);
}

interface InstalledPackage {
  readonly appId: string;
  readonly archiveSha256?: string;
}

/** What an installed application is activated with. */
export interface InstalledRuntimePolicy {
  readonly requestedIsolation: WorkerIsolation;
  readonly placementPolicy: PlacementPolicy;
  readonly diagnostics: { readonly runtimePolicy: Readonly<Record<string, unknown>> };
}

export interface RuntimePolicyResolver {
  readonly resolverId: string;
  /** Changes with everything that decides where workers run. */
  readonly revision: string;
  readonly capacity: WorkerCapacityLimits;
  resolveInstalled: (installed: InstalledPackage) => InstalledRuntimePolicy;
}

interface PlacementInForce {
  readonly placementPolicy: PlacementPolicy;
  /** Tests whether an application may share processes at all. */
  readonly isAdmitted: (appId: string) => boolean;
}

/** The Main and the services of an application trust each other, but nobody else. */
const defaultPlacement: PlacementInForce = {
  placementPolicy: new SameInstallationThreadsPlacement(),
  isAdmitted: () => true,
};

/** Captures the policy that lists the applications whose workers may share a process. */
export function resolveLegacyRuntimePolicy(
  threadCompatibleAppIds: readonly string[],
  { placementPolicy, isAdmitted }: PlacementInForce = defaultPlacement,
): RuntimePolicyResolver {
  const resolverId = 'legacy-v1';
  const placementId = placementPolicy.id;
  const sharingAppIds = new Set(threadCompatibleAppIds.filter(isAdmitted));
  const revision = canonicalJsonDigest([resolverId, placementId, [...sharingAppIds].toSorted()]);
  return Object.freeze({
    resolverId,
    revision,
    capacity: Object.freeze({}),
    resolveInstalled({ appId }: InstalledPackage): InstalledRuntimePolicy {
      const isSharing = sharingAppIds.has(appId);
      const admission = isSharing ? 'legacy-thread-list' : 'dedicated-baseline';
      return {
        requestedIsolation: isSharing ? 'app' : 'dedicated',
        placementPolicy,
        diagnostics: { runtimePolicy: { resolverId, revision, placementId, admission } },
      };
    },
  });
}

type Composition = z.infer<typeof nkappRuntimeCompositionSchema>;

interface PolicySources {
  /** The packaged assignment of recipes to applications. The list of compatible applications counts only without it. */
  readonly composition?: unknown;
  readonly threadCompatibleAppIds: readonly string[];
  readonly platform?: NodeJS.Platform;
}

/** Returns the policy that the profile prescribes. Throws if its composition is invalid. */
export function resolveRuntimePolicy({
  composition,
  threadCompatibleAppIds,
  platform = process.platform,
}: PolicySources): RuntimePolicyResolver {
  if (composition === undefined) return resolveLegacyRuntimePolicy(threadCompatibleAppIds);
  return resolveComposedRuntimePolicy(nkappRuntimeCompositionSchema.parse(composition), platform);
}

function resolveComposedRuntimePolicy(
  composition: Composition,
  platform: NodeJS.Platform,
): RuntimePolicyResolver {
  const resolverId = 'composition-v1';
  const { placementPolicy } = defaultPlacement;
  const recipes = new Map(composition.recipes.map((recipe) => [recipe.id, recipe]));
  const policies = new Map(
    composition.assignments
      .filter(({ platforms }) => platforms.some((name) => name === platform))
      .map(({ appId, archiveSha256, candidateRecipes }) => [
        `${appId}\n${archiveSha256}`,
        validateRuntimePolicy(candidateRecipes.map((id) => recipes.get(id))),
      ]),
  );
  const revision = canonicalJsonDigest([resolverId, placementPolicy.id, composition]);
  return Object.freeze({
    resolverId,
    revision,
    capacity: parseWorkerCapacityLimits(composition.capacity),
    resolveInstalled({ appId, archiveSha256 }: InstalledPackage): InstalledRuntimePolicy {
      const candidates = policies.get(`${appId}\n${archiveSha256}`) ?? [];
      const recipe = candidates.find(isRunnable) ?? baselineRecipe;
      return {
        requestedIsolation: recipe.processScope === 'installation' ? 'app' : 'dedicated',
        placementPolicy,
        diagnostics: {
          runtimePolicy: {
            resolverId,
            revision,
            placementId: placementPolicy.id,
            recipeId: recipe.id,
          },
        },
      };
    },
  });
}

/** Applications never share a process with others, because nothing there protects them from each other. */
function isRunnable({ processScope, realm }: RuntimeRecipe): boolean {
  return processScope !== 'pool' && realm === 'native';
}
