import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { t } from '#main/lib/desktop/language.ts';
import { readNamedSkillMd, skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { shouldExcludeArchivePath } from '#main/lib/mcp/markets/managed-cli/archive-filter.ts';
import {
  type CliBundleManifest,
  cliManifestFile,
  locateBundleRoot,
  readBundleManifest,
} from '#main/lib/mcp/markets/managed-cli/bundle-root.ts';
import { type CliBundle, resolveInBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { validateFolderName } from '#shared/skills/skill-records.ts';

const downloadTimeoutMs = 120_000;
const maxArchiveBytes = 200 * 1024 ** 2;
const unpackLimits = { maxEntries: 50_000, maxBytes: 1024 ** 3 };

/** Downloads a ZIP file. Throws an error with a text for the user, which never quotes the address. */
export async function downloadPackage(
  address: string,
  file: string,
  fetch: NetworkFetch,
  sha256?: string,
): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (url?.protocol !== 'https:' || url.username || url.password) {
    throw new Error(t('cliTools.package.addressInvalid'));
  }
  try {
    const signal = AbortSignal.timeout(downloadTimeoutMs);
    const response = await fetch(url, { signal, redirect: 'error' });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    await downloadToFile(response, file, { maxBytes: maxArchiveBytes, sha256 });
  } catch {
    throw new Error(t('cliTools.package.downloadFailed'));
  }
}

/**
 * Unpacks a command-line tool into an empty directory. An ordinary npm package with a program is a tool too. Throws an
 * error with a text for the user.
 */
export async function unpackPackage(archive: string, directory: string): Promise<CliBundle> {
  try {
    const limits = { ...unpackLimits, excludes: shouldExcludeArchivePath };
    const names = await unpackZip(archive, directory, limits);
    const root = names.every(isPortablePath) ? await locateRoot(directory) : undefined;
    if (root !== undefined) {
      const bundle = { root, manifest: await completeManifest(root) };
      await assertSkills(bundle);
      return bundle;
    }
  } catch (error) {
    if (errorCode(error) === 'ENOSPC') throw error;
  }
  throw new Error(t('cliTools.package.invalid'));
}

/** Returns whether every system can store a file under this name. */
function isPortablePath(name: string): boolean {
  return name
    .split('/')
    .every(
      (segment) =>
        !/^$|[<>:"|?*\p{Cc}]|[. ]$/u.test(segment) &&
        !/^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i.test(segment),
    );
}

const npmPackageSchema = z.object({
  name: z.string(),
  version: z.string().optional(),
  description: z.string().optional(),
  bin: z.union([z.string(), z.record(z.string(), z.string())]),
});

async function locateRoot(directory: string): Promise<string | undefined> {
  const root = await locateBundleRoot(directory);
  if (root !== undefined) return root;
  const [only, ...others] = await readdir(directory);
  const folder = only !== undefined && others.length === 0 ? path.join(directory, only) : directory;
  const { name, version, description, bin } = npmPackageSchema.parse(
    parseJson(await readFile(path.join(folder, 'package.json'), 'utf8')),
  );
  const shortName = path.posix.basename(name);
  const programs = typeof bin === 'string' ? { [shortName]: bin } : bin;
  const command = Object.hasOwn(programs, shortName) ? shortName : Object.keys(programs)[0];
  const runtime = { logicalCommand: command, script: command && programs[command] };
  const manifest = { name, version, description, runtime };
  await writeFile(path.join(folder, cliManifestFile), JSON.stringify(manifest));
  return folder;
}

async function assertSkills({ root, manifest }: CliBundle): Promise<void> {
  for (const { folder } of manifest.skills) {
    const source = resolveInBundle(root, folder ?? '');
    const skill =
      validateFolderName(path.basename(source)) &&
      (await readNamedSkillMd(skillDocumentPath(source)));
    if (!folder || !skill) throw new Error(`${folder} is no skill`);
  }
}

/** Without a skill, the agent would not know of the tool. */
async function completeManifest(root: string): Promise<CliBundleManifest> {
  const manifest = await readBundleManifest(root);
  if (manifest.skills.length > 0) return manifest;
  const { name, version = '1.0.0', description, runtime } = manifest;
  const command = runtime.logicalCommand;
  const folder = `skills/${command.toLowerCase().replaceAll(/[^a-z\d]+/g, '-')}`;
  const purpose = typeof description === 'string' ? description : name;
  const header = {
    name: path.basename(folder),
    description: `${purpose} (the command-line tool \`${command}\`, which the user has added)`,
    version,
  };
  const fields = Object.entries(header).map(([key, value]) => `${key}: ${JSON.stringify(value)}`);
  const text = `Run \`${command} --help\` in the shell to learn what the tool can do.`;
  await mkdir(path.join(root, folder), { recursive: true });
  await writeFile(
    path.join(root, folder, 'SKILL.md'),
    ['---', ...fields, '---', '', text, ''].join('\n'),
  );
  const complete = { ...manifest, skills: [{ folder }] };
  await writeFile(path.join(root, cliManifestFile), JSON.stringify(complete));
  return complete;
}
