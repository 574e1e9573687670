import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { createRuntimeSkillName } from '../plugins/package/runtime-ids.ts';
import {
  getIdentityExtensionStore,
  type IdentityExtensionStore,
} from './identity-extension-store.ts';
import type { IdentityExtensionSource } from './runtime-sources.ts';

/**
 * Maps each mentioned name to the runtime name of the organisation's skill that it means, or to null if it means
 * none or several.
 */
export async function resolveIdentitySkillMentions(
  scope: LocalIdentityScope,
  names: readonly string[],
  store: Pick<IdentityExtensionStore, 'listRuntimeSources'> = getIdentityExtensionStore(),
): Promise<Map<string, string | null>> {
  const sources = names.length > 0 ? await store.listRuntimeSources(scope) : [];
  assertLocalIdentityScope(scope);
  const skills = sources.filter(({ isPackageOnly }) => !isPackageOnly);
  return new Map(
    names.map((name) => {
      const [found, ...others] = skills.filter((source) => isNamed(source, name));
      return [name, found && others.length === 0 ? found.runtimeName : null];
    }),
  );
}

function isNamed(source: IdentityExtensionSource, name: string): boolean {
  if (source.publicNames.includes(name) || source.runtimeName === name) return true;
  return source.packageDirectory === undefined && createRuntimeSkillName(source.id) === name;
}
