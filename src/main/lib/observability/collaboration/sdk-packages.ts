import { existsSync, readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { isRecord, parseJson } from '#shared/json.ts';

/** The packages of the collaboration SDK, by their names in the build record. */
const packageNames = { 'im-sdk': 'rudavovaz-uv-eze', 'sync-sdk': '@nuvik-work/sync-sdk' } as const;
type BuildPackageName = keyof typeof packageNames;

const sha256Pattern = /^[\da-f]{64}$/;
const commitPattern = /^[\da-f]{40}$/;
const versionPattern = /^\d+\.\d+\.\d+(?:-[\w.-]+)?(?:\+[\w.-]+)?$/;

interface BuildPackage {
  name: string;
  version: string;
  sourceCommit: string | null;
  filesSha256: string;
}

type BuildIdentity =
  | { available: false }
  | { available: true; kind: 'formal' | 'local'; fingerprint: string; packages: BuildPackage[] };

type InstalledPackage =
  | { name: string; available: false }
  | {
      name: string;
      available: true;
      version: string;
      /** Set for packages that a developer has built on this computer. */
      installationMarker: { kind: 'local'; sourceCommit: string | null } | null;
    };

/** Checks the record of the SDK that was written when the application was built. */
export function readCollaborationBuildIdentity(buildRecord: unknown): BuildIdentity {
  const unavailable = { available: false } as const;
  if (!isRecord(buildRecord) || buildRecord.schemaVersion !== 1) return unavailable;
  const { kind, fingerprint, packages } = buildRecord;
  if (kind !== 'formal' && kind !== 'local') return unavailable;
  if (!matches(fingerprint, sha256Pattern) || !Array.isArray(packages)) return unavailable;
  const found = (Object.keys(packageNames) as BuildPackageName[]).map((name) =>
    readBuildPackage(name, packages),
  );
  if (found.includes(undefined)) return unavailable;
  return { available: true, kind, fingerprint, packages: found as BuildPackage[] };
}

function readBuildPackage(
  buildName: BuildPackageName,
  packages: readonly unknown[],
): BuildPackage | undefined {
  const found = packages.filter(isRecord).find(({ name }) => name === buildName);
  if (!found) return undefined;
  const { version, sourceCommit, filesSha256 } = found;
  if (!matches(version, versionPattern) || !matches(filesSha256, sha256Pattern)) return undefined;
  return {
    name: packageNames[buildName],
    version,
    sourceCommit: matches(sourceCommit, commitPattern) ? sourceCommit : null,
    filesSha256,
  };
}

/** Returns the SDK's packages as the application would load them. */
export function readInstalledCollaborationPackages(
  appRoot: string,
  createResolver: (file: string) => (request: string) => string = (file) =>
    createRequire(file).resolve,
): InstalledPackage[] {
  const names = Object.values(packageNames);
  try {
    const resolve = createResolver(path.join(appRoot, 'package.json'));
    return names.map((name) => readInstalledPackage(name, resolve));
  } catch {
    return names.map((name) => ({ name, available: false }));
  }
}

function readInstalledPackage(
  name: string,
  resolve: (request: string) => string,
): InstalledPackage {
  try {
    const file = resolve(`${name}/package.json`);
    const manifest = parseJson(readFileSync(file, 'utf8'));
    if (isRecord(manifest) && manifest.name === name && matches(manifest.version, versionPattern)) {
      const installationMarker = readInstallationMarker(path.dirname(file));
      return { name, available: true, version: manifest.version, installationMarker };
    }
  } catch {
    // Most builds have no collaboration SDK.
  }
  return { name, available: false };
}

function readInstallationMarker(
  directory: string,
): { kind: 'local'; sourceCommit: string | null } | null {
  const file = path.join(directory, '.local-sdk-source.json');
  if (!existsSync(file)) return null;
  const marker = parseJson(readFileSync(file, 'utf8'));
  const commit = isRecord(marker) ? marker.sourceCommit : undefined;
  return { kind: 'local', sourceCommit: matches(commit, commitPattern) ? commit : null };
}

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}
