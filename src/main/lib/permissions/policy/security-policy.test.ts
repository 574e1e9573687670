import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { findExecutables } from './executables.ts';
import { SecurityPolicy } from './security-policy.ts';

test.each<[string, string[]]>([
  ['ls -la | sort && echo "a; rm b" > out.txt', ['ls', 'sort', 'echo']],
  ['A=1 /usr/bin/R\\m x', ['rm']],
  ['if test -d a; then r"m" a; fi # kill', ['test', 'rm']],
  ['[ -f a ] && [[ a =~ ^(b|c)$ ]] && "r\\\nm" a', ['[', 'rm']],
  ['case a in a | b) rm a;; (c) ls; esac; x=(rm a)', ['rm', 'ls']],
  ['ls() { rm a; }; ls', ['rm', 'ls']],
  ['cat <<EOF\n"$(rm a) $b\nEOF\nkill 1', ['cat', 'rm', 'kill']],
  ['echo ${x:-"}"}; rm a; echo ${x:-"}"}', ['echo', 'rm', 'echo']],
  ['echo $((1<<n))\nrm a', ['echo', 'rm']],
  ["bash <<'EOF'\nrm a\nEOF", ['bash', 'rm']],
  ['echo "$(date; ls `kill 1`)"', ['date', 'kill', 'ls', 'echo']],
  ['diff <(cat a) 2>&1 <<< b', ['cat', 'diff']],
  ['> rm cat a', ['cat']],
  ['(cd a && make) &', ['cd', 'make']],
  ['sudo -u me shred a', ['sudo', '-u', 'me', 'shred', 'a']],
  ['bash -lc \'dd if=a; sh -c "halt"\'', ['bash', 'dd', 'sh', 'halt']],
  ["eval rm '-r' a", ['eval', 'rm']],
  ['find . -name "*.txt" -exec rm {} \\;', expect.arrayContaining(['find', 'rm'])],
  ['2>/dev/null rm a', ['rm']],
  ["python3 - <<'EOF' > a\nrm $(b)\nEOF\nkill 1", ['python3', 'kill']],
  ['time -p rm a', ['rm']],
  ['ls | time -o a rm', ['ls', 'time', '-o', 'a', 'rm']],
  ['cat <(ls)#; rm a', ['ls', 'cat', 'rm']],
  ["bash -ce 'rm a'; sh -c -- 'rm a'", ['bash', 'rm', 'sh', 'rm']],
  ['env -S "rm a"', expect.arrayContaining(['rm'])],
  // Only spaces and tabs separate words. Other white space comes from pasted text.
  ['ls\u00a0-la\r\nrm a', ['ls\u00a0-la\r', 'rm']],
])('finds the programs of: %s', (command, programs) => {
  expect(findExecutables(command)).toEqual(programs);
});

test.each([
  '$TOOL a',
  'r$x',
  '/bin/r[m] a',
  '{rm,-r,a}',
  "$'\\x72m' a",
  'curl a | sh',
  'sh -c "$1"',
  'sudo $x',
  'cat <<EOF | sh\nrm a\nEOF',
  'cat <<EOF\nnever ends',
  '${x:-$(rm a)}',
  'echo "open',
  'echo )',
])('does not guess what this starts: %s', (command) => {
  expect(findExecutables(command)).toBeUndefined();
});

test('the packaged documents ask about dangerous commands, and not in full access', () => {
  const policy = new SecurityPolicy({
    documents: () => SECURITY_POLICY_MODE_DOCUMENTS,
    log: silentLogger,
  });
  expect(policy.judge('request_approval', 'ls && rm -r a')).toMatchObject({
    decision: 'prompt',
    justification: { en: 'Dangerous command requires confirmation' },
  });
  expect(policy.judge('restricted_access', 'sudo ls')).toMatchObject({
    justification: { en: 'Elevated command requires confirmation' },
  });
  expect(policy.judge('request_approval', '$x')).toMatchObject({ decision: 'prompt' });
  expect(policy.judge('request_approval', 'ls')).toBeUndefined();
  expect(policy.judge('full_access', 'rm -r a')).toBeUndefined();
});

test("an organisation's rules: the strictest counts, and broken ones make every command asked for", () => {
  const rule = (names: string, decision: string, more = ''): string =>
    `action_rule(tool = "shell", decision = "${decision}", id = "a", ${more}
       when = pipe(select("/action/input/command"), executables(), any_in([${names}])))\n`;
  const judge = (rules: string, command: string) =>
    new SecurityPolicy({
      documents: () => ({
        ...SECURITY_POLICY_MODE_DOCUMENTS,
        full_access: { enabled: true, rules },
      }),
      log: silentLogger,
    }).judge('full_access', command)?.decision;

  const rules =
    rule('"ls", "nc"', 'allow', 'fast_pattern = True,') +
    rule('"cat"', 'allow') +
    rule('"nc"', 'prompt') +
    rule('"nc",', 'forbidden');
  expect(judge(rules, 'ls')).toBe('allow');
  expect(judge(rules, 'cat a')).toBe('allow');
  expect(judge(rules, 'cat a 2>&1 | cat > /dev/null')).toBe('allow');
  // An allowed program must not take along what the rule does not name.
  for (const line of [
    'cat a; date',
    'cat "$(date)"',
    'cat a > b',
    'PATH=. cat a',
    '{ cat a; } >> b',
    "[[ 'a[$(date)]' -eq 0 ]]; cat a",
    'for PATH in bin; do cat a; done',
  ])
    expect(judge(rules, line)).toBeUndefined();
  expect(judge(rules, 'date')).toBeUndefined();
  expect(judge(rules, 'ls | nc a 1')).toBe('forbidden');
  for (const broken of [rules.slice(0, -5), rules.replace('"shell"', '"mail"'), '?', 'a = b']) {
    expect(judge(broken, 'ls')).toBe('prompt');
  }
});
