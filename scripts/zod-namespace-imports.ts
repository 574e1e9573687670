import { readFile } from 'node:fs/promises';
import type { Plugin } from 'esbuild';

const namedImport = /^import \{ z(?: as (\w+))? \} from (["']zod\/v4["'])/gm;

/**
 * Rewrites `import { z }` to the equivalent `import * as z` in the model provider packages. The bundler cannot
 * tree-shake the first form, so all of zod (400 kB more, with every locale) would load before the first window.
 */
export const zodNamespaceImports: Plugin = {
  name: 'zod-namespace-imports',
  setup(build) {
    build.onLoad({ filter: /[\\/]@ai-sdk[\\/].*\.m?js$/ }, async ({ path }) => ({
      contents: (await readFile(path, 'utf8')).replaceAll(
        namedImport,
        (_statement, name = 'z', module) => `import * as ${name} from ${module}`,
      ),
    }));
  },
};
