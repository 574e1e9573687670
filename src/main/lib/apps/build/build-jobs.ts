import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, realpath, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { SandboxBackend } from '#main/lib/host-tools/shell/sandbox-backend.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { defaultPackageLimits } from '../constants.ts';
import { AppPackageError } from '../packages/errors.ts';
import { inspectSnapshot } from '../packages/inspect.ts';
import { createAppBuildEnvironment, runInBuildSandbox } from './build-sandbox.ts';
import { describeFault } from './describe-fault.ts';
import { redactBuildText } from './dev-preview.ts';
import { AppBuildError } from './errors.ts';
import { packAppFolder } from './pack-app.ts';
import { readAppSdkDocument } from './sdk-document.ts';
import {
  type AppSourceSnapshot,
  jobLayout,
  PREVIEW_SUFFIX,
  validateAppSourceSnapshot,
} from './source-snapshot.ts';
import { type AppToolchain, prepareToolchain, TOOLCHAIN_PROGRAM } from './toolchain.ts';

const maxSdkDocumentBytes = 256 * 1024;
const maxKeptOutput = 4000;
/** Of one installation. Older jobs are deleted when a new one starts. */
const maxKeptJobs = 10;
const maxRunningJobs = 2;

const jobSchema = z.object({
  jobId: z.uuid(),
  /** The installation whose application runs the build. */
  owner: z.object({ appId: z.string(), installationId: z.string() }),
  /** What is being built. */
  appId: z.string(),
  version: z.string(),
  mode: z.enum(['release', 'preview']),
  state: z.enum(['running', 'succeeded', 'failed']),
  startedAt: z.number(),
  artifactSha256: z.string().optional(),
  /** Why the build has failed. */
  failure: z.string().optional(),
});

export type AppBuildJob = z.infer<typeof jobSchema>;
export type AppBuildOwner = AppBuildJob['owner'];

export interface AppBuilder {
  readonly platform: NodeJS.Platform;
  readonly backend: Pick<SandboxBackend, 'runBash'>;
  /** Throws unless builds can be confined on this computer. */
  readonly probeSandbox: () => Promise<void>;
  readonly readToolchain: () => AppToolchain | undefined;
  /** The directory of the toolchain that serves if no other is set. */
  readonly ownToolchain?: string;
  readonly fetch: NetworkFetch;
  /** The declarations of the SDK, against which toolchains check sources. */
  readonly sdkDocument: string;
}

/** The build jobs of one installation. Each has a directory with its sources, its records and its package. */
export class AppBuildJobs {
  readonly #directory: string;
  readonly #owner: AppBuildOwner;
  readonly #builder: AppBuilder;
  readonly #running = new Map<string, Promise<void>>();
  readonly #end = new AbortController();

  constructor(directory: string, owner: AppBuildOwner, builder: AppBuilder) {
    this.#directory = directory;
    this.#owner = owner;
    this.#builder = builder;
  }

  /** Starts a build and returns its job. */
  async start(snapshot: AppSourceSnapshot, mode: AppBuildJob['mode']): Promise<AppBuildJob> {
    validateAppSourceSnapshot(snapshot);
    this.#end.signal.throwIfAborted();
    if (this.#running.size >= maxRunningJobs) {
      throw new AppBuildError('APP_BUILD_CONFLICT', '其他构建仍在进行');
    }
    await this.#builder.probeSandbox();
    const toolchain = this.#builder.readToolchain();
    if (!toolchain && !this.#builder.ownToolchain)
      throw new AppBuildError('APP_BUILD_UNAVAILABLE', '尚未设置构建工具链');
    await this.#deleteOldJobs();
    const { appId, version } = snapshot;
    const job: AppBuildJob = {
      jobId: randomUUID(),
      owner: this.#owner,
      appId,
      version,
      mode,
      state: 'running',
      startedAt: Date.now(),
    };
    try {
      await this.#writeSources(job, snapshot);
      this.#end.signal.throwIfAborted();
      await this.#store(job);
    } catch (error) {
      await rm(this.#directoryOf(job.jobId), { recursive: true, force: true });
      throw error;
    }
    const work = this.#build(job, toolchain)
      .then(
        (artifactSha256) => this.#store({ ...job, state: 'succeeded', artifactSha256 }),
        (error: unknown) =>
          this.#store({ ...job, state: 'failed', failure: redactBuildText(errorMessage(error)) }),
      )
      // The record could not be written. Without it, the job counts as failed.
      .catch(() => {})
      .finally(() => this.#running.delete(job.jobId));
    this.#running.set(job.jobId, work);
    return job;
  }

  /** Returns a job of this installation, or undefined if there is none. */
  async retrieve(jobId: string): Promise<AppBuildJob | undefined> {
    if (!z.uuid().safeParse(jobId).success) return undefined;
    const isRunning = this.#running.has(jobId);
    const file = path.join(this.#directoryOf(jobId), jobLayout.record);
    const text = await readFile(file, 'utf8').catch(() => '');
    const { data: job } = jobSchema.safeParse(parseJson(text));
    const { appId, installationId } = this.#owner;
    if (job?.owner.appId !== appId || job.owner.installationId !== installationId) return undefined;
    // The application has ended during the build.
    if (job.state === 'running' && !isRunning) return { ...job, state: 'failed' };
    return job;
  }

  /** Returns the job once its build has ended. */
  async finish(jobId: string): Promise<AppBuildJob | undefined> {
    await this.#running.get(jobId);
    return this.retrieve(jobId);
  }

  /** Returns the file of the package that a job has built. */
  getArtifactPath({ jobId }: Pick<AppBuildJob, 'jobId'>): string {
    return path.join(this.#directoryOf(jobId), jobLayout.build, 'app.nkapp');
  }

  /** Ends the builds that run. */
  async dispose(): Promise<void> {
    this.#end.abort(new AppBuildError('APP_BUILD_CONFLICT', 'The build was stopped'));
    await Promise.all(this.#running.values());
  }

  async #writeSources({ jobId }: AppBuildJob, { files }: AppSourceSnapshot): Promise<void> {
    for (const file of files) {
      const target = path.join(this.#directoryOf(jobId), file.path);
      await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
      // Names that differ only in their case are one file on some systems.
      await writeFile(target, file.content, { flag: 'wx', mode: 0o600 });
    }
  }

  #directoryOf(jobId: string): string {
    return path.join(this.#directory, jobId);
  }

  #store(job: AppBuildJob): Promise<void> {
    return writeRecord(this.#directoryOf(job.jobId), jobLayout.record, job);
  }

  async #deleteOldJobs(): Promise<void> {
    const names = await readdir(this.#directory).catch(() => []);
    const jobs = await Promise.all(names.map((name) => this.retrieve(name)));
    const ended = jobs.filter((job) => job !== undefined && !this.#running.has(job.jobId));
    const old = ended.toSorted((a, b) => b!.startedAt - a!.startedAt).slice(maxKeptJobs - 1);
    for (const job of old) {
      await rm(this.#directoryOf(job!.jobId), { recursive: true, force: true });
    }
  }

  /** Builds the package and returns its digest. */
  async #build(job: AppBuildJob, toolchain: AppToolchain | undefined): Promise<string> {
    const { platform, backend, fetch, sdkDocument, ownToolchain = '' } = this.#builder;
    const { signal } = this.#end;
    const toolchainDirectory = toolchain
      ? await prepareToolchain(toolchain, this.#directory, signal, fetch)
      : await realpath(ownToolchain);
    const directory = await realpath(this.#directoryOf(job.jobId));
    const inBuild = (name: string): string => path.join(directory, jobLayout.build, name);
    const [contents, privateDirectory] = [inBuild('package'), inBuild('private')];
    for (const created of [contents, privateDirectory]) await mkdir(created, { recursive: true });
    const sdk = inBuild('nuvikwork.d.ts');
    await writeFile(sdk, await readAppSdkDocument(sdkDocument, maxSdkDocumentBytes));
    const appId = job.mode === 'preview' ? job.appId + PREVIEW_SUFFIX : job.appId;
    const { version, mode } = job;
    const order = JSON.stringify({ sources: directory, contents, sdk, appId, version, mode });
    let output = '';
    const exitCode = await runInBuildSandbox({
      backend,
      platform,
      command: [process.execPath, path.join(toolchainDirectory, TOOLCHAIN_PROGRAM), order],
      environment: createAppBuildEnvironment(
        platform,
        process.execPath,
        privateDirectory,
        process.env.SystemRoot,
      ),
      directory,
      privateDirectory,
      readablePaths: [
        toolchainDirectory,
        path.dirname(await realpath(process.execPath)),
        path.join(directory, jobLayout.record),
      ],
      signal,
      onOutput: (text) => (output = (output + text).slice(-maxKeptOutput)),
    });
    signal.throwIfAborted();
    if (exitCode !== 0) {
      throw new AppBuildError('APP_BUILD_INVALID', output.trim() || `exit code ${exitCode}`);
    }
    // The build could have put a link in the place of a directory that we are about to read and write.
    if ((await realpath(contents)) !== contents) {
      throw new AppBuildError('APP_BUILD_INVALID', 'The build has replaced its directories');
    }
    const artifact = this.getArtifactPath(job);
    await packAppFolder(contents, artifact);
    const { inspection } = await inspectSnapshot(artifact, defaultPackageLimits, {
      requireInstallableFormat: true,
    }).catch(async (error: unknown) => {
      if (!(error instanceof AppPackageError)) throw error;
      const text = await readFile(path.join(contents, 'manifest.json'), 'utf8').catch(() => '');
      throw new AppBuildError('APP_BUILD_INVALID', describeFault(error, parseJson(text)));
    });
    const { manifest } = inspection;
    if (manifest.id !== appId || manifest.version !== version) {
      const built = `${manifest.id} ${manifest.version}`;
      const message = `The build has made ${built} instead of ${appId} ${version}`;
      throw new AppBuildError('APP_BUILD_INVALID', message);
    }
    const artifactSha256 = await sha256OfFile(artifact);
    const receipt = { artifactSha256, toolchainSha256: toolchain?.sha256, appId, version };
    await writeRecord(directory, jobLayout.receipt, receipt);
    return artifactSha256;
  }
}

function writeRecord(directory: string, name: string, record: object): Promise<void> {
  return writeFileAtomic(path.join(directory, name), JSON.stringify(record));
}
