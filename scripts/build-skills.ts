import { cpSync, realpathSync, rmSync } from 'node:fs';
import path from 'node:path';
import { build } from 'esbuild';
import { zodNamespaceImports } from './zod-namespace-imports.ts';

const root = path.resolve(import.meta.dirname, '..');
const officeSkills = ['docx', 'xlsx', 'pptx', 'pdf'];

/** Assembles the built-in skills in a folder: the files of `resources/skills`, and one script for each office skill. */
export async function buildSkills(directory: string): Promise<void> {
  const pdfReader = realpathSync(path.join(root, 'node_modules/pdfjs-dist'));
  rmSync(directory, { recursive: true, force: true });
  cpSync(path.join(root, 'resources/skills'), directory, { recursive: true });
  // Chinese text in a PDF often cannot be decoded without these tables.
  cpSync(path.join(pdfReader, 'cmaps'), path.join(directory, 'pdf/cmaps'), { recursive: true });
  // A dependency of the font library reads this file from the folder of the bundle.
  cpSync(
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
    plugins: [zodNamespaceImports],
    platform: 'node',
    format: 'esm',
    target: 'node20',
    define: { PDF_READER_DIRECTORY: JSON.stringify(pdfReader) },
    // Bundled CommonJS packages need `require`.
    banner: {
      js: `import { createRequire as requireFor } from 'node:module'; const require = requireFor(import.meta.url);`,
    },
  });
}
