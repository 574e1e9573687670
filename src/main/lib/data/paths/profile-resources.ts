import { CodedError } from '#shared/errors.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';

/** The application's own resource directories. In the shared layout, declared names would collide with them. */
const hostResources = new Set([
  'agents',
  'awareness',
  'bin',
  'cache',
  'channel-auth',
  'commands',
  'connectors',
  'identities',
  'identity-data',
  'imported-workspaces',
  'kpw',
  'model-catalog',
  'nkapp',
  'nkapp-identities',
  'plugins',
  'plugins-custom',
  'profile',
  'projects',
  'providers',
  'rovodize',
  'skills',
  'tmp',
  'v2',
  'vadavor-data',
  'workspace',
]);

/** Validates the profile's `identityResourceDirectories` and returns the names in their declared order. */
export function profileIdentityResourceDirectories(
  declaration: unknown = profileDefinition.static.identityResourceDirectories,
): string[] {
  if (declaration === undefined) return [];
  if (
    !Array.isArray(declaration) ||
    !declaration.every(isResourceName) ||
    new Set(declaration).size < declaration.length
  ) {
    throw new CodedError('PROFILE_RESOURCE_DECLARATION_INVALID');
  }
  return [...declaration];
}

function isResourceName(name: unknown): name is string {
  return (
    typeof name === 'string' &&
    /^[a-z][a-z0-9]*(?:-[a-z0-9]+)*$/.test(name) &&
    !hostResources.has(name)
  );
}
