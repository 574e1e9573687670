import { realpathSync, rmSync } from 'node:fs';
import { cp, readFile } from 'node:fs/promises';
import path from 'node:path';
import { build, type Plugin } from 'esbuild';
import { officeSkills } from '../src/shared/office-skills.ts';
import { zodNamespaceImports } from './zod-namespace-imports.ts';

const root = path.resolve(import.meta.dirname, '..');

/**
 * Keeps the PDF reader from loading packages at run time. It would take them from any folder above the script, where
 * the agent may write, but reading a document runs without approval.
 */
const isolatedPdfReader: Plugin = {
  name: 'isolated-pdf-reader',
  setup(reader) {
    reader.onLoad(
      { filter: /pdfjs-dist[\\/]legacy[\\/]build[\\/]pdf\.mjs$/ },
      async ({ path: file }) => {
        const packageLoader = 'process.getBuiltinModule("module").createRequire(import.meta.url)';
        const source = await readFile(file, 'utf8');
        if (!source.includes(packageLoader))
          throw new Error('The PDF reader loads packages in a new way');
        const refusal = '(name) => { throw new Error(`Not in the bundle: ${name}`); }';
        return { contents: source.replaceAll(packageLoader, refusal), loader: 'js' };
      },
    );
  },
};

/** Assembles the built-in skills in a folder: the files of `resources/skills`, and one script for each office skill. */
export async function buildSkills(directory: string): Promise<void> {
  const pdfReader = realpathSync(path.join(root, 'node_modules/pdfjs-dist'));
  rmSync(directory, { recursive: true, force: true });
  // On Windows, `cpSync` ends the process if a path has letters outside ASCII.
  await cp(path.join(root, 'resources/skills'), directory, { recursive: true });
  // What people read who write an application, and the declarations that it refers to.
  const applications = path.join(directory, 'create-app');
  await cp(path.join(root, 'docs/applications.md'), path.join(applications, 'reference.md'));
  const sdk = 'src/platform/app-runtime/nuvikwork.d.ts';
  await cp(path.join(root, sdk), path.join(applications, 'nuvikwork.d.ts'));
  // Chinese text in a PDF often cannot be decoded without these tables.
  await cp(path.join(pdfReader, 'cmaps'), path.join(directory, 'pdf/cmaps'), { recursive: true });
  // A dependency of the font library reads this file from the folder of the bundle.
  await cp(
    path.join(root, 'node_modules/unicode-properties/data.trie'),
    path.join(directory, 'pdf/scripts/data.trie'),
  );
  await build({
    absWorkingDir: root,
    entryPoints: officeSkills.map((name) => ({
      in: `src/office/${name}/main.ts`,
      out: `${name}/scripts/${name}`,
    })),
    outdir: directory,
    outExtension: { '.js': '.mjs' },
    bundle: true,
    minify: true,
    plugins: [zodNamespaceImports, isolatedPdfReader],
    platform: 'node',
    format: 'esm',
    target: 'node20',
    define: { PDF_READER_DIRECTORY: JSON.stringify(pdfReader) },
    // Bundled CommonJS packages need `require`, but only for the modules of Node itself.
    banner: {
      js: [
        `import { createRequire as requireFor, isBuiltin } from 'node:module';`,
        `const require = (name) => {`,
        `  if (!isBuiltin(name)) throw new Error('Not in the bundle: ' + name);`,
        `  return requireFor(import.meta.url)(name);`,
        `};`,
      ].join('\n'),
    },
  });
}
