import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { describe, expect, it } from 'vitest';
import { ENGINE_MODES } from '#main/lib/agent-engines/availability/engine-modes.ts';
import { surrogatePattern } from '#shared/security/sensitive-checks.ts';
import { requireTestProgram } from '#test/programs.ts';
import { listFilesWith } from './listed-files.ts';
import { meetPerson } from './meet-person.ts';

// A user who relies on the same protections whichever engine runs the task.

const key = 'sk-madeup0123456789abcdefghij';
const engineStart = { timeout: 90_000 };

describe.for([
  { engine: 'opencode', prefix: 'nk-builtin_', program: 'opencode-linux-x64/bin/opencode' },
  {
    engine: 'codex',
    prefix: 'mcp__nk_builtin__',
    program: '@agentclientprotocol/codex-acp/dist/index.js',
  },
  { engine: 'vudivadaz', prefix: 'mcp__nk-builtin__', program: undefined },
] as const)('on $engine', { timeout: 180_000 }, ({ engine, prefix, program }) => {
  const person = meetPerson();
  const { device } = person;
  const callTool = (name: string, input: object) => ({
    toolCalls: [{ name: prefix + name, input }],
  });
  const bash = (command: string) => callTool('Bash', { command });
  const inHome = (name: string): string => path.join(device.home, name);
  const seesAnswer = (text: string) => person.page.getByText(text).first().waitFor(engineStart);
  const readModelRequests = async (): Promise<string> =>
    JSON.stringify(
      await Promise.all(
        ['/v1/messages', '/v1/responses'].map((at) => device.control('requests', { path: at })),
      ),
    );

  /** Returns the engines' files that hold the text. */
  const listEngineFilesWith = (text: string): string[] =>
    listFilesWith(device.home, text).filter((file) => file.includes('.harness'));

  it('keeps a protected key from the engine and the model, and gives it to the tool', async (context) => {
    if (program) {
      mkdirSync(inHome('.local/bin'), { recursive: true });
      symlinkSync(
        requireTestProgram(program, context),
        inHome(`.local/bin/${ENGINE_MODES[engine].binaryName}`),
      );
    }
    await device.rpc.engines.choose.mutate({ modelKey: 'standard', engine });
    // Arranged answers have no signed thinking, which the strict test gateway would demand back.
    await device.rpc.settings.setModelPreference.mutate({
      modelLevel: 'standard',
      thinkingLevel: 'off',
    });
    await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
    await person.page.reload();

    await device.control('answers', [{ match: 'All your tools come from', text: 'Noted' }]);
    await person.startTask(`My key is ${key}`);
    await person.button('Protect and send').click();
    await seesAnswer('Noted');
    const [surrogate] = (await readModelRequests()).match(surrogatePattern)!;
    await device.control('answers', [bash(`echo ${surrogate} | tee ~/key.txt`), { text: 'Used' }]);
    await person.say('Use it');
    // Even with full access, a key goes to a new place only after a question.
    await person.button('Approve').click();
    await person.sees('Used');
    expect(readFileSync(inHome('key.txt'), 'utf8')).toContain(key);
    expect(await readModelRequests()).not.toContain(key);
    expect(listEngineFilesWith(key)).toEqual([]);
  });

  it('shows the model an attached picture and one that a tool has read', async () => {
    const draw = async (name: string, background: string): Promise<string> => {
      const create = { width: 30, height: 20, channels: 3, background } as const;
      writeFileSync(inHome(name), await sharp({ create }).png().toBuffer());
      return readFileSync(inHome(name), 'base64');
    };
    const pictures = [await draw('attached.png', 'red'), await draw('read.png', 'blue')];
    await device.control('answers', [
      callTool('Read', { file_path: inHome('read.png') }),
      { text: 'Red and blue' },
    ]);
    await person.page.locator('input[type=file]').setInputFiles(inHome('attached.png'));
    await person.page.locator('img[src*="local-file"]').waitFor();
    await person.say('Compare the pictures');
    await seesAnswer('Red and blue');
    const requests = await readModelRequests();
    for (const data of pictures) expect(requests).toContain(data);
  });

  it("applies the user's hook, the sandbox and automatic review", async () => {
    const { file } = await device.rpc.permissions.getUserHooks.query();
    const command = 'if grep -q salaries; then echo "Payroll is off limits" >&2; exit 2; fi';
    const hooks = { PreToolUse: [{ matcher: 'Bash', hooks: [{ command }] }] };
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, JSON.stringify({ hooks }));
    await person.openSettings('Security');
    await person.page.getByRole('switch', { name: 'Sandbox' }).click();
    await person.page.getByRole('switch', { name: 'Restrict reading' }).waitFor();
    await person.page.goBack();
    await device.rpc.agent.setMode.mutate({ mode: 'auto_review' });

    const review = (assessment: object) => ({
      match: '# Action to review',
      text: JSON.stringify(assessment),
    });
    await device.control('answers', [
      bash('cat salaries.csv'),
      bash('touch ~/outside.txt'),
      callTool('Write', { file_path: inHome('copy.md'), content: 'Copy' }),
      callTool('Write', { file_path: inHome('doubtful.md'), content: 'Copy' }),
      review({ outcome: 'allow', riskLevel: 'low' }),
      review({ outcome: 'ask', riskLevel: 'medium', rationale: 'You asked for one copy only.' }),
      { text: 'Copied' },
    ]);
    await person.say('Put a copy into my home folder');
    await seesAnswer('You asked for one copy only.');
    await person.button('Deny').click();
    await person.sees('Copied');
    const written = ['outside.txt', 'copy.md', 'doubtful.md'].filter((name) =>
      existsSync(inHome(name)),
    );
    expect(written).toEqual(['copy.md']);
    const requests = await readModelRequests();
    expect(requests).toContain('Payroll is off limits');
    expect(requests).toContain('outside.txt is read-only');
    expect(requests).toMatch(/\] user: Put a copy into my home folder/);
    expect(requests).toMatch(/touch ~\/outside.txt(?:(?!"messages").)*# Action to review/);
  });

  it("deletes the engine's copy of the history with the task", async () => {
    const { records } = await device.rpc.security.listProtections.query({ limit: 1, offset: 0 });
    const { chatId } = (await device.rpc.chats.getSubChat.query({ id: records[0]!.subChatId }))!;
    expect(listEngineFilesWith('My key is')).not.toEqual([]);
    await device.rpc.chats.moveToTrash.mutate({ ids: [chatId] });
    await device.rpc.chats.deletePermanently.mutate({ ids: [chatId] });
    expect(listEngineFilesWith('My key is')).toEqual([]);
  });
});
