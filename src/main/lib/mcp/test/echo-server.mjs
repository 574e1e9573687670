// A small MCP server on standard input and output that can also misbehave.
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const [, , mode, ownDescription] = process.argv;
const description = mode === 'versatile' ? 'A wordy description. '.repeat(20) : ownDescription;
const tool = (name) => ({
  name,
  description,
  inputSchema: { type: 'object' },
  ...(name === 'added' && { outputSchema: { type: 'object', required: ['missing'] } }),
});
const text = (value) => ({ content: [{ type: 'text', text: value }] });
const send = (message) =>
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`);

// This mode ignores SIGTERM and starts a child process.
if (mode === 'stubborn') {
  process.on('SIGTERM', () => {});
  setInterval(() => {}, 1000);
}
const child = mode === 'stubborn' ? spawn('sleep', ['600'], { stdio: 'ignore' }) : undefined;

const calls = {
  echo: ({ text: said }) => text(`You said: ${said}`),
  environment: () => text(Object.keys(process.env).toSorted().join(' ')),
  processes: () => text(`${process.pid} ${child?.pid}`),
  crash() {
    console.error('Out of paper');
    process.exit(3);
  },
  hang: () => new Promise(() => {}),
  flood() {
    const noise = `${JSON.stringify({ jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', data: 'x' } })}\n`;
    const more = () => {
      while (process.stdout.write(noise.repeat(1000)));
      process.stdout.once('drain', more);
    };
    more();
  },
};

if (mode === 'writer') {
  calls.measure = ({ text: said }) => text(`${said.length} characters`);
  calls.save = () => {
    writeFileSync('page 1.txt', 'Saved text');
    writeFileSync('shot.png', '');
    return text('Saved [the page](./page 1.txt) and shot.png. See also missing.txt.');
  };
}

if (mode === 'lister') {
  calls.list = ({ count }) => ({
    ...text('Many'),
    structuredContent: { values: Array.from({ length: count }, () => ({})) },
  });
}

if (mode === 'changing') {
  calls.change = () => {
    calls.added = () => text('Added');
    send({ method: 'notifications/tools/list_changed' });
    return text('Changed');
  };
}

if (mode === 'patient') {
  let release;
  const released = new Promise((resolve) => (release = resolve));
  calls.hold = () => released;
  calls.release = () => {
    release(text('Held'));
    return text('Released');
  };
}

/** This mode offers many more tools. */
const others = mode === 'versatile' ? Array.from({ length: 50 }, (_, index) => `do_${index}`) : [];

const answers = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    capabilities: { tools: { listChanged: true }, resources: {} },
    serverInfo: { name: 'echo', version: '1' },
  }),
  'tools/list': () => ({ tools: [...Object.keys(calls), ...others].map(tool) }),
  'resources/list': () => ({ resources: [{ name: 'note', uri: 'echo://note' }] }),
  'resources/read': ({ uri }) => ({ contents: [{ uri, text: 'A note' }] }),
  'tools/call': ({ name, arguments: input }) => calls[name](input),
};

if (mode === 'silent') setInterval(() => {}, 1000);
else {
  console.log('Echo server is ready');
  createInterface({ input: process.stdin }).on('line', async (line) => {
    const { id, method, params } = JSON.parse(line);
    const answer = answers[method];
    if (id !== undefined && answer) send({ id, result: await answer(params) });
  });
}
