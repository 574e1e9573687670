import { decode, encode } from '@jridgewell/sourcemap-codec';

interface Compiled {
  code: string;
  map?: string;
}

/** How the compiler writes an import: as a function that loads the module at its first call. */
const importFunction =
  /function ([\w$]+)\(\)\{const (\w+)=require\("([^"]+)"\);\1=function\(\)\{return \2\};return \2\}/g;

/**
 * Takes the functions that load other modules out of the compiled code. Returns constants that replace them, which all
 * share the code of `lazy` in `application-loader.js`: there are some ten thousand, and each would otherwise have its own.
 */
export function takeOutImports({ code, map }: Compiled): Compiled & { imports: string } {
  const constants: string[] = [];
  const cuts: { end: number; length: number }[] = [];
  const rest = code.replace(importFunction, (all, name: string, _value, target: string, at) => {
    constants.push(`${name}=require.lazy("${target}")`);
    cuts.push({ end: (at as number) + all.length, length: all.length });
    return '';
  });
  if (constants.length === 0) return { code, map, imports: '' };
  return { code: rest, map: map && moveColumns(map, cuts), imports: `const ${constants.join()};` };
}

/** Corrects the source map after text was cut from the first line of the code. */
function moveColumns(map: string, cuts: readonly { end: number; length: number }[]): string {
  const { mappings, ...others } = JSON.parse(map) as { mappings: string };
  const [firstLine = [], ...lines] = decode(mappings);
  let removed = 0;
  let next = 0;
  for (const segment of firstLine) {
    while (next < cuts.length && cuts[next]!.end <= segment[0]) removed += cuts[next++]!.length;
    const cut = cuts[next];
    // What the cut text stood for stays in order, at the place of the cut.
    segment[0] = Math.min(segment[0], cut ? cut.end - cut.length : Infinity) - removed;
  }
  return JSON.stringify({ ...others, mappings: encode([firstLine, ...lines]) });
}
