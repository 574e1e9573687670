// An ACP agent for what the real ones cannot be made to do. The text of a prompt selects its behaviour.
import { spawn } from 'node:child_process';
import { closeSync } from 'node:fs';
import { createInterface } from 'node:readline';

const waiting = new Map();
const received = [];
let sessionCount = 0;

const send = (message) => console.log(JSON.stringify({ jsonrpc: '2.0', ...message }));
const update = (sessionId, fields) =>
  send({ method: 'session/update', params: { sessionId, update: fields } });
const say = (sessionId, text) =>
  update(sessionId, { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } });
const never = () => new Promise(() => setInterval(() => {}, 1000));
const newSession = () => ({ sessionId: `session-${++sessionCount}`, modes: {} });

const behaviours = {
  hang: never,
  async crash(sessionId) {
    const child = spawn('sleep', ['600'], { stdio: 'ignore' });
    say(sessionId, String(child.pid));
    update(sessionId, { sessionUpdate: 'tool_call', toolCallId: 'open', title: 'read' });
    console.error('fatal: token=very-secret');
    process.exit(3);
  },
  'close-output'() {
    closeSync(1);
    return never();
  },
  async ask(sessionId, { method, params }) {
    const response = await new Promise((resolve) => {
      waiting.set('question', resolve);
      send({ id: 'question', method, params: { sessionId, ...params } });
    });
    say(sessionId, JSON.stringify(response.result ?? response.error));
  },
  report: (sessionId) => say(sessionId, received.join(' ')),
};

const methods = {
  initialize() {
    if (process.argv.includes('--crash')) {
      console.error('cannot open the database');
      process.exit(1);
    }
    const parentContext = {
      version: 1,
      profiles: ['bounded-no-tools-v1'],
      maxModelCalls: 1,
      maxToolCorrections: 0,
      inherit: { effectiveModel: true, cacheablePrefix: true, cacheAffinity: true },
      requestAttribution: 'execution-header-v1',
    };
    return {
      protocolVersion: 1,
      agentCapabilities: {
        sessionCapabilities: { close: {}, delete: {}, fork: {} },
        _meta: {
          nuvikwork: { capabilities: { directories: { version: 1 } } },
          'nuvikwork/parentContext': parentContext,
        },
      },
    };
  },
  'session/new': newSession,
  'session/fork': newSession,
  async 'session/prompt'({ sessionId, prompt, _meta: { nuvikwork } }) {
    const [name, ...rest] = prompt.at(-1).text.split(' ');
    await behaviours[name](sessionId, JSON.parse(rest.join(' ') || '{}'));
    const suggestion = { v: 1, sessionId, promptId: nuvikwork.promptId, suggestion: ' Go on ' };
    send({
      method: '_nuvikwork/prompt_suggestion',
      params: { ...suggestion, promptId: 'earlier' },
    });
    send({ method: '_nuvikwork/prompt_suggestion', params: suggestion });
    const snapshot = { version: 1, completedSnapshotRef: 'snapshot' };
    return { stopReason: 'end_turn', _meta: { 'nuvikwork/parentContext': snapshot } };
  },
  '_nuvikwork/directories/add': ({ directories }) => ({ directories }),
  '_nuvikwork/parent_context/run': ({ instruction, snapshotRef }) =>
    instruction === 'hang' ? never() : { text: snapshotRef },
};

async function handle({ id, method, params }) {
  received.push(method);
  if (method === 'session/close' && process.argv.includes('--forgets-sessions')) {
    return send({ id, error: { code: -32_002, message: 'Resource not found' } });
  }
  const result = (await methods[method]?.(params)) ?? {};
  if (id !== undefined) send({ id, result });
}

console.log('A line that is not JSON');
createInterface({ input: process.stdin }).on('line', (line) => {
  const message = JSON.parse(line);
  if (message.method) void handle(message);
  else waiting.get(message.id)(message);
});
