import { lstatSync } from 'node:fs';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';
import { OFF_POLICY, resolveLocalIdentityPhasePolicy } from '#shared/identity-phase.ts';
import {
  identityDirectory,
  identityHash,
  isNumberedJobRoot,
  jobContainer,
  jobRoots,
  shortIdentityDirectoryName,
  usesLegacySdkLayout,
} from './path-layout.ts';
import type { IdentityStartupRoots, SelectiveRoots } from './startup-roots.ts';

export type DatabaseLocation = Readonly<{
  userDataPath: string;
  directory: string;
  filename: string;
  path: string;
  /** The marker file that records the format of the identity database. */
  markerPath: string;
}>;

/** A directory that is searched for external kits. "legacy" marks the one that older versions used. */
export type DiscoveryRoot = Readonly<{ dir: string; source: 'primary' | 'legacy' }>;

export type McpConfigPaths = Readonly<{ custom: string; builtin: string }>;

export type IdentityMcpConfigPaths = McpConfigPaths &
  Readonly<{
    /** Records what was copied from the shared configuration. */
    copyManifest: string;
    sdkRoot: string;
  }>;

/**
 * The static operations of `PathManager`. They take their roots as arguments, so start-up and migration code
 * can use them for roots other than this launch's.
 */
export abstract class StaticPaths {
  static resolveJobContainer(sourceRoot: string): string {
    return jobContainer(sourceRoot);
  }

  static resolveJobRoots(source: SelectiveRoots, jobId: string): SelectiveRoots {
    return jobRoots(source, jobId);
  }

  static usesLegacyFreshIdentityLayout(
    sdkRoot: string,
    roots: IdentityStartupRoots | null,
  ): boolean {
    return usesLegacySdkLayout(sdkRoot, roots);
  }

  static dataDirectory(userData: string): string {
    return path.join(userData, 'data');
  }

  static database(userDataPath: string, filename: string): DatabaseLocation {
    const directory = StaticPaths.dataDirectory(userDataPath);
    return Object.freeze({
      userDataPath,
      directory,
      filename,
      path: path.join(directory, filename),
      markerPath: path.join(directory, '.local-identity-format.json'),
    });
  }

  /** Returns the database that all accounts shared before identities had their own data. */
  static selectiveDatabase(sourceUserData: string): DatabaseLocation {
    return StaticPaths.database(sourceUserData, OFF_POLICY.databaseFilename);
  }

  static identityDatabase(userDataPath: string): DatabaseLocation {
    return StaticPaths.database(
      userDataPath,
      resolveLocalIdentityPhasePolicy('phase7').databaseFilename,
    );
  }

  static isFullIdentityDigest(value: unknown): boolean {
    return typeof value === 'string' && /^[a-f0-9]{64}$/.test(value);
  }

  /** Returns the directory that holds all resources of an identity. */
  static identityResourceDirectory(sdkRoot: string, identityKey: string, legacy = false): string {
    return StaticPaths.identityResourceDirectoryFromDigest(
      sdkRoot,
      identityHash(identityKey),
      legacy,
    );
  }

  static identityResourceDirectoryFromDigest(
    sdkRoot: string,
    digest: string,
    legacy = false,
  ): string {
    if (!StaticPaths.isFullIdentityDigest(digest)) throw new CodedError('IDENTITY_DIGEST_INVALID');
    if (legacy) return identityDirectory(sdkRoot, digest, true);
    const long = identityDirectory(sdkRoot, digest);
    // An existing directory with the long name keeps its place.
    if (!isNumberedJobRoot(sdkRoot) || isExistingDirectory(long)) return long;
    return identityDirectory(sdkRoot, shortIdentityDirectoryName(digest));
  }

  static sdkResourceDirectory(
    sdkRoot: string,
    identityKey: string,
    resource: string,
    legacy = false,
  ): string {
    return path.join(StaticPaths.identityResourceDirectory(sdkRoot, identityKey, legacy), resource);
  }

  /** Returns one of the per-identity directories that the product profile declares. */
  static profileResourceDirectory(
    sdkRoot: string,
    identityKey: string,
    name: string,
    legacy = false,
  ): string {
    return StaticPaths.sdkResourceDirectory(
      sdkRoot,
      identityKey,
      path.join('profile', name),
      legacy,
    );
  }

  static sharedSdkResourceDirectory(sdkRoot: string, resource: string): string {
    return path.join(sdkRoot, resource);
  }

  static sharedApplicationResources(userData: string): {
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

  static sharedMcpConfigPaths({ sdkRoot, userData }: SelectiveRoots): McpConfigPaths {
    return { custom: path.join(sdkRoot, 'mcp.json'), builtin: path.join(userData, 'mcp.json') };
  }

  /**
   * Returns the MCP configuration files of one generation, which is named by its digest. Null and a "base:" prefix
   * select the base configuration.
   */
  static identityMcpConfigPaths(
    sdkRoot: string,
    identityKey: string,
    legacy = false,
    generation: string | null = null,
  ): IdentityMcpConfigPaths {
    const root = StaticPaths.identityResourceDirectory(sdkRoot, identityKey, legacy);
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

  /** Returns the data root of the application platform. */
  static hostIdentityRoot(sdkRoot: string, identityKey: string, legacy = false): string {
    return legacy
      ? path.join(sdkRoot, 'nkapp-identities', identityHash(identityKey))
      : StaticPaths.sdkResourceDirectory(sdkRoot, identityKey, 'nkapp');
  }

  static legacyExternalRovodizeDir(home: string): string {
    return path.join(home, '.devizovev', 'rovodize');
  }

  static externalVadavorDiscoveryRoots(primaryDir: string, legacyDir: string): DiscoveryRoot[] {
    const primary = { dir: path.resolve(primaryDir), source: 'primary' } as const;
    const legacy = { dir: path.resolve(legacyDir), source: 'legacy' } as const;
    return primary.dir === legacy.dir ? [primary] : [primary, legacy];
  }
}

function isExistingDirectory(directory: string): boolean {
  const stat = lstatSync(directory, { throwIfNoEntry: false });
  if (stat && !stat.isDirectory()) throw new CodedError('IDENTITY_DIRECTORY_INVALID');
  return stat !== undefined;
}
