import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { Person } from './person.ts';

/** Returns a call of one of the product's own tools. */
export function call(name: string, input: object) {
  return { name: `${builtinToolPrefix}nuvikwork_${name}`, input };
}

/** Returns helpers that make the agent call tools in the person's window. */
export function directAgent(person: Person) {
  const { device } = person;
  const arrange = (...answers: object[]) => device.control('answers', answers);

  async function readLastRequest(marker: string): Promise<string> {
    const requests = (await device.control('requests', { path: '/v1/messages' })) as {
      body: unknown;
    }[];
    const bodies = requests.map(({ body }) => JSON.stringify(body));
    return bodies.findLast((body) => body.includes(marker) && body.includes('"tools"')) ?? '';
  }

  /** Has the agent make the calls in the open task, and returns what the model read afterwards. */
  async function letAgentCall(words: string, ...toolCalls: object[]): Promise<string> {
    await arrange({ match: words, toolCalls }, { match: 'tool_result', text: `Done: ${words}` });
    await person.say(words);
    await person.sees(`Done: ${words}`);
    return readLastRequest(words);
  }

  async function startTask(words: string): Promise<void> {
    await arrange({ text: `Ready: ${words}` });
    await person.startTask(words);
    await person.sees(`Ready: ${words}`);
  }

  return { arrange, readLastRequest, letAgentCall, startTask };
}
