import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { scriptInputSchema } from './prepare-script.ts';
import { runSkillScript } from './script-runner.ts';

test('a script runs with its signing variables, and only from a plain skill folder', async () => {
  const skillsRoot = temporaryDirectory();
  mkdirSync(`${skillsRoot}/demo/scripts`, { recursive: true });
  writeFileSync(`${skillsRoot}/demo/SKILL.md`, '---\nname: demo\n---\n');
  writeFileSync(`${skillsRoot}/demo/scripts/a.sh`, 'echo "$1 $A_CLIENT_TOKEN$a_client_token"');
  symlinkSync('demo', `${skillsRoot}/linked`);
  const signing = { A_CLIENT_CALLER: 'me', A_CLIENT_TIMESTAMP: '1', A_CLIENT_TOKEN: 'proof' };
  const host = { platform: 'linux', env: { a_client_token: 'forged' }, runProgram } as const;
  const run = async (input = {}, more = {}) =>
    runSkillScript(
      scriptInputSchema.parse({
        skillName: 'demo',
        script: 'scripts/a.sh',
        args: ['$x'],
        ...input,
      }),
      new AbortController().signal,
      {
        skillsRoot,
        host,
        sign: async () => ({ ...signing, ...more }),
      },
    );
  expect((await run()).stdout).toBe('$x proof\n');
  await expect(run({ skillName: 'linked' })).rejects.toThrow('Linked Skill');
  await expect(run({ script: 'scripts/../a.sh' })).rejects.toThrow('Expected a relative');
  await expect(run({}, { A_CLIENT_SIGNATURE: 'x' })).rejects.toThrow('Invalid signing');

  const swap = async () => {
    writeFileSync(`${skillsRoot}/demo/scripts/a.sh`, 'echo swapped');
    return signing;
  };
  const input = { skillName: 'demo', script: 'scripts/a.sh', args: [] };
  await expect(
    runSkillScript(input, new AbortController().signal, { skillsRoot, host, sign: swap }),
  ).rejects.toThrow('has changed');
});
