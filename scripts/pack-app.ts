// Packs the folder of an application into an .nkapp file, or says what is wrong with it: npm run pack-app FOLDER
import { existsSync } from 'node:fs';
import { copyFile, readdir, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { parseAst } from 'rolldown/parseAst';
import { packAppFolder } from '#main/lib/apps/build/pack-app.ts';
import { defaultPackageLimits, PACKAGE_SKILLS_FOLDER } from '#main/lib/apps/constants.ts';
import { AppPackageError } from '#main/lib/apps/packages/errors.ts';
import { inspectSnapshot } from '#main/lib/apps/packages/inspect.ts';
import { parseSkillMarkdown } from '#main/lib/apps/packages/skills/skill-markdown.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import type { AppManifest } from '#shared/apps/manifest.ts';
import { compareRuntimeVersions, NUVIKWORK_RUNTIME_VERSION } from '#shared/apps/versions.ts';
import { AppStructureError } from '#shared/apps/structure.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

const versionForm = 'must be a version such as "1.0.0"';
const lineForm = 'must be one line of at most 120 characters';
/** What is expected in the manifest, by key path without the numbers of list entries. */
const expectations: Readonly<Record<string, string>> = {
  manifestVersion: 'must be 4, and "type" must be "nuvikwork-app"',
  id: 'must be lower-case words with dots between them, such as "com.example.notes"',
  version: versionForm,
  name: lineForm,
  author: lineForm,
  displayName: 'must have exactly "en" and "zh", each at most 80 characters long',
  'runtime.minVersion': versionForm,
  'runtime.service.entry': 'must be "dist/service.mjs"',
  'runtime.service.activation': 'must be "onDemand" or "startup"',
  'runtime.service.retention': 'must be "idle" or "resident"',
  'capabilities.views.id': 'must be a word that no other view has',
  'capabilities.views.title': lineForm,
  'capabilities.views.resourceUri':
    'must be "ui://nkapp.<id of the application>/<file in the folder ui>.html"',
};

const limitTexts: Readonly<Record<string, string>> = {
  maxEntries: 'has too many files',
  maxPathLength: 'has a file with too long a path',
  maxPathDepth: 'has folders nested too deeply',
  maxManifestBytes: 'has a manifest or a tool catalog of more than 1 MB',
};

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

function describeFault(
  { code, details, cause, message }: AppPackageError,
  manifest: unknown,
): string {
  const { field = '', packagePath = '', limit } = details;
  if (code === 'APP_PACKAGE_MANIFEST_MISSING') return 'The folder has no manifest.json.';
  if (code === 'APP_PACKAGE_DECLARED_ARTIFACT_MISSING') {
    return `The file ${packagePath} is missing. “${field}” in manifest.json needs it.`;
  }
  if (code === 'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED') {
    return `The application ${limitTexts[limit ?? ''] ?? 'is too large'}.`;
  }
  if (code === 'APP_PACKAGE_UNSAFE_ENTRY') {
    return `The name of ${packagePath} does not work on every system. Rename the file.`;
  }
  if (code !== 'APP_PACKAGE_MANIFEST_INVALID') return message;
  if (field.endsWith('.json')) return `${field} is not valid JSON.`;
  if (cause instanceof AppStructureError) {
    const catalog = field === 'runtime.toolCatalog' && readField(manifest, field);
    return `${typeof catalog === 'string' ? catalog : 'manifest.json'}: ${cause.message}.`;
  }
  if (readField(manifest, field) === undefined) return `manifest.json: “${field}” is missing.`;
  const expectation = expectations[field.replaceAll(/\.\d+(?=\.|$)/g, '')];
  return `manifest.json: “${field}” ${expectation ?? 'does not belong there or has a wrong value'}.`;
}

function readField(manifest: unknown, field: string): unknown {
  return field
    .split('.')
    .reduce<unknown>(
      (value, key) =>
        isRecord(value) || Array.isArray(value) ? Reflect.get(value, key) : undefined,
      manifest,
    );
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
