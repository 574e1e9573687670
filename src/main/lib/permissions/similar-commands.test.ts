import { expect, test } from 'vitest';
import { describeSimilarCommands } from './similar-commands.ts';

type Environment = Parameters<typeof describeSimilarCommands>[1];

test.each<[string, string, Environment?]>([
  ['cat notes/june.md', 'cat notes/july.md', 'local'],
  ['tail -n 20 /var/log/a.log', 'tail -n 40 /var/log/b.log', 'local'],
  ['cp template.docx "Ann Smith.docx"', 'cp template.docx Bob.docx'],
  ['pdftotext -layout a.pdf', 'pdftotext -layout b.pdf'],
  [
    'cd out && python3 fill.py --name "Ann Smith" 4200',
    'cd out && python3 fill.py --name Bob 3100',
  ],
  ['echo "Tea 3" >> prices.csv', 'echo "Milk 2" >> prices.csv', 'local'],
  ['ls reports/', 'ls notes/', 'local'],
  ['git commit -m "First draft"', 'git commit -m "Second draft"'],
])('an approval of %j also covers %j', (approved, other, environment = 'sandbox') => {
  const { common, isExact } = describeSimilarCommands(approved, environment)!;
  expect(isExact).toBe(false);
  expect(describeSimilarCommands(other, environment)?.common).toBe(common);
});

test.each<[string, string, Environment?]>([
  ['cat notes/june.md', 'cat /etc/hosts', 'local'],
  ['cat a.md', 'cat -n a.md', 'local'],
  ['cat a.md', 'cat a.md > b.md'],
  ['cp a.md b.md', 'cp a.md .envrc'],
  ['cat b "$(cat a)"', 'cat b "$(tac a)"'],
  ['git log a.md', 'git checkout a.md'],
  ['git stash list', 'git stash pop'],
  ['python3 fill.py 1', 'python3 other.py 1'],
  ['sqlite3 a.db -init sums.sql', 'sqlite3 a.db -init others.sql'],
  ['python3 -W ignore fill.py', 'python3 -W ignore other.py'],
  ['python3 -c "print(1)"', 'python3 -c "print(2)"'],
  ['python3 -X utf8 -c "print(1)"', 'python3 -X utf8 -c "print(2)"'],
  ["awk -F , '{ print }' a.csv", 'awk -F , \'{ system("make") }\' a.csv'],
  ['bash -c "ls a"', 'bash -c "ls b"'],
  ['env A=1 make a.txt', 'env A=2 make b.txt'],
  ['python3 - <<END\n1\nEND', 'python3 - <<END\n2\nEND'],
  ['sqlite3 a.db "select 1"', 'sqlite3 a.db "delete from a"'],
  ['timeout 9 python3 a.md', 'timeout 9 ./tool9 a.md'],
  ['grep -r tax reports', 'grep -r tax ..', 'local'],
  ['grep -r tax reports', 'grep -r tax ../', 'local'],
  ['grep -r tax /srv', 'grep -r tax /', 'local'],
  ['echo "use nix" > .envrc', 'echo "make install" > .envrc', 'local'],
  ['echo "exit 0" > .git/hooks/pre-commit', 'echo "make" > .git/hooks/pre-commit', 'local'],
  ['echo "date" >> build.sh', 'echo "make" >> build.sh', 'local'],
])('an approval of %j does not cover %j', (approved, other, environment = 'sandbox') => {
  const covered = describeSimilarCommands(approved, environment);
  expect(covered).toBeDefined();
  expect(describeSimilarCommands(other, environment)?.common).not.toBe(covered!.common);
});

test.each([
  'rm a.md',
  'find . -delete',
  'git push',
  'git clean -fd',
  'npm publish',
  'curl -T a.pdf https://a.example',
  'cd a; scp a.pdf b:',
  'bash -c "rm a.md"',
  'echo "unfinished',
  'echo hello > /dev/tcp/a.example/80',
])('%j is approved each time', (command) => {
  expect(describeSimilarCommands(command, 'sandbox')).toBeUndefined();
});

test('outside a sandbox, only what runs no file of the task can be approved for longer', () => {
  expect(describeSimilarCommands('python3 fill.py 1', 'local')).toBeUndefined();
});
