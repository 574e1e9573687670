import { readdirSync, readFileSync } from 'node:fs';
import { parseSync } from 'rolldown/utils';
import { expect, test } from 'vitest';
import { findMissingOnMac } from './mac-shell.ts';

test.each([
  ['declare -gA names', 'declare -ax names'],
  ['printf "%(%F)T" -1', 'date +%F'],
  ['read -r -N 3 text', 'read -r -n 3 text'],
  ['kill "$BASHPID"', 'kill "$$"'],
  ['x=$(case $1 in a) echo b ;; esac)', 'x=$(case $1 in (a) echo b ;; esac)'],
  ['echo "${name^^}"', 'echo "${!name@}" "${name:-x}"'],
  ['echo "${list[-1]}"', 'echo "${list[0]}"'],
  ['make |& tee log', 'make 2>&1 | tee log'],
  ['make &>> log', 'make >> log 2>&1 && cat log'],
  ['[[ -v name ]]', '[[ -n $name ]]'],
  ['exec {file}< list', 'exec 3< list'],
  ['[[ $1 == @(a|b) ]]', 'shopt -s extglob\n[[ $1 == @(a|b) ]]'],
  ["sed -i 's/a/b/' list", "sed -i '' 's/a/b/' list"],
  ['timeout 5 make', 'timeout=5 make'],
])('finds that "%s" does not work on macOS, and "%s" does', (missing, present) => {
  expect(findMissingOnMac(missing)).toHaveLength(1);
  expect(findMissingOnMac(present)).toEqual([]);
});

interface Text {
  type: 'Literal' | 'TemplateLiteral';
  value: unknown;
  quasis: { value: { cooked: string } }[];
}

/** Returns the texts in a module, with an "x" in place of each inserted value. */
function readTexts(file: string): string[] {
  const texts: string[] = [];
  const visit = (node: unknown): void => {
    if (typeof node !== 'object' || node === null) return;
    const { type, value, quasis = [] } = node as Partial<Text>;
    if (type === 'Literal' && typeof value === 'string') texts.push(value);
    if (type === 'TemplateLiteral') texts.push(quasis.map((each) => each.value.cooked).join('x'));
    for (const inner of Object.values(node)) visit(inner);
  };
  visit(parseSync(file, readFileSync(file, 'utf8')).program.body);
  return texts;
}

/** Scripts are texts in modules, files without an extension, and commands in instructions for the agent. */
test('every shell script that may run on macOS works there', () => {
  const files = ['src', 'services', 'resources']
    .flatMap((root) => readdirSync(root, { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && /^[^.]+$|\.(?:tsx?|md)$/.test(entry.name))
    .map((entry) => `${entry.parentPath}/${entry.name}`)
    .filter((file) => !/\.test\.tsx?$|\/test\/|\/linux\/|-linux-/.test(file));
  const found = files.flatMap((file) => {
    const text = readFileSync(file, 'utf8').replaceAll(String.raw`\n`, '\n');
    let missing = findMissingOnMac(text);
    // Most of what looks like a script in a module is code, and to read all modules takes long.
    if (missing.length > 0 && /\.tsx?$/.test(file))
      missing = readTexts(file).flatMap(findMissingOnMac);
    return missing.length > 0 ? `${file}: ${missing.join(', ')}` : [];
  });
  // The agent hears there what it has to do without.
  expect(found).toEqual([expect.stringContaining('prompt/system-prompt.ts: mapfile')]);
});
