// Stands in for the programs of llama.cpp in tests. Variables of its environment say how it behaves.
import { appendFileSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';

const args = process.argv.slice(2);
const valueOf = (name) => args[args.indexOf(name) + 1];
const { TEST_DEVICES, TEST_PLAN, TEST_ENDING, TEST_LOG } = process.env;

if (TEST_LOG) appendFileSync(TEST_LOG, `${JSON.stringify({ args, environment: process.env })}\n`);
if (TEST_ENDING === 'stays') process.on('SIGTERM', () => {});

if (args.includes('--list-devices')) {
  console.log(`Available devices:\n${TEST_DEVICES ?? '  (none)'}`);
} else if (args.includes('--fit-target')) {
  if (TEST_PLAN === 'never') setInterval(() => {}, 1000);
  else if (TEST_PLAN) console.log(TEST_PLAN);
  else process.exitCode = 1;
} else {
  const key = readFileSync(valueOf('--api-key-file'), 'utf8').trim();
  const answers = {
    '/health': { status: 'ok' },
    '/v1/models': { object: 'list', data: [{ id: valueOf('--alias'), object: 'model' }] },
    '/v1/chat/completions': {
      choices: [
        { index: 0, finish_reason: 'stop', message: { role: 'assistant', content: 'Hello' } },
      ],
      usage: { prompt_tokens: 1, completion_tokens: 1, total_tokens: 2 },
    },
  };
  let isLoading = true;
  const server = createServer((request, response) => {
    const { url, headers } = request;
    const isPublic = ['/health', '/v1/models'].includes(url);
    const send = (status, body) => {
      response.writeHead(status, { 'content-type': 'application/json' });
      response.end(JSON.stringify(body));
    };
    const fail = (code, message) => send(code, { error: { code, message } });
    if (!isPublic && headers.authorization !== `Bearer ${key}`) fail(401, 'Invalid API Key');
    else if (isLoading) fail(503, 'Loading model');
    else if (url === '/v1/chat/completions') {
      void text(request).then((body) => {
        if (body && JSON.parse(body).stream) stream(answers[url], response);
        else send(200, answers[url]);
      });
    } else if (answers[url]) send(200, answers[url]);
    else fail(404, 'File Not Found');
    isLoading = false;
  });
  server.listen(Number(valueOf('--port')), valueOf('--host'), () => {
    console.log(`main: loaded ${valueOf('--model')}`);
    console.error('load_tensors: offloaded 33/33 layers to GPU');
    if (TEST_ENDING !== 'memory') return;
    console.error('ggml_vulkan: Device memory allocation of size 4294967296 failed.');
    process.exit(1);
  });
}

function stream({ choices: [{ message, finish_reason }], usage }, response) {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const parts = [
    { choices: [{ index: 0, delta: message, finish_reason: null }] },
    { choices: [{ index: 0, delta: {}, finish_reason }] },
    { choices: [], usage },
  ];
  for (const part of parts) {
    const chunk = { id: 'chat', object: 'chat.completion.chunk', created: 1, model: 'm', ...part };
    response.write(`data: ${JSON.stringify(chunk)}\n\n`);
  }
  response.end('data: [DONE]\n\n');
}
