import path from 'node:path';
import type { SelectiveRoots } from '#main/lib/system/identity-startup/startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { buildIdentityPolicy, OFF_POLICY } from '#shared/identity-phase.ts';
import { identityHash, identityResourceDirectory } from './path-layout.ts';

export type DatabaseLocation = Readonly<{
  userDataPath: string;
  directory: string;
  filename: string;
  path: string;
  /** Says which format the identity database beside it has. */
  markerPath: string;
}>;

export interface McpConfigPaths {
  custom: string;
  builtin: string;
}

export function dataDirectory(userData: string): string {
  return path.join(userData, 'data');
}

export function database(userDataPath: string, filename: string): DatabaseLocation {
  const directory = dataDirectory(userDataPath);
  return Object.freeze({
    userDataPath,
    directory,
    filename,
    path: path.join(directory, filename),
    markerPath: path.join(directory, '.local-identity-format.json'),
  });
}

/** The one that all accounts of the device shared before identities had their own data. */
export function selectiveDatabase(sourceUserData: string): DatabaseLocation {
  return database(sourceUserData, OFF_POLICY.databaseFilename);
}

export function identityDatabase(userDataPath: string): DatabaseLocation {
  return database(userDataPath, buildIdentityPolicy.databaseFilename);
}

/** What all accounts of the device shared of the application's own files. */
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

/** What all accounts of the device shared of the agent's files, for example "plugins". */
export function sharedSdkResourceDirectory(sdkRoot: string, resource: string): string {
  return path.join(sdkRoot, resource);
}

export function sharedMcpConfigPaths({ sdkRoot, userData }: SelectiveRoots): McpConfigPaths {
  return { custom: path.join(sdkRoot, 'mcp.json'), builtin: path.join(userData, 'mcp.json') };
}

/**
 * The connector configuration of an identity. A generation is the digest of one committed configuration;
 * "base:" before it, or none at all, means the files that the identity started with.
 */
export function identityMcpConfigPaths(
  sdkRoot: string,
  identityKey: string,
  legacy = false,
  generation: string | null = null,
): McpConfigPaths & { copyManifest: string; sdkRoot: string } {
  if (generation !== null && !/^(base:)?[a-f0-9]{64}$/.test(generation)) {
    throw new CodedError('MCP_CONFIG_GENERATION_INVALID');
  }
  const root = identityResourceDirectory(sdkRoot, identityKey, legacy);
  const connectors = path.join(root, 'connectors');
  const common = {
    copyManifest: path.join(connectors, 'mcp-copy.json'),
    sdkRoot: path.resolve(sdkRoot),
  };
  if (generation === null || generation.startsWith('base:')) {
    const builtin = path.join(connectors, 'builtin', 'mcp.json');
    return { ...common, custom: path.join(root, 'mcp.json'), builtin };
  }
  const directory = path.join(connectors, 'configs', generation);
  return {
    ...common,
    custom: path.join(directory, 'mcp.json'),
    builtin: path.join(directory, 'builtin', 'mcp.json'),
  };
}

/** Encrypted, and so kept with the application's data, whatever the layout of the agent's. */
export function identityConnectorConfigPath(userData: string, identityKey: string): string {
  return path.join(userData, 'identities', identityHash(identityKey), 'connectors', 'config.enc');
}
