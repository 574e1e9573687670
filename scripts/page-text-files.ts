import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { Plugin } from 'vite';
import { pageTexts } from '../src/shared/locale/page-texts.ts';
import { type TextLanguage, type Texts, toCatalog } from '../src/shared/locale/texts.ts';

/** Paths are written with "/" here, as the bundler writes them on every system. */
const source = toPosix(path.resolve(import.meta.dirname, '../src'));
const texts: Texts = pageTexts;
const keys = Object.keys(texts) as (keyof Texts)[];

const typesAndComments = /^(?:import|export) type [^;]+;|^\s*(?:\/?\*|\/\/).*$/gm;
const importSpecifier = /\b(?:from|import)\s*\(?\s*'([.#][^']+\.tsx?)'/g;
const screenCall = /(\blazyWithTexts\(\s*\(\) =>\s*import\('([^']+)'\)),?(\s*\))/g;
/** The beginning of a string, up to its first placeholder. */
const keyOrPrefix = /['"`]([\w-]+\.[\w.-]*)/g;

interface Named {
  keys: Set<keyof Texts>;
  /** The files of the screens that load with their own texts. */
  screens: Set<string>;
}

function toPosix(file: string): string {
  return file.replaceAll(path.sep, '/');
}

function resolveSpecifier(importer: string, specifier: string): string {
  return specifier.startsWith('#')
    ? path.posix.join(source, specifier.slice(1))
    : path.posix.join(path.posix.dirname(importer), specifier);
}

const codes = new Map<string, string>();

/** Returns the code without types and comments, or nothing for a table of texts. */
function readCode(file: string): string {
  let code = codes.get(file);
  if (code === undefined) {
    code = isTable(file) ? '' : readFileSync(file, 'utf8').replaceAll(typesAndComments, '');
    codes.set(file, code);
  }
  return code;
}

/** Returns the texts that the files and all that they import name, apart from those of the screens. */
function findNamedTexts(start: readonly string[]): Named {
  const named: Named = { keys: new Set(), screens: new Set() };
  const files = new Set(start);
  for (const file of files) {
    const code = readCode(file);
    for (const [, , screen = ''] of code.matchAll(screenCall)) {
      named.screens.add(resolveSpecifier(file, screen));
    }
    for (const [, specifier = ''] of code.replaceAll(screenCall, '').matchAll(importSpecifier)) {
      files.add(resolveSpecifier(file, specifier));
    }
    for (const [, text = ''] of code.matchAll(keyOrPrefix)) {
      if (Object.hasOwn(texts, text)) named.keys.add(text as keyof Texts);
      else for (const key of keys) if (key.startsWith(text)) named.keys.add(key);
    }
  }
  return named;
}

/** Returns the keys of the texts that load with each page, and with each screen in addition. */
export function assignTexts(): { page: (keyof Texts)[]; screens: Map<string, (keyof Texts)[]> } {
  const windows = path.posix.join(source, 'renderer/bootstrap');
  const page = findNamedTexts(readdirSync(windows).map((file) => path.posix.join(windows, file)));
  const found = new Map<string, Named>();
  const screens = new Set(page.screens);
  for (const screen of screens) {
    const named = findNamedTexts([screen]);
    found.set(screen, named);
    for (const inner of named.screens) screens.add(inner);
  }
  const ofScreens = new Set([...found.values()].flatMap((named) => [...named.keys]));
  // Code may receive a key that it does not name, so what no screen names loads with the page.
  const isOfPage = (key: keyof Texts): boolean => page.keys.has(key) || !ofScreens.has(key);
  return {
    page: keys.filter(isOfPage),
    screens: new Map(
      [...found].map(([screen, named]) => [
        screen,
        [...named.keys].filter((key) => !isOfPage(key)),
      ]),
    ),
  };
}

function isTable(file: string): boolean {
  return /\/shared\/.+\/texts(\/.+)?\.ts$/.test(file) && !file.endsWith('/locale/texts.ts');
}

/**
 * Gives the pages, and each component made with `lazyWithTexts`, a file for each language with the texts that their code
 * names. Fails the build if page code imports a table of texts, which would bundle all of them.
 */
export function pageTextFiles(): Plugin {
  let assigned: ReturnType<typeof assignTexts> | undefined;
  const toModule = (selected: readonly (keyof Texts)[], language: string): string => {
    const table = Object.fromEntries(selected.map((key) => [key, texts[key]!]));
    return `export default ${JSON.stringify(toCatalog(table, language as TextLanguage))};`;
  };
  return {
    name: 'page-text-files',
    apply: 'build',
    enforce: 'pre',
    transform(code, id) {
      const count = code.replaceAll(typesAndComments, '').match(/\blazyWithTexts\(/g)?.length ?? 0;
      if (count === 0) return undefined;
      if (count !== code.match(screenCall)?.length) {
        this.error(`${id}: write lazyWithTexts(() => import('./file.tsx'))`);
      }
      const files = ['en', 'zh'].map((each) => `${each}: () => import('$2?texts=${each}')`);
      return { code: code.replaceAll(screenCall, `$1, { ${files.join(', ')} }$3`), map: null };
    },
    load(id) {
      if (isTable(id)) {
        this.error(`Page code imports ${id}. Use t() from platform/locale/t.ts instead.`);
      }
      const [, screen, language = ''] =
        /^(?:(.+)\?texts=|.+\/locale\/catalogs\/)(\w+)(?:\.ts)?$/.exec(id) ?? [];
      if (!language) return undefined;
      assigned ??= assignTexts();
      return toModule(screen ? assigned.screens.get(screen)! : assigned.page, language);
    },
  };
}
