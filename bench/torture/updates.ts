import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { cp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { isVersionReady } from '#main/lib/updates/install/version-directory.ts';
import { cleanUpVersions } from '#main/lib/updates/install/version-retention.ts';
import { readUpdaterCfg } from '#main/lib/updates/state/updater-cfg.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { releaseDirectory } from '#shared/updates/release.ts';
import type { RunningProcess } from '../../e2e/device.ts';
import { PackagedCopy } from '../../e2e/packaged-copy.ts';
import type { Actor, ActorDeps } from './actor.ts';
import { installationOf } from './installed-device.ts';

const updateCount = 8;

interface Releases {
  /** The first version as it is installed. */
  installation: string;
  /** A folder of releases for each version. */
  sources: string[];
}

let releases: Promise<Releases> | undefined;

/** Returns whether this installs an update. It goes on when the application ends. */
export const isUpdater = ({ command }: RunningProcess): boolean =>
  /\/updater(?:\/index\.js)? \{/.test(command);

/** Publishes new versions, to which the installed copy updates itself. */
export class Updates implements Actor {
  readonly #deps: ActorDeps;
  readonly #root: string;
  readonly #source: string;
  #sources: readonly string[] = [];
  #newest = 0;

  constructor(deps: ActorDeps) {
    this.#deps = deps;
    this.#root = installationOf(deps.device);
    this.#source = path.join(path.dirname(this.#root), 'releases');
  }

  async prepare(): Promise<void> {
    // All devices begin with the same copy.
    const { installation, sources } = await (releases ??= buildReleases());
    this.#sources = sources;
    await cp(installation, this.#root, { recursive: true });
    this.#publish();
    const settings = path.join(this.#deps.device.home, '.zevudazevud');
    mkdirSync(settings, { recursive: true });
    const line = `NUVIKWORK_UPDATE_SOURCE=${this.#source}\n`;
    writeFileSync(path.join(settings, '.env'), line, { flag: 'a' });
  }

  async begin(): Promise<void> {}

  async use(signal: AbortSignal): Promise<void> {
    const { random } = this.#deps;
    while (!signal.aborted) {
      if (!this.#isInstalled()) await this.#update();
      else if (this.#newest < updateCount && random.next() < 0.2) {
        // The application does it after five minutes, which it never reaches here.
        await cleanUpVersions(this.#root, []);
        this.#newest += 1;
        this.#publish();
      }
      await delay(random.between(200, 2000));
    }
  }

  async isDone(): Promise<boolean> {
    if (this.#deps.device.processes().some(isUpdater)) return false;
    if (this.#isInstalled()) {
      await cleanUpVersions(this.#root, []);
      return true;
    }
    await this.#update();
    return false;
  }

  /** Throws unless a whole version starts next. */
  check(): void {
    const version = readUpdaterCfg(this.#root)?.currentVersion;
    if (!version || !isVersionReady(this.#root, version))
      throw new Error(`The version that starts next is damaged: ${version}`);
  }

  checkResult(): void {
    const half = readdirSync(this.#root)
      .filter((name) => !/^(?:nuvikwork|updater\.cfg|\..*lock)$/.test(name))
      .filter((name) => name.startsWith('.') || !isVersionReady(this.#root, name));
    if (half.length > 0) throw new Error(`Half installed: ${half.join(' ')}`);
  }

  describe(): string {
    return `${this.#newest} updates`;
  }

  #isInstalled(): boolean {
    return readUpdaterCfg(this.#root)?.currentVersion === versionName(this.#newest);
  }

  async #update(): Promise<void> {
    const check = this.#deps.device.page.evaluate(() =>
      window.desktopApi?.runMenuStyleUpdateCheck?.(),
    );
    await check.catch((error: unknown) => {
      // Right after the start, the button is disabled, because the service for updates comes late.
      if (!errorMessage(error).includes('NO_HANDLER')) throw error;
    });
  }

  /** Has the source of updates lead to the releases of the newest version. */
  #publish(): void {
    symlinkSync(this.#sources[this.#newest]!, `${this.#source}.new`);
    renameSync(`${this.#source}.new`, this.#source);
  }
}

/** Builds the application and packages it in all versions, which takes some minutes. */
async function buildReleases(): Promise<Releases> {
  const folder = mkdtempSync(path.join(realpathSync(tmpdir()), 'releases-'));
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const copy = new PackagedCopy(folder);
  copy.build();
  const directory = releaseDirectory(AppProfile.updateReleaseLine);
  const sources: string[] = [];
  for (let patch = 0; patch <= updateCount; patch++) {
    const source = path.join(folder, `releases-${patch}`);
    const previous = sources.at(-1);
    if (previous) {
      // The small package of an update is made from the version before.
      const full = path.join(directory, `${versionName(patch - 1)}.full`);
      mkdirSync(path.join(source, directory), { recursive: true });
      linkSync(path.join(previous, full), path.join(source, full));
    }
    await copy.publish(source, versionName(patch));
    sources.push(source);
  }
  return { installation: copy.installation, sources };
}

function versionName(patch: number): string {
  return `1.0.${patch}`;
}
