import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { downloadManager } from '#main/lib/host-tools/runtimes/downloads/download-manager.ts';
import { unpackTar, unpackZip } from '#main/lib/system/unpack.ts';

/** Lark's own tool in the version that this application is made for. */
export const larkVersion = '1.0.100';

export interface LarkArtifact {
  /** The end of the archive's name. */
  archive: string;
  /** The archive's SHA-256, as the maker publishes it. */
  sha256: string;
}

export const larkArtifacts: Readonly<Record<string, LarkArtifact>> = {
  linux_amd64: {
    archive: 'linux-amd64.tar.gz',
    sha256: 'cd7363f731c9e5dd2becd909837922cffea8aad229d581a84eb13c6aa0ce6808',
  },
  linux_arm64: {
    archive: 'linux-arm64.tar.gz',
    sha256: '166e95ffaec34f82123f50316480250329884c09e71a6f92313047e2c5c3fa5d',
  },
  darwin_amd64: {
    archive: 'darwin-amd64.tar.gz',
    sha256: '7f5d442e5da3ae62b03a5b552880b651637b16b2eed91b588afaca6d72a6643a',
  },
  darwin_arm64: {
    archive: 'darwin-arm64.tar.gz',
    sha256: 'd068a27f608335016a8a7fb1b3cd1fccfb96bda92075a027e2bf1c4c23134e30',
  },
  windows_amd64: {
    archive: 'windows-amd64.zip',
    sha256: '93118ca1992b4e5f1a40c14301f6fbde703d5e9160a9113099e409b4bd1c1d8d',
  },
  windows_arm64: {
    archive: 'windows-arm64.zip',
    sha256: '69bdaad4925567165086109b2ee02352dc81dc6b90e994095b14638e5cb8709e',
  },
};

const releases = 'https://github.com/larksuite/cli/releases/download';
const limits = { maxEntries: 100, maxBytes: 500 * 1024 * 1024 };
const downloadOptions = { silent: true, maxBytes: 200 * 1024 * 1024, timeout: 10 * 60_000 };

/** Downloads the maker's archive. Their npm package would do so too, but unchecked by us and at its first call. */
export async function fetchLarkProgram(
  { archive, sha256 }: LarkArtifact,
  directory: string,
  baseUrl = releases,
): Promise<string> {
  const name = `lark-cli-${larkVersion}-${archive}`;
  const file = path.join(directory, name);
  const options = { ...downloadOptions, expectedSha256: sha256 };
  const { success } = await downloadManager.download(
    `${baseUrl}/v${larkVersion}/${name}`,
    file,
    options,
  );
  if (!success) throw new Error(t('cliTools.downloadFailed'));
  const content = path.join(directory, 'content');
  await mkdir(content);
  const isZip = archive.endsWith('.zip');
  await (isZip ? unpackZip : unpackTar)(file, content, limits);
  return path.join(content, isZip ? 'lark-cli.exe' : 'lark-cli');
}
