import { existsSync } from 'node:fs';
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { runProgram } from '#main/lib/system/run-program.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DownloadManager } from './downloads/download-manager.ts';
import {
  inspectPath,
  readInstallationMarker,
  type RuntimeKind,
  type RuntimeRelease,
  saveInstallationMarker,
  scannerRenameRetry,
} from './installation.ts';
import { reuseLegacyRuntime } from './legacy-runtime.ts';
import {
  type ProbedRuntime,
  probeHostRuntime,
  validateLayout,
  validateRuntimeLayout,
} from './runtime-checks.ts';

const maxArchiveBytes = 512 * 1024 ** 2;
/**
 * The first start after a boot or an installation is slow, because a virus scanner reads all files. A runtime that
 * seems unusable is replaced, with the packages that were installed into it.
 */
const managedProbeTimeoutMs = 30_000;

interface Deps {
  binRoot: string;
  home: string;
  /** The `bin` directory from which Windows may copy a runtime. */
  legacyBinRoot?: string;
  downloads: Pick<DownloadManager, 'download'>;
  log: CategoryLogger;
}

/** Finds and installs runtimes. Each one has a directory in `binRoot`, and a marker that is written last. */
export abstract class HostRuntimeProvider {
  protected readonly deps: Deps;
  /** Names each interpreter's file within its runtime directory. */
  protected abstract readonly executables: Record<RuntimeKind, string>;

  constructor(deps: Deps) {
    this.deps = deps;
  }

  protected abstract validate(kind: RuntimeKind, directory: string, version: string): Promise<void>;

  /** Returns the managed runtime or, failing that, a usable one that the user has on `PATH`. */
  async discover(
    kind: RuntimeKind,
    release: RuntimeRelease,
    pathValue: string,
  ): Promise<ProbedRuntime | undefined> {
    const managed = await this.#inspectManaged(kind, release).catch(() => undefined);
    if (managed) return managed;
    for (const directory of pathValue.split(path.delimiter)) {
      const file = path.join(directory, path.basename(this.executables[kind]));
      if (
        !path.isAbsolute(file) ||
        isPathInside(this.deps.binRoot, file) ||
        (await this.isPlaceholder(file))
      )
        continue;
      const found = existsSync(file) && (await probeHostRuntime(kind, file).catch(() => undefined));
      if (found) return found;
    }
    return undefined;
  }

  async install(kind: RuntimeKind, release: RuntimeRelease): Promise<ProbedRuntime> {
    const { binRoot, downloads } = this.deps;
    if (await this.reuse(kind, release)) return this.#inspectManaged(kind, release);
    if (!release.sha256)
      throw new Error(`The ${kind} release has no pinned digest, so it was not downloaded.`);
    const staging = await mkdtemp(path.join(binRoot, `.host-runtime-${kind}-`));
    try {
      const archive = path.join(staging, 'archive');
      const candidate = path.join(staging, kind);
      const { success, error } = await downloads.download(release.url, archive, {
        expectedSha256: release.sha256,
        maxBytes: maxArchiveBytes,
        silent: true,
        scene: 'host-runtime',
        resource: kind,
      });
      if (!success) throw new Error(error);
      const { writeHostRuntimeArchive } = await import('./archive.ts');
      await writeHostRuntimeArchive(archive, candidate, release, true);
      await this.validate(kind, candidate, release.version);
      await this.publish(kind, candidate);
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
    return this.#inspectManaged(kind, release);
  }

  /** Returns whether the file only opens the system's installer when it is run. */
  protected abstract isPlaceholder(file: string): boolean | Promise<boolean>;

  protected async reuse(_kind: RuntimeKind, _release: RuntimeRelease): Promise<boolean> {
    return false;
  }

  protected async publish(kind: RuntimeKind, candidate: string): Promise<void> {
    const directory = path.join(this.deps.binRoot, kind);
    const entries = await readdir(candidate, { recursive: true });
    const files = entries.map((entry) => [kind, ...entry.split(path.sep)].join('/'));
    inspectPath(this.deps.binRoot, kind);
    await rm(this.#markerOf(kind), { force: true });
    await rm(directory, { recursive: true, force: true });
    await renameWithRetry(candidate, directory, scannerRenameRetry);
    await saveInstallationMarker(this.#markerOf(kind), { schemaVersion: 1, kind, files });
  }

  async #inspectManaged(kind: RuntimeKind, { version }: RuntimeRelease): Promise<ProbedRuntime> {
    const { binRoot } = this.deps;
    await readInstallationMarker(this.#markerOf(kind), kind);
    inspectPath(binRoot, `${kind}/${this.executables[kind]}`);
    await this.validate(kind, path.join(binRoot, kind), version);
    const executable = path.join(binRoot, kind, this.executables[kind]);
    return probeHostRuntime(kind, executable, managedProbeTimeoutMs);
  }

  #markerOf(kind: RuntimeKind): string {
    return path.join(this.deps.binRoot, `.host-runtime-${kind}.json`);
  }
}

export class MacHostRuntimeProvider extends HostRuntimeProvider {
  protected readonly executables = { python: 'bin/python3', node: 'bin/node' };
  protected validate = validateLayout;

  protected async isPlaceholder(file: string): Promise<boolean> {
    if (file !== '/usr/bin/python3') return false;
    // It starts the Python of Apple's developer tools, once they are installed.
    return (await runProgram('xcode-select', ['-p'])).exitCode !== 0;
  }
}

export class WindowsHostRuntimeProvider extends HostRuntimeProvider {
  protected readonly executables = { python: 'python.exe', node: 'node.exe' };
  protected validate = validateRuntimeLayout;

  protected isPlaceholder(file: string): boolean {
    return /[\\/]WindowsApps[\\/]/i.test(file);
  }

  protected override async reuse(kind: RuntimeKind, { version }: RuntimeRelease): Promise<boolean> {
    const { legacyBinRoot, binRoot, home, log } = this.deps;
    if (!legacyBinRoot) return false;
    return reuseLegacyRuntime({
      home,
      log,
      source: path.join(legacyBinRoot, kind),
      destination: path.join(binRoot, kind),
      validate: async (candidate) => {
        await validateRuntimeLayout(kind, candidate, version, { home });
        await probeHostRuntime(kind, path.join(candidate, this.executables[kind]));
      },
      install: (candidate) => this.publish(kind, candidate),
    });
  }
}
