// Writes a copy of the application that runs without the sources: npm run package [-- OPTIONS]
//   --out FOLDER       where to install it, "dist/package" by default
//   --version VERSION  its version, by default that of package.json with the number of commits
//   --key FILE         the private key that signs releases; it is created if the file does not exist
//   --publish FOLDER   also adds the release to this update source
//   --installer        also writes a Debian package, which installs the copy for all users of a computer
//   --pages FOLDER     takes the pages from an earlier build of the same sources, "dist/renderer"
//   --notes FILE       what is new, in Markdown, for example notes.en.md; can be given for each language
import { spawnSync } from 'node:child_process';
import {
  createPrivateKey,
  createPublicKey,
  generateKeyPairSync,
  type KeyObject,
} from 'node:crypto';
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { parseArgs } from 'node:util';
import packageFile from '../package.json' with { type: 'json' };
import {
  revokeInstallRecord,
  deleteVersionDirectory,
} from '#main/lib/updates/install/version-directory.ts';
import { enqueueCfgWrite } from '#main/lib/updates/state/updater-cfg.ts';
import { readSignedDocument } from '#platform/system/signed-document.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { buildValues } from '#shared/build-values.ts';
import { compareUpgradeVersions, isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { RELEASE_DOCUMENT_NAME, releaseDirectory, releaseSchema } from '#shared/updates/release.ts';
import { failIfRunning, howToInstall, installPrograms } from './setup.mjs';
import { writeDebianPackage } from './packaging/deb.ts';
import { publishRelease, type Signer, signVersion } from './packaging/publish.ts';
import { buildPackaged, fillVersionDirectory } from './packaging/version-directory.ts';

const { values } = parseArgs({
  options: {
    out: { type: 'string', default: 'dist/package' },
    version: { type: 'string' },
    key: { type: 'string' },
    publish: { type: 'string' },
    installer: { type: 'boolean', default: false },
    pages: { type: 'string' },
    notes: { type: 'string', multiple: true, default: [] },
  },
});
const version =
  values.version ?? `${packageFile.version}-${git('rev-list', '--count', 'HEAD') || 0}`;
if (!isValidUpgradeVersion(version))
  fail(`"${String(version)}" is not a version such as 1.4.2 or 1.4.2-87.`);
if (process.platform === 'win32') fail('Copies can be packaged on Linux and macOS only.');
if (values.publish && !values.key) fail('A release must be signed. Name the key with --key FILE.');
if (values.installer && spawnSync('dpkg-deb', ['--version']).status !== 0)
  fail('Installers can be written on Debian, Ubuntu and their relatives only.');
const missing = values.publish ? installPrograms(['zstd']) : [];
if (missing.length > 0) fail(`For small updates, ${howToInstall(missing)}`);

const signer = values.key
  ? readSigner(values.key)
  : createSigner(generateKeyPairSync('ed25519').privateKey);
const published = values.publish && readPublishedVersion(path.resolve(values.publish));
if (published && compareUpgradeVersions(version, published) < 0)
  fail(
    `Version ${published} is published already, and copies never go back. Name a newer one with --version.`,
  );
const options = {
  version,
  // Without a key of its own, a copy takes no updates.
  publicKey: values.key ? signer.publicKey : '',
  commitId: git('rev-parse', 'HEAD'),
  pages: values.pages,
};
const out = path.resolve(values.out);
const directory = path.join(out, version);
// It loads many of its files late.
if (existsSync(directory)) await failIfRunning();
mkdirSync(out, { recursive: true });
console.log(`Building version ${version}.`);
await withTemporaryDirectory('package-', async (temporary) => {
  buildPackaged(temporary, options);
  // The copy stays as it is if the build fails.
  revokeInstallRecord(out, version);
  deleteVersionDirectory(out, version);
  fillVersionDirectory(temporary, directory, options);
});
const { platform, arch } = process;
const target = { version, releaseLine: AppProfile.updateReleaseLine, platform, arch };
const signed = signVersion(directory, target, signer);
const launcher = path.join(out, 'nuvikwork');
copyFileSync(path.join(import.meta.dirname, 'packaging/launcher.sh'), launcher);
chmodSync(launcher, 0o755);
const { distributionChannel: buildChannel } = buildValues;
await enqueueCfgWrite(out, (cfg) => ({ ...cfg, buildChannel, currentVersion: version }));
console.log(`Start it with ${launcher}`);
let installer: string | undefined;
if (values.installer) {
  installer = path.join(out, `nuvikwork-${version}-${arch}.deb`);
  const cfg = { buildChannel, installerKind: 'deb', currentVersion: version };
  writeDebianPackage(directory, { version, launcher, cfg }, installer);
  console.log(`Install it for all users with: sudo apt install ${installer}`);
}

if (values.publish) {
  console.log('Writing the packages.');
  const notes = Object.fromEntries(values.notes.map(readNotes));
  const release = await publishRelease(path.resolve(values.publish), directory, signed, signer, {
    notes,
    installer,
  });
  for (const { file, size } of release.packages)
    console.log(`${file}: ${(size / 1_000_000).toFixed(2)} MB`);
}

function readSigner(file: string): Signer {
  if (!existsSync(file)) {
    const { privateKey } = generateKeyPairSync('ed25519');
    writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), {
      mode: 0o600,
      flag: 'wx',
    });
    console.log(
      `Created the key ${file}. Keep it secret, and keep it: only its owner can publish updates.`,
    );
  }
  return createSigner(createPrivateKey(readFileSync(file)));
}

function createSigner(privateKey: KeyObject): Signer {
  const publicKey = createPublicKey(privateKey).export({ type: 'spki', format: 'pem' }).toString();
  return { privateKey, publicKey };
}

/** Returns the newest version of an update source, if the signer has published one. */
function readPublishedVersion(source: string): string | undefined {
  const file = path.join(
    source,
    releaseDirectory(AppProfile.updateReleaseLine),
    RELEASE_DOCUMENT_NAME,
  );
  if (!existsSync(file)) return undefined;
  try {
    return releaseSchema.parse(readSignedDocument(readFileSync(file, 'utf8'), signer.publicKey))
      .version;
  } catch {
    return undefined;
  }
}

/** Returns the language, from a name such as "notes.zh.md", and the text. */
function readNotes(file: string): [string, string] {
  const [, language = 'en'] = /\.([\w-]+)\.md$/.exec(file) ?? [];
  return [language, readFileSync(file, 'utf8')];
}

function git(...args: string[]): string {
  const { status, stdout } = spawnSync('git', args, { cwd: import.meta.dirname, encoding: 'utf8' });
  return status === 0 ? stdout.trim() : '';
}

function fail(text: string): never {
  console.error(text);
  process.exit(1);
}
