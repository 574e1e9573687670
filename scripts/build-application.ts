import { mkdirSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { isBuiltin } from 'node:module';
import path from 'node:path';
import { transform } from '@swc/core';
import { build, type BuildOptions, type OutputOptions, type Plugin } from 'rolldown';
import packageFile from '../package.json' with { type: 'json' };
import { takeOutExports } from './early-exports.ts';
import { takeOutImports } from './lazy-imports.ts';
import { buildSchemasAtFirstUse } from './lazy-schemas.ts';

/**
 * Builds the main process so that each of our modules runs when something of it is first used, not when another module
 * imports it. A feature that nobody uses then costs neither time nor memory, whoever imports it.
 *
 * The compiler turns each import into a function that loads the module at its first call (its option is called `lazy`).
 * `application-loader.js` reads the compiled modules from one file. Packages are bundled, without what we don't use.
 */
export async function buildApplication(
  entry: string,
  directory: string,
  options: { external: RegExp; overrides: string; common: BuildOptions; output: OutputOptions },
): Promise<void> {
  const modules = new ModuleGraph(entry, options);
  await modules.compile();
  mkdirSync(directory, { recursive: true });
  await Promise.all([
    modules.write(directory),
    buildPackages(modules.packages, path.join(directory, 'packages'), options),
  ]);
}

interface CompiledModule {
  /** The path of its source, but with the extension `.js`. */
  name: string;
  code: string;
  map?: string;
}

const root = path.resolve(import.meta.dirname, '..');
const staticImport = /^(import|export)(\s+(?!type\b)[^;'"]*?\s*from)?\s*'([^']+)'/gm;
/** In the scripts for macOS, `ObjC.import()` is a function of their own language. */
const dynamicImport = /(?<![\w$.])import\(\s*'([^']+)'\s*,?\s*\)/g;
/** A bundled package as the compiler loads it: at the first call of a function, or in place of a dynamic import. */
const lazyPackage = /function ([\w$]+)\(\)\{const \w+=require\("([^"]+)"\)/g;
const dynamicPackage =
  /(?:\{([^{}]*)\}=await )?Promise\.resolve\(\)\.then\(\(\)=>require\("([^"]+)"\)/g;

class ModuleGraph {
  /** The exports that we use of each bundled package. */
  readonly packages = new Map<string, Set<string>>();
  readonly #options: { external: RegExp; overrides: string };
  readonly #numbers = new Map<string, number>();
  readonly #modules: CompiledModule[] = [];
  readonly #open: string[] = [];

  constructor(entry: string, options: { external: RegExp; overrides: string }) {
    this.#options = options;
    this.#numberOf(path.join(root, entry));
  }

  async compile(): Promise<void> {
    while (this.#open.length > 0) {
      await Promise.all(this.#open.splice(0).map((file) => this.#compileModule(file)));
    }
  }

  async write(directory: string): Promise<void> {
    const modules = this.#modules.map(({ name, code }) => `${name}\n${code}`);
    let end = 0;
    const ends = modules.map(({ length }) => (end += length));
    const mapped = this.#modules.filter(({ map }) => map);
    // Several thousand files share a few hundred folders.
    const folders = new Set(mapped.map(({ name }) => path.join(directory, path.dirname(name))));
    for (const folder of folders) mkdirSync(folder, { recursive: true });
    await Promise.all([
      writeFile(path.join(directory, 'application.json'), JSON.stringify(ends)),
      writeFile(path.join(directory, 'application.code'), modules.join(''), 'latin1'),
      ...mapped.map(({ name, map }) => writeFile(path.join(directory, `${name}.map`), map!)),
    ]);
  }

  async #compileModule(file: string): Promise<void> {
    // Faster than asynchronous reading for thousands of small files, above all on Windows.
    const source = readFileSync(file, 'utf8');
    const number = this.#numbers.get(file)!;
    const name = path.relative(root, file).replace(/\.ts$/, '.js');
    if (file.endsWith('.json')) {
      const code = `exports.default=${toAscii(JSON.stringify(JSON.parse(source)))}`;
      this.#modules[number] = { name, code: wrap(code) };
      return;
    }
    const lazy: string[] = [];
    const numbered = buildSchemasAtFirstUse(source)
      .replace(staticImport, (all, keyword: string, names: string | undefined, name: string) => {
        const target = this.#targetOf(name, file);
        if (!names) return `${keyword} '${target}'`;
        lazy.push(target);
        // The compiler would export the function that loads the module.
        const [, namespace] = /^\s*\* as (\w+)/.exec(names) ?? [];
        if (keyword === 'export' && namespace)
          return `import * as ${namespace} from '${target}'; export { ${namespace} }`;
        // The default export of such a module is the module itself.
        const isDefault = this.#isSystem(name) && /^\s+\w+\s+from$/.test(names);
        return `${keyword}${isDefault ? names.replace(/\w+/, '* as $&') : names} '${target}'`;
      })
      .replace(dynamicImport, (all, name: string) =>
        this.#isSystem(name)
          ? all
          : `Promise.resolve().then(() => require('${this.#targetOf(name, file)}'))`,
      );
    const compiled = await transform(numbered, {
      filename: file,
      sourceFileName: path.relative(root, file),
      sourceMaps: true,
      inlineSourcesContent: false,
      swcrc: false,
      configFile: false,
      isModule: true,
      module: { type: 'commonjs', lazy, ignoreDynamic: true, importInterop: 'none' },
      minify: true,
      jsc: {
        target: 'es2023',
        parser: { syntax: 'typescript' },
        minify: { compress: false, mangle: { keep_classnames: true, keep_fnames: true } },
        output: { charset: 'ascii' },
      },
    });
    this.#notePackages(compiled.code);
    const { exports, ...rest } = takeOutExports(compiled, source);
    const { code, map, imports } = takeOutImports(rest);
    // A script outside a file cannot import by itself. The name is as long, so the source map still fits.
    const portable = code.replaceAll(/(?<![\w$.])import\(/g, '$other(');
    const overrides = source.includes('BUILD_VALUE_OVERRIDES')
      ? `const BUILD_VALUE_OVERRIDES=${toAscii(JSON.stringify(this.#options.overrides))};`
      : '';
    this.#modules[number] = { name, code: wrap(portable, overrides + imports + exports), map };
  }

  /** Returns the number of one of our own modules, or the name of another one. */
  #targetOf(name: string, importer: string): string {
    if (!/^[.#]/.test(name)) return name;
    if (name.startsWith('.'))
      return String(this.#numberOf(path.resolve(path.dirname(importer), name)));
    const [area, ...rest] = name.split('/');
    const folder = (packageFile.imports as Record<string, string>)[`${area}/*`]!;
    return String(this.#numberOf(path.join(root, folder.replace('*', rest.join('/')))));
  }

  #numberOf(file: string): number {
    const known = this.#numbers.get(file);
    if (known !== undefined) return known;
    const number = this.#numbers.size;
    this.#numbers.set(file, number);
    this.#open.push(file);
    return number;
  }

  #isSystem(name: string): boolean {
    return isBuiltin(name) || this.#options.external.test(name);
  }

  /** Notes which exports of bundled packages the compiled module uses. */
  #notePackages(code: string): void {
    for (const [, load, name] of code.matchAll(lazyPackage)) {
      // `new` puts the call in parentheses.
      const call = `(?<![\\w$])${load!.replaceAll('$', '\\$')}\\(\\)`;
      const use = new RegExp(`${call}(?:\\)?\\.([\\w$]+)|(?!\\{))`, 'g');
      for (const [, member = '*'] of code.matchAll(use)) this.#notePackage(name!, member);
    }
    for (const [, names, name] of code.matchAll(dynamicPackage)) {
      for (const member of names?.split(',') ?? ['*']) {
        this.#notePackage(name!, member.split(':')[0]!);
      }
    }
  }

  #notePackage(name: string, member: string): void {
    if (!Number.isNaN(Number(name)) || this.#isSystem(name)) return;
    const members = this.packages.get(name) ?? new Set();
    this.packages.set(name, members.add(member));
  }
}

/** Bundles each package as a CommonJS file that exports only what we use. Packages share their dependencies. */
async function buildPackages(
  packages: ReadonlyMap<string, ReadonlySet<string>>,
  directory: string,
  { common, output }: { common: BuildOptions; output: OutputOptions },
): Promise<void> {
  const facade = 'used-exports:';
  const noHttp2 = 'no-http2';
  const usedExports: Plugin = {
    name: 'used-exports',
    resolveId: {
      order: 'pre',
      handler(name, importer) {
        if (name.startsWith(facade)) return name;
        // The HTTP library would load it at once, but the application does not let it speak this protocol.
        if (name === 'node:http2' && /[\\/]undici[\\/]/.test(importer ?? '')) return noHttp2;
        if (!importer?.startsWith(facade)) return null;
        return this.resolve(name, path.join(root, 'package.json'), { skipSelf: true });
      },
    },
    load(id) {
      if (id === noHttp2) return { code: 'export const constants = {};', moduleType: 'js' };
      if (!id.startsWith(facade)) return null;
      const name = id.slice(facade.length);
      const members = [...packages.get(name)!];
      // Re-exports by name would be lost where the package is a CommonJS module.
      const lines = [
        `import * as all from '${name}';`,
        ...members.map((member, index) =>
          member === '*' ? `const own${index} = all;` : `const own${index} = all.${member};`,
        ),
        `export { ${members.map((member, index) => `own${index} as '${member}'`).join(', ')} };`,
      ];
      return { code: lines.join('\n'), moduleType: 'js' };
    },
  };
  await build({
    ...common,
    input: Object.fromEntries([...packages.keys()].map((name) => [fileOf(name), facade + name])),
    plugins: [usedExports],
    preserveEntrySignatures: 'strict',
    output: {
      ...output,
      dir: directory,
      format: 'cjs',
      exports: 'named',
      entryFileNames: '[name].cjs',
      chunkFileNames: '[name]-[hash].cjs',
    },
  });
}

const fileOf = (name: string): string => name.replaceAll(/[^\w.-]/g, '_');

/** The loader numbers the lines from the second one, as the source map does. */
const wrap = (code: string, constants = ''): string =>
  `(function(exports,require,$other,__dirname,__filename){"use strict";${constants}\n${code}\n})`;

/** A single other character would double the memory that a module's source takes. */
function toAscii(json: string): string {
  return json.replaceAll(
    /[\u0080-\uffff]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
