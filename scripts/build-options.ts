import type { BuildOptions, OutputOptions } from 'rolldown';

/** How the programs that run on Node are built. */
export const common = {
  platform: 'node',
  transform: {
    target: 'node20',
    define: {
      BUILD_VALUE_OVERRIDES: JSON.stringify(process.env.NUVIKWORK_BUILD_VALUES ?? '{}'),
      // A package looks for its own version next to its code, which a bundle has elsewhere.
      __dirname: '""',
    },
  },
  // Packages with native binaries or data files stay external. The rest is bundled, because reading hundreds of
  // small files would take half of the start-up time.
  external:
    /^(better-sqlite3|@hyzyla\/pdfium|@napi-rs\/(canvas|keyring)|@silurus\/ooxml|@vscode\/ripgrep|pdfjs-dist|sharp)(\/|$)/,
  resolve: {
    alias: {
      // This package's default entry loads its files in a way that the bundler cannot follow.
      'jsonc-parser': 'jsonc-parser/lib/esm/main.js',
      // Only from this entry can the bundler leave out what is not used, which is 97 % of the package.
      '@larksuiteoapi/node-sdk': '@larksuiteoapi/node-sdk/es/index.js',
    },
  },
  preserveEntrySignatures: false,
  // A module that one place imports on demand and another one at once is no mistake.
  checks: { ineffectiveDynamicImport: false },
} satisfies BuildOptions;

export const output: OutputOptions = {
  entryFileNames: '[name].js',
  chunkFileNames: '[name]-[hash].js',
  // The logger reads the maps to name places in the source, for which it needs no copy of the source.
  sourcemap: true,
  sourcemapExcludeSources: true,
  // Less code loads faster at start-up and takes less memory. Logs show the names of functions and classes.
  minify: { codegen: true, compress: false, mangle: { keepNames: true } },
  // A single other character would double the memory that a file's source takes, and slow its loading down.
  charset: 'ascii',
};

/** The agent program, and what starts it in the sandbox of a background task. */
export const agentProgram = {
  main: 'src/main/lib/agent-engines/nuvik-code/program/main.ts',
  'sandboxed-agent': 'services/local-backend/task-runner/program/sandboxed-agent.ts',
};
