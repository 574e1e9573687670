import { featureOrigins } from '../origins.ts';

interface ComputerUseRelease {
  version: string;
  url: string;
  /** The installer refuses an archive until a release pins its digest. */
  sha256?: string;
  filename?: string;
}

/** The releases by product, operating system and processor. */
export type ComputerUseReleases = Record<
  'zevudazevud' | 'nuvikwork',
  Record<'mac' | 'windows', Record<'amd64' | 'arm64', ComputerUseRelease>>
>;

const macVersion = '0.1.28';
const windowsVersion = '0.1.7';
const baseUrl = `${featureOrigins.downloads}/nuvikwork/computer-use`;
const releases = {
  mac: { amd64: macRelease('x86_64'), arm64: macRelease('arm64') },
  windows: { amd64: windowsRelease('x64'), arm64: windowsRelease('arm64') },
};

export const OFFICIAL_COMPUTER_USE_RELEASES: ComputerUseReleases = {
  zevudazevud: releases,
  nuvikwork: releases,
};

function macRelease(processor: string): ComputerUseRelease {
  const filename = `computer-use-macos-${processor}.zip`;
  return { version: macVersion, url: `${baseUrl}/${macVersion}/${filename}`, filename };
}

function windowsRelease(processor: string): ComputerUseRelease {
  const archive = `computer-use-${windowsVersion}-windows-${processor}.zip`;
  return { version: windowsVersion, url: `${baseUrl}/${windowsVersion}/${archive}` };
}
