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
  const [firstLine = '', ...lines] = mappings.split(';');
  let column = 0;
  let movedColumn = 0;
  let removed = 0;
  let next = 0;
  // Each segment starts with its distance from the one before. The rest of it does not concern the built code.
  const segments = firstLine.split(',').map((segment) => {
    const { value, rest } = readNumber(segment);
    column += value;
    while (next < cuts.length && cuts[next]!.end <= column) removed += cuts[next++]!.length;
    const cut = cuts[next];
    // What the cut text stood for stays in order, at the place of the cut.
    const moved = Math.min(column, cut ? cut.end - cut.length : Infinity) - removed;
    const distance = moved - movedColumn;
    movedColumn = moved;
    return writeNumber(distance) + rest;
  });
  return JSON.stringify({ ...others, mappings: [segments.join(), ...lines].join(';') });
}

const digits = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';

/** Reads the number at the start of a segment. Its digits have five bits, the lowest first, and a sixth if more follow. */
function readNumber(segment: string): { value: number; rest: string } {
  let bits = 0;
  let length = 0;
  let digit: number;
  do {
    digit = digits.indexOf(segment[length]!);
    bits += (digit & 31) << (5 * length);
    length += 1;
  } while (digit & 32);
  return { value: bits & 1 ? -(bits >> 1) : bits >> 1, rest: segment.slice(length) };
}

function writeNumber(value: number): string {
  let bits = value < 0 ? (-value << 1) | 1 : value << 1;
  let text = '';
  do {
    const digit = bits & 31;
    bits >>= 5;
    text += digits[bits > 0 ? digit | 32 : digit];
  } while (bits > 0);
  return text;
}
