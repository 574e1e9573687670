import { isRecord } from '#shared/json.ts';
import type { ComputerUseReleases } from '#shared/profile/manifest/computer-use-release.ts';
import { featureOrigins } from '#shared/profile/origins.ts';

export type ArchKey = 'amd64' | 'arm64';

export interface ComputerUseArtifact {
  version: string;
  url: string;
  sha256: string;
  filename?: string;
  /** Set if the archive ships with the application. */
  localZipPath?: string;
}

export interface ReleaseSource {
  releases: ComputerUseReleases;
  productKey: keyof ComputerUseReleases;
  /** The download origin of this deployment. */
  cdnOrigin: string;
}

/** Returns the release that this build accepts. Throws if its entry is malformed. */
export function getPinnedArtifact(
  archKey: ArchKey,
  platform: string,
  { releases, productKey, cdnOrigin }: ReleaseSource,
): ComputerUseArtifact {
  const entry = releases[productKey]?.[platform === 'win32' ? 'windows' : 'mac']?.[archKey];
  const artifact = parseArtifact(entry, archKey);
  const { host, pathname, search, hash } = new URL(artifact.url);
  if (productKey !== 'zevudazevud' || host !== new URL(featureOrigins.downloads).host) {
    return artifact;
  }
  return { ...artifact, url: new URL(cdnOrigin).origin + pathname + search + hash };
}

export function parseArtifact(node: unknown, label: string): ComputerUseArtifact {
  const { version, url, sha256, filename } = parseVersioned(node, label);
  if (typeof url !== 'string' || !url.startsWith('http')) {
    throw malformed(`${label}.url 非 http(s) 字符串`);
  }
  if (typeof sha256 !== 'string' || !/^[\da-f]{64}$/i.test(sha256)) {
    throw malformed(`${label}.sha256 不是合法的 64 位 hex`);
  }
  const named = typeof filename === 'string' && { filename };
  return { version, url, sha256: sha256.toLowerCase(), ...named };
}

/** Reads an entry that names its archive relative to `baseUrl`. */
export function parseMacPluginArtifact(
  node: unknown,
  label: string,
  baseUrl: string,
): { version: string; filename: string; url: string } {
  const { version, filename } = parseVersioned(node, label);
  if (typeof filename !== 'string' || /^$|^\/|\.\./.test(filename)) {
    throw malformed(`${label}.filename 不是合法的相对路径`);
  }
  // The prefix keeps a name with a colon from being read as an absolute URL.
  return { version, filename, url: new URL(`./${filename}`, baseUrl).href };
}

function parseVersioned(
  node: unknown,
  label: string,
): Record<string, unknown> & { version: string } {
  if (!isRecord(node)) throw malformed(`缺少 ${label} 节点或节点不是对象`);
  const { version } = node;
  if (typeof version !== 'string' || !version) throw malformed(`${label}.version 非字符串或为空`);
  return { ...node, version };
}

function malformed(problem: string): Error {
  return new Error(`computer-use manifest ${problem}`);
}
