import type { ComputerUseUnsupportedReason } from '#shared/mcp/computer-use.ts';

export interface Machine {
  platform: string;
  arch: string;
  /** The kernel's version, as `os.release()` returns it. */
  release: string;
}

interface PlatformSupport {
  isSupported: boolean;
  unsupportedReason?: ComputerUseUnsupportedReason;
  currentMacOSVersion?: string;
  requiredMacOSVersion?: string;
}

const requiredMacOSVersion = 14;

export function getComputerUsePlatformSupport(machine: Machine): PlatformSupport {
  const { platform, arch, release } = machine;
  if (platform !== 'darwin' && platform !== 'win32') {
    return { isSupported: false, unsupportedReason: 'platform_unsupported' };
  }
  if (arch !== 'x64' && arch !== 'arm64') {
    return { isSupported: false, unsupportedReason: 'architecture_unsupported' };
  }
  const version = toMacOSMajor(Number.parseInt(release, 10));
  if (platform === 'win32' || (version ?? 0) >= requiredMacOSVersion) return { isSupported: true };
  return {
    isSupported: false,
    unsupportedReason: 'macos_version_unsupported',
    currentMacOSVersion: version?.toString(),
    requiredMacOSVersion: String(requiredMacOSVersion),
  };
}

export function getComputerUseUnsupportedMessage(
  reason: ComputerUseUnsupportedReason | undefined,
  { platform, arch }: Machine,
): string {
  if (reason === 'macos_version_unsupported') {
    return `Computer Use requires macOS ${requiredMacOSVersion} or later`;
  }
  if (reason === 'architecture_unsupported') {
    return `Computer Use is not supported on ${platform}/${arch}`;
  }
  return `Computer Use is not supported on ${platform}. Supported platforms: macOS, Windows`;
}

/** Darwin 20 to 24 are macOS 11 to 15, and Darwin 25 is macOS 26. */
function toMacOSMajor(darwin: number): number | undefined {
  if (Number.isNaN(darwin)) return undefined;
  return darwin >= 25 ? darwin + 1 : Math.max(10, darwin - 9);
}
