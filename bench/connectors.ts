// Measures what connectors cost: the way of a tool call through the gateway, and twenty of them at the start.
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { median, report } from './figures.ts';
import { finishAnswer, withPerson } from './person.ts';

// The application asks the user once a call has been repeated 25 times.
const callCount = 20;
const connectorCount = 20;
const echoProgram = path.resolve('src/main/lib/mcp/test/echo-server.mjs');

/** Returns the median time of a call that goes straight to the connector's program. */
async function measureDirectCall(): Promise<number> {
  const client = new Client({ name: 'bench', version: '1' });
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args: [echoProgram] }),
  );
  const delays: number[] = [];
  for (let call = 0; call < callCount; call++) {
    const start = performance.now();
    await client.callTool({ name: 'echo', arguments: { text: 'plums' } });
    delays.push(performance.now() - start);
  }
  await client.close();
  return median(delays);
}

await withPerson(async (person) => {
  const { device } = person;
  /** Returns the agent's requests. Those for titles and suggestions offer no tools. */
  const readRequests = async () => {
    const requests = await device.control('requests', { path: '/v1/messages' });
    return (requests as { piecesSentAt: number[]; body: { tools?: unknown[] } }[]).filter(
      ({ body, piecesSentAt }) => body.tools && piecesSentAt.length > 0,
    );
  };

  /** Returns the times from the end of each answer that calls the tool to the first piece of the next one. */
  async function measureSteps(name: string, input: object): Promise<number[]> {
    const steps = Array.from({ length: callCount }, () => ({ toolCalls: [{ name, input }] }));
    const text = `Called ${name} ${randomUUID()}`;
    await device.control('answers', [...steps, { text }]);
    const first = (await readRequests()).length;
    await person.startTask(`Call ${name}`);
    await person.sees(text);
    await finishAnswer(person);
    const requests = (await readRequests()).slice(first, first + callCount + 1);
    return requests
      .slice(1)
      .map(({ piecesSentAt }, index) => piecesSentAt[0]! - requests[index]!.piecesSentAt.at(-1)!);
  }

  /** Returns the time from Enter to the model, for the first turn of a new task. */
  async function measureFirstTurn(): Promise<number> {
    const delays: number[] = [];
    for (let task = 0; task < 6; task++) {
      const text = `First answer ${task}`;
      await device.control('answers', [{ text }]);
      const first = (await readRequests()).length;
      const sentAt = Date.now();
      await person.startTask('Hello again');
      await person.sees(text);
      await finishAnswer(person);
      delays.push((await readRequests())[first]!.piecesSentAt[0]! - sentAt);
    }
    return median(delays);
  }

  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  await device.rpc.awareness.updateSettings.mutate({ nudgeEnabled: false });
  const withoutConnectors = await measureFirstTurn();
  const add = (serverName: string, args: string[]) =>
    device.rpc.mcp.createCustomMcpServer.mutate({
      serverName,
      config: { command: process.execPath, args },
    });
  await add('Diary', [echoProgram]);
  const direct = await measureDirectCall();
  const builtin: number[] = [];
  const connector: number[] = [];
  for (let round = 0; round < 3; round++) {
    builtin.push(...(await measureSteps('TodoWrite', { todos: [] })));
    connector.push(...(await measureSteps('mcp__nk-builtin__Diary__echo', { text: 'plums' })));
  }
  report({
    // The steps of a tool without the gateway tell what the rest of a step takes.
    name: 'a connector’s tool: added by the gateway to one call',
    value: median(connector) - median(builtin) - direct,
    unit: 'ms',
    baseline: { name: 'a call straight to its program', value: direct },
    aim: 3,
  });

  await add('Silent', ['-e', 'setInterval(() => {}, 1000)']);
  for (let index = 2; index < connectorCount; index++) await add(`Diary ${index}`, [echoProgram]);
  report({
    name: '20 connectors, one hangs: Enter to the model, new task',
    value: await measureFirstTurn(),
    unit: 'ms',
    baseline: { name: 'without connectors', value: withoutConnectors },
  });
});
