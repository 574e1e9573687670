/**
 * The small programs of "awk", "jq" and "python3 -c" run unasked only if they have the forms below, with which agents look at
 * tables and calculate. These open no other file, start nothing, and neither hold nor print much more than their input.
 */

const { raw } = String;
const repeat = (form: string, separator: string): string => `${form}(?:${separator}${form})*`;

/**
 * Writes a program in short, such as "{V+=C}END{printV}" for "{ sum += $2 } END { print sum }". The letters are the names of the
 * groups in `tokens`, and a question mark stands for whatever is not in there.
 */
function shorten(program: string, tokens: readonly string[]): string {
  const token = new RegExp([...tokens, raw`(?<blank>[^\S\n]+)`, '[^]'].join('|'), 'g');
  return program.trim().replaceAll(token, (found, ...match) => {
    const groups = Object.entries(match.at(-1) as Record<string, string | undefined>);
    const [name = '?'] = groups.find(([, part]) => part !== undefined) ?? [];
    return name === 'word' ? found : name === 'blank' ? '' : name;
  });
}

/**
 * A slash begins a pattern (P) only behind a sign that needs one, and never behind "getline" or "length", where "awk" may take
 * it for one. No function is called but these.
 */
const awkTokens = [
  // Text, pattern, statement, column, number, word or sign, and variable.
  raw`(?<T>"(?:[^"\\%\n]|\\[nt]|%%|%-?\d{0,2}(?:\.\d)?[dfs]|%(?="))*")`,
  raw`(?<P>(?<=^|[!&(,;{|}~\n][ \t]?)/(?:[^/\\[\]\n]|\\[$()*+.?|]|\[\^?[\w.,-]+\])+/)`,
  raw`(?<S>\bgsub\(/\\?[^/\\[\n]/, ?"[^"&\\\n]?"(?:, ?\$\d\d?)?\))`,
  // The columns of a line with their numbers.
  raw`(?<L>\bfor ?\(i ?= ?1; ?i ?<= ?NF; ?i\+\+\) ?print i(?: ?"[^"\\%\n]{0,9}" ?|, ?)\$i)`,
  raw`(?<C>\b(?:length|int|substr|tolower|toupper)\(\$\d\d?(?:, ?\d+)*\)|\blength\b(?!\s*[(/])|\$(?:\d\d?|NF)\b)`,
  raw`(?<N>\b(?:\d+(?:\.\d+)?|N[FR])\b)`,
  raw`(?<word>\b(?:BEGIN|END|exit|for|if|in|next|printf?)\b|[!%&()*+,/;<=>[\]{|}~\n-])`,
  raw`(?<V>\b(?!getline|length)(?:[a-z]\w*|O?FS)\b(?!\s*\())`,
];

/** Returns whether a program of "awk" only prints, counts and sums columns, maybe of certain lines. */
export function isHarmlessAwk(program: string): boolean {
  // "count[$1]" is like any variable.
  const code = shorten(program, awkTokens).replaceAll(/V\[(?:V|[CT,]+)\]/g, 'V');
  const operator = '[-+*/%]';
  // "$2 * 1.19", "(new - old) / old"
  const value = repeat(raw`(?:[CNTV]|\(${repeat('[CNTV]', operator)}\))`, operator);
  // "$2 > 100", "$1 ~ /Rome/", "!seen[$0]++"
  const comparison = raw`!?(?:P|V\+\+|${value}(?:(?:[<>]=?|[!=]=)${value}|!?~[PT])?)`;
  const condition = repeat(comparison, raw`(?:&&|\|\|)`);
  // "print $1, $3", "printf "%s: %.2f\n", $1, sum"
  const values = `(?:${value},?)*`;
  const print = raw`print${values}|printf(?:T(?:,${values})?|\(T(?:,${values})?\))`;
  // "sum += $2", "count[$1]++"
  const action = raw`(?:${print}|[LS]|V\+\+|V\+?=${value}|next|exit)`;
  const block = (form: string): string => raw`\{\n*${repeat(`(?:${form})`, '[;\n]+')}[;\n]*\}`;
  // "if ($2 > top) top = $2"
  const maybe = raw`(?:if\(${condition}\))?`;
  const statement = `${maybe}(?:${action}|${block(action)})`;
  // "for (name in sum) print name, sum[name]", but not for each line, which would print the square of the input.
  const loop = raw`for\(VinV\)${maybe}(?:${action}|\{${action};?\})`;
  const rule = `(?:BEGIN|${condition})?${block(statement)}|END${block(`${loop}|${statement}`)}`;
  return new RegExp(`^(?:(?:${rule})[;\n]*)*(?:${condition})?$`).test(code);
}

const jqTokens = [
  // Text, value, number, function, function of a value, match, word or sign, and key.
  raw`(?<T>"(?:[^"\\]|\\[nt]|\\\(\.(?:\w+(?:\.\w+)*)?\))*")`,
  raw`(?<V>\.(?!\.)(?:[a-z_]\w*)?)`,
  raw`(?<N>\b(?:\d+(?:\.\d+)?|true|false|null)\b)`,
  raw`(?<F>\b(?:add|first|keys|last|length|max|min|reverse|sort|tonumber|type|unique)\b|@[ct]sv\b)`,
  raw`(?<B>\b(?:group|max|min|sort|unique)_by\b)`,
  raw`(?<M>\b(?:contains|endswith|startswith|test)\b)`,
  raw`(?<word>\b(?:and|map|or|select|to_entries)\b|[!(),:<=>[\]{|}-])`,
  raw`(?<K>\b[a-z_]\w*\b)`,
];

/** Returns whether a program of "jq" only selects, counts and sorts what its input holds. */
export function isHarmlessJq(program: string): boolean {
  // ".items[0].price" and ".items[:5]" are like any value.
  const code = shorten(program, jqTokens).replaceAll(/V(?:V|\[(?:[NT]|N?:N?)\])+/g, 'V');
  // ".price > 3", ".name | test("Rome")"
  const comparison = raw`[FV](?:(?:[<>]=?|[!=]=)[NT]|\|M\(T\))?`;
  const condition = repeat(comparison, '(?:and|or)');
  // ".items[]", "length", "sort_by(.price)", "select(.price > 3)"
  const step = raw`(?:V(?:\[\]V?)*|F(?:\[\])?|B\(-?V\)|select\(${condition}\))`;
  const steps = raw`(?:V\|)?(?:to_entries(?:\[\])?|${step})(?:\|${step})*`;
  // "[.name, .price] | @csv", "{name, city: .address.city}", "{count: length, total: (map(.price) | add)}". A second one could
  // hold the first one many times.
  const field = raw`[FK](?::(?:V|F|\(map\(V\)\|F\)))?`;
  const record = raw`T|V(?:,V)+|\[${repeat('V', ',')}\]|\{${repeat(field, ',')}\}`;
  const each = raw`(?:${steps}(?:\|(?:${record})(?:\|F)?)?|(?:${record})(?:\|F)?)`;
  // "[.items[].price] | add", "map(.price) | add"
  const all = raw`(?:${steps}\|)?(?:\[${each}\]|map\(${each}\))(?:\|${steps})?`;
  return new RegExp(`^(?:${all}|${each})$`).test(code);
}

const printed =
  /^print\((?:round\(|f["']\{)?(?:[\d\s._+/%()-]|\*(?!\*)|sum\(\[[\d\s.,+-]+\]\))+(?:, ?\d\)|:,?\.\df\}["'])?\)$/;

/** Returns whether a program of Python only prints the result of a calculation, such as "print(round(1200 * 1.19, 2))". */
export function isCalculation(program: string): boolean {
  return printed.test(program.trim());
}
