import { SourceMap } from 'node:module';
import { expect, it } from 'vitest';
import { takeOutImports } from './lazy-imports.ts';

/** `import { a } from '1'; import { b } from '2'; export const sum = () => a + b;`, as the compiler writes it. */
const compiled = {
  code:
    'function _1(){const e=require("1");_1=function(){return e};return e}' +
    'function _2(){const e=require("2");_2=function(){return e};return e}' +
    'exports.sum=()=>_1().a+_2().b;',
  map: JSON.stringify({
    version: 3,
    sources: ['sum.ts'],
    names: [],
    // The import functions begin in columns 0 and 68, and the sum in column 136.
    mappings: 'AAAA,oEAAuB,oEAAuB',
  }),
};

it('loads a module at its first use, and keeps the positions in the source', () => {
  const { imports, code, map } = takeOutImports(compiled);
  const loaded: string[] = [];
  const modules: Record<string, object> = { 1: { a: 3 }, 2: { b: 4 } };
  const lazy = (name: string) => () => (loaded.push(name), modules[name]);
  const exports: { sum?: () => number } = {};
  // oxlint-disable-next-line typescript/no-implied-eval
  new Function('exports', 'require', imports + code)(exports, { lazy });
  expect(loaded).toEqual([]);
  expect([exports.sum!(), loaded]).toEqual([7, ['1', '2']]);

  const before = new SourceMap(JSON.parse(compiled.map));
  const after = new SourceMap(JSON.parse(map!));
  const sourceOf = (entry: object) => ({ ...entry, generatedColumn: undefined });
  const column = compiled.code.indexOf('exports.sum');
  expect(sourceOf(after.findEntry(0, code.indexOf('exports.sum')))).toEqual(
    sourceOf(before.findEntry(0, column)),
  );
});
