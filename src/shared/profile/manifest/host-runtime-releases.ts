import { featureOrigins } from '../origins.ts';
import type { HostRuntimeReleases } from '../static-records.ts';

/** An archive without its digest. The installer refuses it until a release pins one. */
type UnpinnedArtifact = Omit<HostRuntimeReleases['python'], 'sha256'>;

const pythonVersion = '3.12.12';
const nodeVersion = '22.19.0';

/** The Python and Node archives for Windows x64, and under `darwin` those for macOS. */
export const OFFICIAL_HOST_RUNTIME_RELEASES = {
  python: pythonArtifact('x86_64-pc-windows-msvc'),
  node: nodeArtifact('win-x64', 'zip'),
  darwin: { arm64: macArtifacts('arm64'), x64: macArtifacts('x64') },
};

function macArtifacts(arch: 'arm64' | 'x64'): Record<'python' | 'node', UnpinnedArtifact> {
  const cpu = arch === 'arm64' ? 'aarch64' : 'x86_64';
  return {
    python: pythonArtifact(`${cpu}-apple-darwin`),
    node: nodeArtifact(`darwin-${arch}`, 'tar.gz'),
  };
}

function pythonArtifact(target: string): UnpinnedArtifact {
  const file = `cpython-${pythonVersion}-${target}-install_only_stripped.tar.gz`;
  return {
    version: pythonVersion,
    url: `${featureOrigins.downloads}/nuvikwork/python/v3.12/${file}`,
    format: 'tar.gz',
    archiveRoot: 'python',
  };
}

function nodeArtifact(target: string, format: UnpinnedArtifact['format']): UnpinnedArtifact {
  const archiveRoot = `node-v${nodeVersion}-${target}`;
  return {
    version: nodeVersion,
    url: `${featureOrigins.downloads}/nuvikwork/node/v${nodeVersion}/${archiveRoot}.${format}`,
    format,
    archiveRoot,
  };
}
