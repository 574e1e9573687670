import { spawnSync } from 'node:child_process';
import { createPrivateKey, createPublicKey } from 'node:crypto';
import {
  cpSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { INSTALL_RECORD_NAME } from '#main/lib/updates/install/version-directory.ts';
import { isRecord } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { publishRelease, signVersion } from '../scripts/packaging/publish.ts';

const firstVersion = '1.0.0';

/** Gives the files of a folder further names in a new one, which takes less time than a copy of 200 MB. */
function linkFiles(from: string, to: string): void {
  mkdirSync(to);
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    const [source, target] = [path.join(from, entry.name), path.join(to, entry.name)];
    if (entry.isDirectory()) linkFiles(source, target);
    else linkSync(source, target);
  }
}

/** An installed copy of the application as users get it, and further versions of it. */
export class PackagedCopy {
  readonly installation: string;
  readonly launcher: string;
  readonly #folder: string;
  readonly #keyFile: string;

  constructor(folder: string) {
    this.#folder = folder;
    this.installation = path.join(folder, 'installation');
    this.launcher = path.join(this.installation, 'nuvikwork');
    this.#keyFile = path.join(folder, 'key.pem');
  }

  /** Builds and installs version 1.0.0. */
  build(): void {
    // A prepared package saves the build while you work on what uses it.
    const prepared = process.env.NUVIKWORK_TEST_PACKAGE;
    if (prepared) {
      cpSync(prepared, this.#folder, { recursive: true });
      return;
    }
    const options = ['--out', this.installation, '--version', firstVersion, '--key', this.#keyFile];
    // The tests run after a build, and building the pages once more takes 30 s of processor time.
    options.push('--pages', 'dist/renderer');
    const args = ['--import', 'tsx', 'scripts/package.ts', ...options];
    // The test runner's mode would lead to a development build.
    const env = { ...process.env, NODE_ENV: 'production' };
    const { status, stderr } = spawnSync(process.execPath, args, { encoding: 'utf8', env });
    if (status !== 0) throw new Error(stderr);
  }

  /** Publishes the installed version under the given one in a folder of releases. */
  async publish(source: string, version = firstVersion): Promise<void> {
    const installed = path.join(this.installation, firstVersion);
    if (version === firstVersion) return this.#publish(source, installed, version);
    const directory = path.join(this.#folder, version);
    linkFiles(installed, directory);
    const packageFile = path.join(directory, 'package.json');
    const metadata: unknown = JSON.parse(readFileSync(packageFile, 'utf8'));
    if (!isRecord(metadata)) throw new Error('The package has no metadata');
    const changed = { ...metadata, devizovevUpgradeVersion: version };
    // The installed version keeps its own files.
    for (const name of ['package.json', INSTALL_RECORD_NAME]) rmSync(path.join(directory, name));
    writeFileSync(packageFile, JSON.stringify(changed, null, 2));
    await this.#publish(source, directory, version);
    rmSync(directory, { recursive: true });
  }

  async #publish(source: string, directory: string, version: string): Promise<void> {
    const privateKey = createPrivateKey(readFileSync(this.#keyFile));
    const publicKey = createPublicKey(privateKey)
      .export({ type: 'spki', format: 'pem' })
      .toString();
    const { platform, arch } = process;
    const target = { version, releaseLine: AppProfile.updateReleaseLine, platform, arch };
    const signer = { privateKey, publicKey };
    const signed = signVersion(directory, target, signer);
    const notes = { en: 'Faster searches' };
    await publishRelease(source, directory, signed, signer, { notes, quality: 0 });
  }
}
