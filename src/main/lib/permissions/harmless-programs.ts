/**
 * The small programs of "awk", "jq" and "python3 -c" run unasked only if they consist of what is allowed here. They can then open
 * no other file, start nothing, and hold or print not much more than their input.
 */

const literal = /"[^"]*"/g;
const number = String.raw`\d[\d_]*(?:\.\d+)?`;

/**
 * In a program with these, "awk" could start others, or open files that are no operands. Behind "print", ">" writes. The last
 * ones could fill the disk with output that "sort" collects.
 */
const reachingProgram =
  /system|getline|ARG[CV]|ENVIRON|PROCINFO|SYMTAB|FUNCTAB|[|@\\]|print(?:(?!print)[^])*>|while|do\b|func|for\s*\((?!\s*\w+\s+in\s+\w+\s*\))|%[^\d%]*\d{4}|%[-+ #0]*\*/;
/** A replacement can be longer than what it replaces, unless it is a single character for another one. */
const growingReplacement = /sub\s*\((?!\/\[?[^/[\]*?|]\]?\/\s*,\s*"[^"&]?"\s*[,)])/;
const operand = String.raw`(?:${number}|\$?\w+(?:\[[^\][]*\])?|"")`;
const call = String.raw`(?:index|int|length|substr|tolower|toupper)\(${operand}(?:\s*,\s*${operand})*\)`;
const term = `-?(?:${call}|${operand})`;
/** What stands between two quotation marks can also be code between two patterns. */
const hiddenCode = /[{};]|=\s*[^"\s]|\bfor\b/;
/** Joined texts could double with each line, except for those that consist of fields. */
const boundedValue = new RegExp(String.raw`^\s*${term}(?:\s*[-+*/%]\s*${term})*\s*$`);
const joinedFields = /^(?:\s*(?:\$\d{1,3}\b|\$NF\b|""))+\s*$/;
const fixedField = /^\$\d{1,3}$/;

/** Returns whether a program of "awk" only prints what it finds and calculates. */
export function isHarmlessAwk(program: string): boolean {
  const text = program.replaceAll(/\|\||\\[nt"./]/g, ' ');
  if (reachingProgram.test(text) || growingReplacement.test(text)) return false;
  if (text.match(literal)?.some((each) => hiddenCode.test(each))) return false;
  const code = text.replaceAll(literal, '""');
  // A loop within a loop, or one for each line, prints the square of its input.
  const loops = Array.from(code.matchAll(/\bfor\b/g), ({ index }) => index);
  if (loops.length > 1 || loops.some((index) => !code.slice(0, index).includes('END')))
    return false;
  return Array.from(code.matchAll(/(?<![=!<>])=(?!=)/g)).every(({ index }) => {
    const [, target = ''] =
      /(\$\w+|(?<![\w$])\w+)(?:\[[^\][]*\])?\s*[-+*/%^]?$/.exec(code.slice(0, index)) ?? [];
    const [value = ''] = /^[^;}\n]*/.exec(code.slice(index + 1)) ?? [];
    if (target === '' || target === 'NF') return false;
    if (target.startsWith('$')) return fixedField.test(target) && boundedValue.test(value);
    return boundedValue.test(value) || joinedFields.test(value);
  });
}

const jqWords = new Set(
  (
    'add all and any ascii_downcase contains csv else empty end endswith false first floor from_entries group_by has if ' +
    'join keys last length map max max_by min min_by not null or reverse round select sort sort_by startswith test then ' +
    'to_entries tonumber tostring true tsv type unique unique_by values'
  ).split(' '),
);
const maxAlternatives = 9;

/** Returns whether a program of "jq" only selects, counts and sorts what its input holds. */
export function isHarmlessJq(program: string): boolean {
  // A text can hold code, too.
  if (program.includes('\\') || program.includes('..')) return false;
  const code = program.replaceAll(literal, '""');
  // Several lists, or many alternatives, are combined with each other.
  if (code.split('[]').length > 2 || code.split(',').length > maxAlternatives) return false;
  const words = code.replaceAll(/\.[a-z_]\w*|\b\w+\s*:/gi, ' ').match(/[a-z_]\w*/gi) ?? [];
  return /^[\w\s.,:;?|()[\]{}"=<>!+/@-]*$/.test(code) && words.every((word) => jqWords.has(word));
}

/** Without powers and lists, a line calculates no long number. */
const calculation = String.raw`(?:[\s+/%()-]|\*(?!\*)|${number})+`;
const printed = new RegExp(String.raw`^print\((?:round\(${calculation}, ?\d\)|${calculation})\)$`);

/** Returns whether a program of Python only prints the result of a calculation, such as "print(round(1200 * 1.19, 2))". */
export function isCalculation(program: string): boolean {
  return program.length < 500 && printed.test(program.trim());
}
