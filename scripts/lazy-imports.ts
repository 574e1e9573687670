import { decode, encode } from '@jridgewell/sourcemap-codec';

export interface Compiled {
  code: string;
  map?: string;
}

/** How the compiler writes an import: as a function that loads the module at its first call. */
const importFunction =
  /function ([\w$]+)\(\)\{const (\w+)=require\("([^"]+)"\);\1=function\(\)\{return \2\};return \2\}/g;

/**
 * Takes the functions that load other modules out of the compiled code. Returns constants that replace them, whose values
 * `lazy` in `application-loader.js` shares: there are some ten thousand, and each would otherwise have its own code.
 */
export function takeOutImports(compiled: Compiled): Compiled & { imports: string } {
  const constants: string[] = [];
  const rest = cut(compiled, importFunction, (_all, name, _value, target) => {
    constants.push(`${name}=require.lazy("${target}")`);
  });
  return { ...rest, imports: constants.length > 0 ? `const ${constants.join()};` : '' };
}

/** Removes the parts of the first line that match the pattern, after `read` has got each with its groups. */
export function cut(
  { code, map }: Compiled,
  pattern: RegExp,
  read: (...groups: string[]) => void,
): Compiled {
  const cuts: { end: number; length: number }[] = [];
  const rest = code.replace(pattern, (all, ...groups) => {
    const at = groups.find((group) => typeof group === 'number') as number;
    read(all, ...(groups as string[]));
    cuts.push({ end: at + all.length, length: all.length });
    return '';
  });
  return { code: rest, map: map && cuts.length > 0 ? moveColumns(map, cuts) : map };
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
