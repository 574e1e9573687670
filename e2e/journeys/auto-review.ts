import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

// A user who lets a model approve the agent's steps, and guards them with a hook of their own.

const person = meetPerson();
const { device } = person;

const callTool = (name: string, input: object) => ({ toolCalls: [{ name, input }] });
const bash = (command: string) => callTool('Bash', { command });
const review = (assessment: object) => ({
  match: '# Action to review',
  text: JSON.stringify(assessment),
});
const card = () => person.page.getByRole('alertdialog');

async function readModelRequests(): Promise<string> {
  return JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
}

it('offers automatic review once the sandbox is on', async () => {
  await person.openSettings('Permissions');
  await person.sees('Auto-review needs the sandbox');
  await person.button('Security').click();
  await person.page.getByRole('switch', { name: 'Sandbox' }).click();
  await person.page.getByRole('switch', { name: 'Restrict reading' }).click();
  await person.button('Permissions').click();
  await person.page.getByRole('radio', { name: /^Restricted access/, checked: true }).waitFor();
  await person.page.getByRole('radio', { name: /^Auto-review/ }).click();
  await person.page.getByRole('radio', { name: /^Auto-review/, checked: true }).waitFor();
  expect((await device.rpc.agent.getMode.query()).mode).toBe('auto_review');
  await expectAccessible(person.page, 'permissions');
  await person.page.keyboard.press('Escape');
});

it('makes a report from three files without any approval', async () => {
  await device.control('answers', [
    review({ outcome: 'allow', riskLevel: 'low' }),
    review({ outcome: 'allow', riskLevel: 'low' }),
    bash('for month in jan feb mar; do echo "$month,$((20 + 1))" > $month.csv; done'),
    callTool('Read', { file_path: 'jan.csv' }),
    bash(
      "python3 - <<'EOF'\nprint('Total', sum(int(open(m + '.csv').read()[4:]) for m in ['jan', 'feb', 'mar']))\nEOF",
    ),
    callTool('Write', { file_path: 'report.md', content: '# Quarter' }),
    bash('echo "saved $(wc -c < report.md) bytes"'),
    { text: 'The report is ready' },
  ]);
  await person.startTask('Make a report from the three files');
  await person.sees('The report is ready');
  const requests = await readModelRequests();
  expect(requests).toContain('Total 63');
  expect(requests).toContain('saved 9 bytes');
  // Only what a script does cannot be read from its command.
  expect(requests.match(/# Action to review/g)).toHaveLength(2);
});

it('asks about a risky command and explains it', async () => {
  await device.control('answers', [
    bash('API_TOKEN=plum-4711 chmod -R 777 .'),
    { match: 'Return only the bullet points', text: '- Lets everyone change your files' },
    { text: 'Left as it is' },
  ]);
  await person.say('Open up the folder');
  await card().getByText('Lets everyone change your files').waitFor();
  await expectAccessible(person.page, 'explained approval');
  if (process.env.SCREENSHOTS)
    await person.page.screenshot({ path: path.join(process.env.SCREENSHOTS, 'intent.png') });
  await person.button('Deny').click();
  await person.sees('Left as it is');
  expect(await readModelRequests()).toContain('[interaction.user-rejected]');
});

it('lets the model decide about files outside the task, and asks when it cannot', async () => {
  const file = (name: string): string => path.join(device.home, name);
  const write = (name: string) => callTool('Write', { file_path: file(name), content: name });
  await device.control('answers', [
    ...['copy.md', 'doubtful.md', 'unchecked.md'].map(write),
    review({ outcome: 'allow', riskLevel: 'low' }),
    review({ outcome: 'ask', riskLevel: 'medium', rationale: 'You asked for one copy only.' }),
    { match: '# Action to review', text: 'Looks fine to me!' },
    { text: 'Copied' },
  ]);
  await person.say('Put a copy into my home folder');
  await card().getByText('You asked for one copy only.').waitFor();
  await person.button('Deny').click();
  await card().getByText('could not check this step').waitFor();
  await person.button('Approve').click();
  await person.sees('Copied');
  expect(['copy.md', 'doubtful.md', 'unchecked.md'].map((name) => existsSync(file(name)))).toEqual([
    true,
    false,
    true,
  ]);
  expect(await readModelRequests()).toMatch(/\] user: Put a copy into my home folder/);
});

it("runs the user's hook, and keeps it when its file breaks", async () => {
  const { file } = await device.rpc.permissions.getUserHooks.query();
  const command = 'if grep -q salaries; then echo "Payroll is off limits" >&2; exit 2; fi';
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(
    file,
    JSON.stringify({ hooks: { PreToolUse: [{ matcher: 'Bash', hooks: [{ command }] }] } }),
  );
  await device.control('answers', [bash('cat salaries.csv'), { text: 'Blocked once' }]);
  await person.startTask('Show the payroll');
  await person.sees('Blocked once');
  expect(await readModelRequests()).toContain('Payroll is off limits');

  writeFileSync(file, readFileSync(file, 'utf8').slice(0, -1));
  await device.control('answers', [bash('ls salaries'), { text: 'Blocked twice' }]);
  await person.startTask('List the payroll');
  await person.sees('Blocked twice');
  await person.sees('Your previous hooks stay in force');
  expect(await readModelRequests()).not.toContain('No such file');
});

it("has a task on the user's own model reviewed by that model", async () => {
  const file = path.join(device.home, 'own.md');
  const answer = ({ body }: { body: Record<string, unknown> }) => {
    const request = JSON.stringify(body);
    if (request.includes('# Action to review'))
      return { text: '{"outcome":"allow","riskLevel":"low"}' };
    if (!body.tools || existsSync(file)) return { text: 'Saved by my own model' };
    return { calls: [{ name: 'Write', input: { file_path: file, content: 'Mine' } }] };
  };
  const server = await startModelServer(Array.from({ length: 10 }, () => answer));
  const model = {
    format: 'openai',
    model: 'served',
    contextWindow: 128_000,
    isVl: false,
    isReasoning: false,
  } as const;
  await device.rpc.customModels.save.mutate({ ...model, address: server.baseUrl, apiKey: '' });
  await person.page.reload();
  await person.startTask('Save a note in my home folder');
  await person.page
    .getByRole('list', { name: 'Messages' })
    .getByText('Saved by my own model')
    .waitFor();
  expect(readFileSync(file, 'utf8')).toBe('Mine');
  expect(JSON.stringify(server.received)).toContain('# Action to review');
});
