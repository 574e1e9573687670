// Takes the pictures of the README and the guide from the built application: `npm run pictures`
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { json } from 'node:stream/consumers';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { Person } from '../e2e/person.ts';
import { TaskFiles } from '../e2e/task-files.ts';

const folder = path.resolve(import.meta.dirname, '../docs');

const report = `# Sales rose by 10 % in the second quarter

Revenue reached **€643,000**, €57,000 more than in the first quarter. Most of the growth came from online orders, which now need two more people.

## Online orders grew by more than half

| Region | Q1 (k€) | Q2 (k€) | Change |
|---|--:|--:|--:|
| North | 190 | 206 | +8 % |
| South | 138 | 146 | +6 % |
| West | 181 | 170 | −6 % |
| Online | 77 | 121 | +57 % |

\`\`\`chart
{"type": "column", "title": "Revenue in k€", "categories": ["North", "South", "West", "Online"], "series": [{"name": "Q1", "values": [190, 138, 181, 77]}, {"name": "Q2", "values": [206, 146, 170, 121]}]}
\`\`\`

## Next steps

- Jonas finds out why the west has more returns, by 17 July.
- Mira decides on the two hires for online orders, by 24 July.`;

const answer = `The report is ready: one page with a table, a chart and the next steps.

- Sales rose by **10 %** to €643,000.
- Online orders grew by 57 %, while the west lost 6 %.

The notes give no reason for the returns in the west, so I made that the first next step.`;

interface Answer {
  text?: string;
  calls?: { name: string; input: object }[];
}

const person = new Person();
const { device } = person;
const slack = await SlackStandIn.start();
device.variables = { NUVIKWORK_SLACK_ORIGIN: slack.origin };
let answers: Answer[] = [];

/** Speaks Chat Completions. Requests without tools are those for titles and suggestions. */
async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { tools } = (await json(request)) as { tools?: unknown };
  const { text, calls } = (tools ? answers.shift() : undefined) ?? { text: '' };
  const toolCalls = calls?.map(({ name, input }, index) => ({
    index,
    id: `call_${index}`,
    type: 'function',
    function: { name, arguments: JSON.stringify(input) },
  }));
  const send = (choice: object): boolean =>
    response.write(`data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`);
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  send({ delta: { role: 'assistant', content: text, tool_calls: toolCalls } });
  send({ delta: {}, finish_reason: calls ? 'tool_calls' : 'stop' });
  response.end('data: [DONE]\n\n');
}

const model = createServer((request, response) => void answerRequest(request, response));

async function connectModel(): Promise<void> {
  await once(model.listen(0, '127.0.0.1'), 'listening');
  await device.rpc.customModels.save.mutate({
    address: `http://127.0.0.1:${(model.address() as AddressInfo).port}/v1`,
    apiKey: 'key',
    format: 'openai',
    model: 'office',
    contextWindow: 200_000,
    isVl: false,
    isReasoning: false,
  });
}

async function take(name: string): Promise<void> {
  await person.page.mouse.move(0, 0);
  // Notices and fading parts have gone by then.
  await person.page.waitForTimeout(6000);
  await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
}

async function showReport(): Promise<void> {
  for (const words of [
    'Invitation to the summer party',
    'Compare three printer offers',
    'Travel costs in May',
  ]) {
    answers = [{ text: `${words}: it is ready.` }];
    await person.startTask(words);
    await person.sees(`${words}: it is ready.`);
  }
  const sheets = ['sales-q1.csv', 'sales-q2.csv'].map((name) => path.join(device.home, name));
  for (const sheet of sheets) writeFileSync(sheet, 'region,revenue\nNorth,190\n');
  const program = path.resolve('dist/skills/docx/scripts/docx.mjs');
  const options = '--header "Sales · Second quarter 2026"';
  const command = `node ${program} create "Second quarter.docx" ${options} <<'END'\n${report}\nEND`;
  answers = [
    { calls: sheets.map((sheet) => ({ name: 'Read', input: { file_path: sheet } })) },
    { calls: [{ name: 'Bash', input: { command, description: 'Create the Word report' } }] },
    { text: answer },
  ];
  await person.startTask('Second quarter report for the board');
  const last = person.page.getByText(/^The notes give no reason/);
  const approve = person.button(/^Approve/).first();
  for (;;) {
    await approve.or(last).first().waitFor();
    if (await last.isVisible()) break;
    await approve.click({ timeout: 2000 }).catch(() => {});
  }
  const files = person.page.getByRole('list', { name: 'Files', exact: true });
  await files.getByRole('button').first().click();
  await new TaskFiles(person).frame.getByText('Next steps').waitFor();
  await take('task');
}

async function showConnectors(): Promise<void> {
  const { mcp } = device.rpc;
  const FOLDER = path.join(device.home, 'Documents');
  mkdirSync(FOLDER, { recursive: true });
  await mcp.installMarketMcpServer.mutate({ serverId: 'filesystem', parameters: { FOLDER } });
  for (const serverId of ['memory', 'playwright']) {
    await mcp.installMarketMcpServer.mutate({ serverId });
  }
  await person.button('Add-ons').click();
  await person.page.getByLabel('Kind of add-on').getByText('Connectors', { exact: true }).click();
  await person.page.getByRole('tab', { name: /^Installed/ }).click();
  await person.page
    .getByText(/^Connected · /)
    .nth(2)
    .waitFor();
  await take('connectors');
}

async function showChatApps(): Promise<void> {
  await person.openSettings('Chat apps');
  const { botToken, appToken } = slack;
  const settings = { enabled: true, botToken, appToken } as const;
  await device.rpc.channels.saveSlackConfig.mutate({ ...settings, accessPolicy: 'pairing' });
  while (slack.connections === 0) await person.page.waitForTimeout(100);
  await slack.say('bob', 'Who has booked the big room on Thursday?');
  await person.button('Approve bob').waitFor();
  await take('chat-apps');
}

try {
  await device.startServices({ hasTestAccounts: true });
  await device.startApplication();
  await device.signIn('robin');
  await person.page.setViewportSize({ width: 1280, height: 800 });
  await connectModel();
  await showReport();
  await showConnectors();
  await showChatApps();
} finally {
  await device.dispose();
  await slack.close();
}
process.exit();
