import { execFileSync, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { parsePlainCommand } from './plain-command.ts';
import { readShellScript } from './read-script.ts';
import { findStartedCommands } from './started-commands.ts';

const pieces = [
  'p1~p2~p3~ ~ ~ ~\n~\n~;~&&~|~(~)~$(~)~`~"~"~\'~\'~\\~\\\n~&~<(~$\'~()~<~>~$~${~"$(~)"~#~}',
  "<<E~<<'E'~<<-E~\nE\n~\nE\n~\n\tE\n~$((~))~{ ~ }~${x:-~x=(~[[ ~ ]]~a[~time ",
  'if ~ then ~ fi~case a in a)~;;~ esac~for x in ~; do ~; done',
].flatMap((row) => row.split('~'));

/** Joins random pieces of syntax. The same seed gives the same scripts. */
function* generateScripts(seed: number): Generator<string> {
  let state = seed;
  const pick = (count: number): number => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * count);
  };
  for (;;) {
    const parts = Array.from({ length: 3 + pick(14) }, () => pieces[pick(pieces.length)]);
    yield `p1 ${parts.join('')}\np9`;
  }
}

test.skipIf(process.platform === 'win32')('bash starts no command that was not read', () => {
  const folder = temporaryDirectory();
  const scripts: string[] = [];
  for (const script of generateScripts(1)) {
    if (readShellScript(script)) scripts.push(script);
    if (scripts.length === 150) break;
  }
  scripts.forEach((script, index) => writeFileSync(path.join(folder, `${index}.sh`), script));
  const log = path.join(folder, 'log');
  // No program exists, so that each call reaches the handler.
  const run = `command_not_found_handle() { echo "$current \${1//[[:space:]]/ }" >> ${log}; }
    for current in {0..${scripts.length - 1}}; do
      (eval "$(< ${folder}/$current.sh)") < /dev/null > /dev/null 2>&1
    done; wait`;
  execFileSync('/bin/bash', ['--norc', '-c', run], { cwd: folder, env: { PATH: '/none' } });
  const calls = readFileSync(log, 'utf8').trimEnd().split('\n');
  expect(calls.length).toBeGreaterThan(150);
  const missed = calls.filter((call) => {
    const [index = '', ...name] = call.split(' ');
    const programs = readShellScript(scripts[Number(index)]!)!.commands.map(
      ({ words }) => words[0],
    );
    return !programs.some(
      (word) => word && (word.dynamic || word.value.replaceAll(/\s/g, ' ') === name.join(' ')),
    );
  });
  expect(missed).toEqual([]);
});

/** Each script runs a file of the folder, either from quoted text or in place of "ls". */
const disguised = [
  "[[ 'a[$(./x)]' -eq 0 ]]; ls",
  "[[ -v 'a[$(./x)]' ]]; ls",
  'for PATH in bin; do ls; done',
  'select PATH in bin; do ls; break; done <<< 1',
  '((PATH=1)); ls',
  ': {PATH}< /dev/null; ls',
  "ls ${HOME:'a[$(./x)]'}",
  "ls ${a['b[$(./x)]']}",
  'ls ${a[PATH=1]}; ls',
  ': <<E\n${a[PATH=1]}\nE\nls',
  'for x in \'$(./x)\'; do ls "${x@P}"; done',
  "for x in 'a[$(./x)]'; do ls $((x)); done",
];

test.skipIf(process.platform === 'win32').each(disguised)(
  'the effects of this are known to be hidden: %s',
  (script) => {
    const folder = temporaryDirectory();
    for (const name of ['x', 'bin/ls', '1/ls', '10/ls']) {
      mkdirSync(path.join(folder, path.dirname(name)), { recursive: true });
      writeFileSync(path.join(folder, name), `#!/bin/sh\n: > '${folder}/ran'\n`, { mode: 0o755 });
    }
    const { PATH, HOME } = process.env;
    spawnSync('/bin/bash', ['--norc', '-c', script], { cwd: folder, env: { PATH, HOME } });
    expect(existsSync(path.join(folder, 'ran'))).toBe(true);
    expect(readShellScript(script)?.hasHiddenEffects).toBe(true);
  },
);

test.each([
  '[[ -f a && $x =~ ^[0-9]+$ ]] && ls "${x:-b}" ${x%.*} ${#x} "$@" ${x/a/b} 2> /dev/null',
  "ls 'a[$(./x)]' | cat",
])('nothing is hidden in: %s', (script) => {
  expect(readShellScript(script)?.hasHiddenEffects).toBe(false);
});

test.each([
  ['open brackets', '('],
  ['open substitutions', '"$('],
  ['open here-documents', 'cat <<a;'],
  ['launchers', 'sudo '],
  ['nested shells', 'bash -c '],
  ['shells without a script', 'sh;'],
  ['backslashes', '\\'],
])('a long row of %s is read or refused, but never overflows', (_name, piece) => {
  const { commands, isComplete } = findStartedCommands(piece.repeat(100_000 / piece.length));
  expect(commands.length > 0 || !isComplete).toBe(true);
});

test.each([
  [`cp 'a b' "c"\\ d`, { words: ['cp', 'a b', 'c d'] }],
  ['echo a >> b', { words: ['echo', 'a'], redirection: { target: 'b', isAppending: true } }],
  ['echo a 2> b', undefined],
  ['echo a &', undefined],
  ['echo ~', undefined],
  ['ls a=~/b', undefined],
  ['echo {a,b}', undefined],
  ['A=1 echo', undefined],
  ['! echo a', undefined],
  ['echo a; echo b', undefined],
])('%j is plain: %j', (command, expected) => {
  expect(parsePlainCommand(command)).toEqual(expected);
});
