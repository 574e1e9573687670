import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import type { Person } from './person.ts';

/** This question is not answered as a stream. */
const suggestion: Answer = {
  status: 200,
  body: JSON.stringify({
    content: [{ type: 'text', text: '{"suggestion":"Make it shorter"}' }],
    stop_reason: 'end_turn',
  }),
};

/** Gives the answers in their order, to tasks in the background too. Returns the requests as they come. */
export async function connectModel(
  { device, page }: Person,
  answers: Answer[],
): Promise<readonly string[]> {
  const requests: string[] = [];
  const answer = ({ text, body }: { text: string; body: Record<string, unknown> }): Answer => {
    if (text.includes('You predict the user')) return suggestion;
    if (body.tools) requests.push(JSON.stringify(body.messages));
    return (body.tools ? answers.shift() : undefined) ?? { text: 'Invitation' };
  };
  const server = await startModelServer(Array.from({ length: 30 }, () => answer));
  mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
  writeFileSync(
    path.join(device.home, '.zevudazevud', '.env'),
    `NUVIKWORK_MODEL_URL=${server.baseUrl}\nNUVIKWORK_MODEL_NAME=served\n`,
  );
  await device.rpc.settings.refreshModels.mutate();
  await page.reload();
  return requests;
}

/** Returns an answer that runs a command. */
export function run(command: string): Answer {
  return { calls: [{ name: 'Bash', input: { command } }] };
}
