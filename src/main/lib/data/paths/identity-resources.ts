import path from 'node:path';
import type { SelectiveRoots } from './startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { identityHash, identityResourceDirectory } from './path-layout.ts';

/** One place where external kits are searched, and whether older versions used it. */
export type DiscoveryRoot = Readonly<{ dir: string; source: 'primary' | 'legacy' }>;

export type McpConfigPaths = Readonly<{ custom: string; builtin: string }>;
export type IdentityMcpConfigPaths = McpConfigPaths &
  Readonly<{
    /** What was copied there from the shared configuration. */
    copyManifest: string;
    sdkRoot: string;
  }>;

export function sdkResourceDirectory(
  sdkRoot: string,
  identityKey: string,
  resource: string,
  legacy = false,
): string {
  return path.join(identityResourceDirectory(sdkRoot, identityKey, legacy), resource);
}

/** For the directories that the product profile declares. */
export function profileResourceDirectory(
  sdkRoot: string,
  identityKey: string,
  name: string,
  legacy = false,
): string {
  return sdkResourceDirectory(sdkRoot, identityKey, path.join('profile', name), legacy);
}

export function sharedSdkResourceDirectory(sdkRoot: string, resource: string): string {
  return path.join(sdkRoot, resource);
}

export function sharedApplicationResources(userData: string): {
  apps: string;
  mcp: string;
  mcpAuth: string;
} {
  return {
    apps: path.join(userData, 'apps'),
    mcp: path.join(userData, 'mcp.json'),
    mcpAuth: path.join(userData, 'mcp_auth.json'),
  };
}

export function sharedMcpConfigPaths({ sdkRoot, userData }: SelectiveRoots): McpConfigPaths {
  return { custom: path.join(sdkRoot, 'mcp.json'), builtin: path.join(userData, 'mcp.json') };
}

/**
 * A configuration that is being prepared has a generation of its own, named by its digest; "base:" and null
 * stand for the one that is not.
 */
export function identityMcpConfigPaths(
  sdkRoot: string,
  identityKey: string,
  legacy = false,
  generation: string | null = null,
): IdentityMcpConfigPaths {
  const root = identityResourceDirectory(sdkRoot, identityKey, legacy);
  const connectors = path.join(root, 'connectors');
  if (generation !== null && !/^(?:base:)?[a-f0-9]{64}$/.test(generation)) {
    throw new CodedError('MCP_CONFIG_GENERATION_INVALID');
  }
  const isBase = generation === null || generation.startsWith('base:');
  const own = isBase ? root : path.join(connectors, 'configs', generation);
  return {
    custom: path.join(own, 'mcp.json'),
    builtin: path.join(isBase ? connectors : own, 'builtin', 'mcp.json'),
    copyManifest: path.join(connectors, 'mcp-copy.json'),
    sdkRoot: path.resolve(sdkRoot),
  };
}

/** Encrypted, and beside the application's own data whatever the layout. */
export function identityConnectorConfigPath(userData: string, identityKey: string): string {
  const digest = identityHash(identityKey);
  return path.join(userData, 'identities', digest, 'connectors', 'config.enc');
}

/** The data of the applications that run inside this one. */
export function hostIdentityRoot(sdkRoot: string, identityKey: string, legacy = false): string {
  return legacy
    ? path.join(sdkRoot, 'nkapp-identities', identityHash(identityKey))
    : sdkResourceDirectory(sdkRoot, identityKey, 'nkapp');
}

export function legacyExternalRovodizeDir(home: string): string {
  return path.join(home, '.devizovev', 'rovodize');
}

export function externalVadavorDiscoveryRoots(
  primaryDir: string,
  legacyDir: string,
): DiscoveryRoot[] {
  const primary = { dir: path.resolve(primaryDir), source: 'primary' } as const;
  const legacy = { dir: path.resolve(legacyDir), source: 'legacy' } as const;
  return primary.dir === legacy.dir ? [primary] : [primary, legacy];
}
