import type { AppBuildJob } from './build-jobs.ts';
import { AppBuildError } from './errors.ts';
import { PREVIEW_SUFFIX } from './source-snapshot.ts';

export interface InstalledPackage {
  readonly appId: string;
  readonly installationId: string;
  readonly archiveSha256: string;
  readonly manifest: { readonly entrypoints?: { readonly primaryView?: string } };
}

interface BridgeDeps<Opened> {
  readonly jobs: { readonly retrieve: (jobId: string) => Promise<AppBuildJob | undefined> };
  readonly listInstalled: () => Promise<readonly InstalledPackage[]>;
  /** Throws once the caller may no longer ask. */
  readonly assertCurrent: () => void;
  readonly openView: (app: InstalledPackage, viewId: string) => Promise<Opened>;
}

interface BuildInstallation {
  readonly state: 'matches' | 'different' | 'notInstalled';
  /** Empty without an installed package, as the digest is. */
  readonly installationId: string;
  readonly archiveSha256: string;
}

/** Connects a finished build with the installed application. */
export class AppBuildInstallationBridge<Opened> {
  readonly #deps: BridgeDeps<Opened>;

  constructor(deps: BridgeDeps<Opened>) {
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
    await this.#open(await this.#requireBuilt(jobId, 'release'));
    return { requested: true };
  }

  /** Opens the preview that the job has built, if exactly that is installed. */
  async openPreview({
    jobId,
  }: {
    readonly jobId: string;
  }): Promise<{ readonly app: InstalledPackage; readonly opened: Opened }> {
    const app = await this.requirePreview({ jobId });
    return { app, opened: await this.#open(app) };
  }

  /** Returns the installed preview that the job has built. */
  requirePreview({ jobId }: { readonly jobId: string }): Promise<InstalledPackage> {
    return this.#requireBuilt(jobId, 'preview');
  }

  async #requireBuilt(jobId: string, mode: AppBuildJob['mode']): Promise<InstalledPackage> {
    const job = await this.#deps.jobs.retrieve(jobId);
    const isBuilt = job?.state === 'succeeded' && job.mode === mode;
    const installed = isBuilt ? await this.#findInstalled(job) : undefined;
    if (installed && installed.archiveSha256 === job?.artifactSha256) return installed;
    throw mismatch();
  }

  async #open(app: InstalledPackage): Promise<Opened> {
    const primaryView = app.manifest.entrypoints?.primaryView;
    if (!primaryView) throw mismatch();
    this.#deps.assertCurrent();
    return this.#deps.openView(app, primaryView);
  }

  async #findInstalled({ appId, mode }: AppBuildJob): Promise<InstalledPackage | undefined> {
    const installedId = mode === 'preview' ? appId + PREVIEW_SUFFIX : appId;
    return (await this.#deps.listInstalled()).find((installed) => installed.appId === installedId);
  }
}

function mismatch(): AppBuildError {
  return new AppBuildError('APP_BUILD_CONFLICT', '使用版本与当前产物不匹配');
}
