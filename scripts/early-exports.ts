import { type Compiled, cut } from './lazy-imports.ts';

const getter = String.raw`get [\w$]+\(\)\{return [^{}]+\}`;
/** How the compiler writes the exports of a module: all with a function that defines them, or the only one by itself. */
const definitions = new RegExp(
  String.raw`function _export\([\w$]+,[\w$]+\)\{[^{}]*\{[^{}]*\}\)\}_export\(exports,\{((?:${getter},?)+)\}\);?` +
    String.raw`|Object\.defineProperty\(exports,"([\w$]+)",\{enumerable:true,get:function\(\)(\{return [^{}]+\})\}\);?`,
  'g',
);

/**
 * Takes the definitions of the exports out of the compiled code. Returns a call of `exports` in `application-loader.js`
 * that replaces them. Functions exist before the module runs, so they are exported without a getter of their own.
 */
export function takeOutExports(compiled: Compiled, source: string): Compiled & { exports: string } {
  const functions = new Set(
    Array.from(source.matchAll(/^export (?:async )?function\*? ?(\w+)/gm), ([, name]) => name),
  );
  const members: string[] = [];
  const rest = cut(compiled, definitions, (_all, several, name, value) => {
    members.push(several ?? `get ${name}()${value}`);
  });
  if (members.length === 0) return { ...rest, exports: '' };
  const text = members
    .join()
    .replaceAll(/get (\w+)\(\)\{return \1\}/g, (all, name: string) =>
      functions.has(name) ? name : all,
    );
  return { ...rest, exports: `require.exports(exports,{${text}});` };
}
