import { copyFile, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { t } from '#main/lib/desktop/language.ts';
import { downloadManager } from '#main/lib/host-tools/runtimes/downloads/download-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { featureOrigins, tambloOrigins } from '#shared/profile/origins.ts';
import { IS_NUVIK_CN } from '#shared/profile/product-identity.ts';
import {
  isOfficialNuvikworkProfileId,
  isOfficialProfileDistribution,
  type ProfileOrigin,
} from '#shared/profile/profile-distribution.ts';
import { type KpwRelease, kpwReleaseSchema } from '#shared/profile/static-records.ts';
import { resolveResourceFile, verifyBundledFile } from '../road/bundled-runtime.ts';
import { type InstalledProgram, PinnedProgram } from '../service-tools/pinned-program.ts';

/** "mono" is one skill for the whole tool, and "multi" one for each of the service's products. */
export type KpwSkillLayout = 'mono' | 'multi';

type ReleaseFile = KpwRelease['manifest']['skills'];

interface Deps {
  release: KpwRelease;
  /** The application's packaged files. */
  resources: string;
  /** Keeps what several identities install. */
  cache: string;
  downloads?: { product: string; service: string };
}

const archiveLimits = { maxEntries: 20, maxBytes: 200 * 1024 * 1024 };
const downloadOptions = { silent: true, maxBytes: 200 * 1024 * 1024, timeout: 10 * 60_000 };

/** The files of the one release that this build installs. Some builds bring them along, others download them. */
export class KpwReleaseFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Puts the program into the directory and returns its path. Throws unless it is the pinned one. */
  async fetchProgram(artifact: ReleaseFile, directory: string): Promise<string> {
    const packaged = await this.#findPackaged(artifact);
    if (packaged !== undefined) return packaged;
    const file = path.join(directory, path.basename(artifact.file));
    const [, arch] = /^linux_(.+)\//.exec(artifact.file) ?? [];
    if (arch === undefined) await this.#download(artifact, file);
    else await this.#downloadLinuxProgram(arch, file);
    if (!(await verifyBundledFile(file, artifact.sha256))) {
      throw new Error(t('cliTools.downloadDamaged'));
    }
    return file;
  }

  /** Returns the archive with the tool's skills. It is kept for the next identity that installs them. */
  async fetchSkills(): Promise<string> {
    const { skills } = this.#deps.release.manifest;
    const packaged = await this.#findPackaged(skills);
    if (packaged !== undefined) return packaged;
    const file = path.join(this.#deps.cache, path.basename(skills.file));
    if (!(await verifyBundledFile(file, skills.sha256))) await this.#download(skills, file);
    return file;
  }

  async #findPackaged({ file, sha256 }: ReleaseFile): Promise<string | undefined> {
    const { release, resources } = this.#deps;
    const relativePath = `${release.releasesPath}/${file}`;
    const packaged = await resolveResourceFile(resources, relativePath).catch(() => undefined);
    return packaged && (await verifyBundledFile(packaged, sha256)) ? packaged : undefined;
  }

  async #download({ file, sha256 }: ReleaseFile, destination: string): Promise<void> {
    const { releasesPath, manifest } = this.#deps.release;
    const address = `${this.#downloads.product}/${releasesPath}/${manifest.version}/${file}`;
    await download(address, destination, sha256);
  }

  /** The service publishes its programs for Linux by itself, each in an archive. */
  async #downloadLinuxProgram(arch: string, destination: string): Promise<void> {
    const { version } = this.#deps.release.manifest;
    const archive = `kpw-${version}-nuvikwork-cloud-linux-${arch}.zip`;
    const releases = 'nuvikwork-desktop/nuvikwork/release/linux/ext/kpw';
    await withTemporaryDirectory('nuvikwork-kpw-', async (directory) => {
      const file = path.join(directory, archive);
      await download(`${this.#downloads.service}/${releases}/${version}/${archive}`, file);
      const content = path.join(directory, 'content');
      await mkdir(content);
      await unpackZip(file, content, archiveLimits);
      await copyFile(path.join(content, 'kpw'), destination);
    });
  }

  get #downloads() {
    const { downloads } = this.#deps;
    return downloads ?? { product: featureOrigins.downloads, service: tambloOrigins.downloads };
  }
}

async function download(
  address: string,
  destination: string,
  expectedSha256?: string,
): Promise<void> {
  const options = { ...downloadOptions, expectedSha256, scene: 'kpw' };
  const { success } = await downloadManager.download(address, destination, options);
  if (!success) throw new Error(t('cliTools.downloadFailed'));
}

/** Returns which of the release's skills the product installs. */
export function resolveKpwSkillLayout(profile: ProfileOrigin, isNuvikCn: boolean): KpwSkillLayout {
  const isOfficial =
    isOfficialProfileDistribution(profile) || isOfficialNuvikworkProfileId(profile.id);
  return isNuvikCn && isOfficial ? 'multi' : 'mono';
}

interface InstallableRelease {
  /** All identities share it. */
  program: PinnedProgram<ReleaseFile>;
  version: string;
  skillLayout: KpwSkillLayout;
  fetchSkills: () => Promise<string>;
}

let installable: InstallableRelease | undefined;

/** Returns the release that this build installs, or undefined if it has none. */
export function getKpwRelease(): InstallableRelease | undefined {
  return (installable ??= createInstallableRelease());
}

/** Returns the installed program, or undefined if it is missing or damaged. */
export async function findKpwProgram(): Promise<InstalledProgram | undefined> {
  return getKpwRelease()?.program.find();
}

function createInstallableRelease(): InstallableRelease | undefined {
  const { packaged: profile } = AppProfile;
  const pinned = profile?.static.packaging.kpwRelease;
  if (!profile || !pinned) return undefined;
  const log = createCategoryLogger('CliConnectors');
  const { data: release, error } = kpwReleaseSchema.safeParse(pinned);
  if (!release) {
    log.error('Failed to read the release of kpw', { error: errorMessage(error) });
    return undefined;
  }
  const files = new KpwReleaseFiles({
    release,
    resources: path.join(applicationDirectory(), 'resources'),
    cache: getDevizovevPath('cache', 'kpw-releases'),
  });
  const { version, artifacts } = release.manifest;
  return {
    version,
    skillLayout: resolveKpwSkillLayout(profile, IS_NUVIK_CN),
    fetchSkills: () => files.fetchSkills(),
    program: new PinnedProgram({
      name: 'kpw-core',
      version,
      artifacts,
      getDirectory: () => getDevizovevPath('bin', 'ext'),
      fetch: (artifact, directory) => files.fetchProgram(artifact, directory),
      log,
    }),
  };
}
