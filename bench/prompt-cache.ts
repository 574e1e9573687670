// Measures how much of a long turn's input a prompt cache cannot serve, by replaying the application's requests
// against the cache rules of the Messages API. Sizes are counted in characters.
import { createHash } from 'node:crypto';
import { report } from './figures.ts';
import { finishAnswer, withPerson } from './person.ts';

const stepCount = 60;
/** The API looks for a cached prefix at most this many blocks before a breakpoint. */
const lookBack = 20;

type Block = Record<string, unknown>;

interface Request {
  model: string;
  thinking?: unknown;
  tools?: Block[];
  system?: Block[];
  messages: { role: string; content: Block[] }[];
}

/** Returns the digest and size of the prompt up to each block. */
function listPrefixes({ model, thinking, tools = [], system = [], messages }: Request) {
  // A change of the thinking settings invalidates the cached messages.
  const sent = messages.flatMap(({ role, content }) =>
    content.map((block) => ({ block, context: [role, thinking] })),
  );
  const hash = createHash('sha256').update(model);
  let size = 0;
  return [...[...tools, ...system].map((block) => ({ block, context: [] })), ...sent].map(
    ({ block: { cache_control: mark, ...block }, context }) => {
      const text = JSON.stringify(block);
      size += text.length;
      const digest = hash
        .update(JSON.stringify(context) + text)
        .copy()
        .digest('hex');
      return { digest, size, isBreakpoint: mark !== undefined };
    },
  );
}

function measure(requests: readonly Request[]): { total: number; read: number; last: number } {
  const cache = new Set<string>();
  const sums = { total: 0, read: 0, last: 0 };
  for (const request of requests) {
    const prefixes = listPrefixes(request);
    const reachable = prefixes.filter((_prefix, index) =>
      prefixes.slice(index, index + lookBack).some(({ isBreakpoint }) => isBreakpoint),
    );
    sums.read += reachable.findLast(({ digest }) => cache.has(digest))?.size ?? 0;
    sums.last = prefixes.at(-1)?.size ?? 0;
    sums.total += sums.last;
    for (const { digest, isBreakpoint } of prefixes) if (isBreakpoint) cache.add(digest);
  }
  return sums;
}

function callOf(step: number): { name: string; input: object } {
  const todos = [{ content: `Part ${step}`, activeForm: 'Working', status: 'in_progress' }];
  const content = `Line of part ${step}\n`.repeat(60);
  return [
    { name: 'TodoWrite', input: { todos } },
    { name: 'Write', input: { file_path: `part-${step}.txt`, content } },
    { name: 'Read', input: { file_path: `part-${step - 1}.txt` } },
    { name: 'Bash', input: { command: `seq ${step} 500` } },
  ][step % 4]!;
}

await withPerson(async (person) => {
  const { device, page } = person;
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  const steps = Array.from({ length: stepCount }, (_, step) => ({ toolCalls: [callOf(step)] }));
  await device.control('answers', [...steps, { text: 'All parts are written.' }]);
  await person.startTask('Write the long report');
  await page.getByText('All parts are written.').first().waitFor({ timeout: 180_000 });
  await finishAnswer(person);

  const sent = (await device.control('requests', { path: '/v1/messages' })) as { body: Request }[];
  const requests = sent
    .map(({ body }) => body)
    .filter((body) => body.tools && JSON.stringify(body.messages).includes('the long report'));
  if (requests.length !== stepCount + 1) throw new Error(`Saw ${requests.length} requests`);
  const { total, read, last } = measure(requests);
  report({
    name: `Input not from the prompt cache, turn of ${stepCount} steps`,
    value: 100 * (1 - read / total),
    unit: '%',
    baseline: { name: 'every block is read once', value: (100 * last) / total },
    aim: 5,
  });
});
