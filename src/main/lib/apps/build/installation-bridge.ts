import type { AppBuildJob } from './build-jobs.ts';
import { AppBuildError } from './errors.ts';

interface InstalledPackage {
  readonly appId: string;
  readonly installationId: string;
  readonly archiveSha256: string;
  readonly manifest: { readonly entrypoints?: { readonly primaryView?: string } };
}

interface BridgeDeps {
  readonly jobs: { readonly retrieve: (jobId: string) => Promise<AppBuildJob | undefined> };
  readonly listInstalled: () => Promise<readonly InstalledPackage[]>;
  /** Throws once the caller may no longer ask. */
  readonly assertCurrent: () => void;
  readonly openView: (app: InstalledPackage, viewId: string) => Promise<unknown>;
}

interface BuildInstallation {
  readonly state: 'matches' | 'different' | 'notInstalled';
  /** Empty without an installed package, as the digest is. */
  readonly installationId: string;
  readonly archiveSha256: string;
}

/** Connects a finished build with the installed application. */
export class AppBuildInstallationBridge {
  readonly #deps: BridgeDeps;

  constructor(deps: BridgeDeps) {
    this.#deps = deps;
  }

  /** Tells whether the installed application is what the job has built. */
  async installation({ jobId }: { readonly jobId: string }): Promise<BuildInstallation> {
    const job = await this.#deps.jobs.retrieve(jobId);
    if (job?.state !== 'succeeded') throw new AppBuildError('APP_BUILD_INVALID', '构建尚未完成');
    const installed = await this.#findInstalled(job);
    this.#deps.assertCurrent();
    if (!installed) return { state: 'notInstalled', installationId: '', archiveSha256: '' };
    const { installationId, archiveSha256 } = installed;
    const state = archiveSha256 === job.artifactSha256 ? 'matches' : 'different';
    return { state, installationId, archiveSha256 };
  }

  /** Opens the installed application if it is exactly this release. */
  async openInstalled({ jobId }: { readonly jobId: string }): Promise<{ requested: true }> {
    const job = await this.#deps.jobs.retrieve(jobId);
    const isRelease = job?.state === 'succeeded' && job.mode === 'release';
    const installed = isRelease ? await this.#findInstalled(job) : undefined;
    const primaryView = installed?.manifest.entrypoints?.primaryView;
    if (installed?.archiveSha256 !== job?.artifactSha256 || !installed || !primaryView) {
      throw new AppBuildError('APP_BUILD_CONFLICT', '使用版本与当前产物不匹配');
    }
    this.#deps.assertCurrent();
    await this.#deps.openView(installed, primaryView);
    return { requested: true };
  }

  async #findInstalled({ appId }: AppBuildJob): Promise<InstalledPackage | undefined> {
    return (await this.#deps.listInstalled()).find((installed) => installed.appId === appId);
  }
}
