import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { fetchNpmPackage } from '../service-tools/npm-package.ts';

/** WeCom's own tool in the version that this application is made for. */
export const wecomVersion = '1.3.4';

export interface WecomArtifact {
  /** The npm package that holds nothing but the program for one system. */
  package: string;
  program: string;
  sha256: string;
}

export const wecomArtifacts: Readonly<Record<string, WecomArtifact>> = {
  linux_amd64: {
    package: '@wecom/cli-linux-x64',
    program: 'bin/wecom-cli',
    sha256: '9d976b5c717b4f67667c96cd6115e4441d7ef6ff3a8b114b53806f7070bb1d92',
  },
  linux_arm64: {
    package: '@wecom/cli-linux-arm64',
    program: 'bin/wecom-cli',
    sha256: '6275ed033c054946c00805040cb1b016a45681e1bf11cad855d24427db897f71',
  },
  darwin_amd64: {
    package: '@wecom/cli-darwin-x64',
    program: 'bin/wecom-cli',
    sha256: 'e00057b7d36176d6dad9c21669dff1d90b3651536b65f0b0b419475712b3daa3',
  },
  darwin_arm64: {
    package: '@wecom/cli-darwin-arm64',
    program: 'bin/wecom-cli',
    sha256: '469a5b0bccc3e2b5cb3aaf3a1fdbaa0b236bb2e72a0532e5fd2884a79098281b',
  },
  windows_amd64: {
    package: '@wecom/cli-win32-x64',
    program: 'bin/wecom-cli.exe',
    sha256: '10ec26b4c867945422bbc18604820f534c62814909abfd6f548beb77a628d484',
  },
};

export async function fetchWecomProgram(
  { package: name, program, sha256 }: WecomArtifact,
  directory: string,
): Promise<string> {
  await fetchNpmPackage(`${name}@${wecomVersion}`, directory);
  const file = path.join(directory, program);
  if ((await sha256OfFile(file)) !== sha256) throw new Error(t('cliTools.downloadDamaged'));
  return file;
}
