// Packs the folder of an application into an .nkapp file, or says what is wrong with it: npm run pack-app FOLDER
import { existsSync } from 'node:fs';
import { copyFile, readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseAst } from 'rolldown/parseAst';
import { describeFault } from '#main/lib/apps/build/describe-fault.ts';
import { packAppFolder } from '#main/lib/apps/build/pack-app.ts';
import { defaultPackageLimits, PACKAGE_SKILLS_FOLDER } from '#main/lib/apps/constants.ts';
import { AppPackageError } from '#main/lib/apps/packages/errors.ts';
import { inspectSnapshot } from '#main/lib/apps/packages/inspect.ts';
import { parseSkillMarkdown } from '#main/lib/apps/packages/skills/skill-markdown.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import { compareRuntimeVersions, NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

/** Packs a folder into the file `<id>-<version>.nkapp` beside it. Throws an error whose message is for the author. */
export async function packApp(folder: string): Promise<{ file: string; manifest: AppManifest }> {
  if (!existsSync(folder)) throw new Error(`There is no folder ${folder}.`);
  return withTemporaryDirectory('pack-app-', async (directory) => {
    const archive = path.join(directory, 'app.nkapp');
    await packAppFolder(folder, archive);
    const { manifest } = await inspect(archive, folder);
    const { minVersion } = manifest.runtime;
    if (compareRuntimeVersions(minVersion, NUVIKWORK_RUNTIME_VERSION) > 0) {
      const reason = `is ${minVersion}, but this program has ${NUVIKWORK_RUNTIME_VERSION}`;
      throw new Error(`manifest.json: “runtime.minVersion” ${reason}.`);
    }
    await checkModules(folder);
    await checkSkills(folder);
    const file = path.join(path.dirname(folder), `${manifest.id}-${manifest.version}.nkapp`);
    await copyFile(archive, file);
    return { file, manifest };
  });
}

async function inspect(archive: string, folder: string) {
  try {
    const options = { requireInstallableFormat: true };
    return (await inspectSnapshot(archive, defaultPackageLimits, options)).inspection;
  } catch (error) {
    if (!(error instanceof AppPackageError)) throw error;
    const text = await readFile(path.join(folder, 'manifest.json'), 'utf8').catch(() => '');
    throw new Error(describeFault(error, parseJson(text)), { cause: error });
  }
}

interface SyntaxNode {
  readonly type: string;
  readonly source?: { readonly value?: unknown } | null;
}

/** A worker has only the files of its package, so everything that a module imports must be among them. */
async function checkModules(folder: string): Promise<void> {
  const entries = await readdir(path.join(folder, 'dist'), { recursive: true });
  for (const name of entries.filter((entry) => /\.m?js$/.test(entry))) {
    const file = path.join(folder, 'dist', name);
    const shown = path.join('dist', name);
    for (const imported of listImports(await readFile(file, 'utf8'), shown)) {
      if (!imported.startsWith('.')) {
        const advice = 'Bundle packages into the file, and use no modules of Node';
        throw new Error(`${shown} imports “${imported}”, which workers do not have. ${advice}.`);
      }
      if (!existsSync(path.join(path.dirname(file), imported))) {
        throw new Error(`${shown} imports “${imported}”, which does not exist.`);
      }
    }
  }
}

function listImports(source: string, name: string): string[] {
  try {
    const body = parseAst(source).body as readonly SyntaxNode[];
    return body.flatMap((node) =>
      typeof node.source?.value === 'string' ? [node.source.value] : [],
    );
  } catch (error) {
    throw new Error(`${name} is not valid JavaScript. ${errorMessage(error)}`, { cause: error });
  }
}

async function checkSkills(folder: string): Promise<void> {
  const skills = path.join(folder, PACKAGE_SKILLS_FOLDER);
  for (const id of existsSync(skills) ? await readdir(skills) : []) {
    if (id.startsWith('.') || !(await stat(path.join(skills, id))).isDirectory()) continue;
    const shown = `${PACKAGE_SKILLS_FOLDER}${id}/SKILL.md`;
    const markdown = await readFile(path.join(folder, shown), 'utf8').catch(() => '');
    try {
      parseSkillMarkdown(markdown, id);
    } catch (error) {
      throw new Error(`${shown}: ${errorMessage(error)}.`, { cause: error });
    }
  }
}

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const [, , folder] = process.argv;
  try {
    if (!folder) throw new Error('Name the folder of the application: npm run pack-app FOLDER');
    // npm changes to the folder of this repository.
    const { file, manifest } = await packApp(path.resolve(process.env.INIT_CWD ?? '', folder));
    console.log(`${manifest.name} ${manifest.version} is in ${file}`);
  } catch (error) {
    console.error(errorMessage(error));
    process.exitCode = 1;
  }
}
