// Measures how soon a later turn on a running engine reaches the model. It needs the programs of `test-programs/`.
import { once } from 'node:events';
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createAcpEngineSession } from '#main/lib/agent-engines/acp/acp-engine-adapter.ts';
import { ResidentAcpPool } from '#main/lib/agent-engines/acp/resident-pool.ts';
import { median, report } from './figures.ts';

const packages = path.resolve(import.meta.dirname, '../test-programs/node_modules');
const openCode = path.join(packages, 'opencode-linux-x64/bin/opencode');
const codex = path.join(packages, '@agentclientprotocol/codex-acp/dist/index.js');
const nuvikCode = path.resolve(import.meta.dirname, '../dist/nuvik-code/main.js');
const engines = [
  {
    engineId: 'vudivadaz',
    file: nuvikCode,
    binaryPath: process.execPath,
    args: [nuvikCode],
    apiProtocol: 'openai-chat',
  },
  {
    engineId: 'opencode',
    file: openCode,
    binaryPath: openCode,
    args: ['acp'],
    apiProtocol: 'openai-chat',
  },
  {
    engineId: 'codex',
    file: codex,
    binaryPath: process.execPath,
    args: [codex],
    apiProtocol: 'openai-responses',
  },
] as const;

let reachedAt = 0;
const server = createServer((request, response) => {
  reachedAt = performance.now();
  const answer = request.url?.endsWith('/responses')
    ? { type: 'response.completed', response: { id: 'answer' } }
    : { choices: [{ index: 0, delta: { content: 'Hello' }, finish_reason: 'stop' }] };
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  request.resume().on('end', () => response.end(`data: ${JSON.stringify(answer)}\n\n`));
});
await once(server.listen(0, '127.0.0.1'), 'listening');
const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
const directory = mkdtempSync(path.join(tmpdir(), 'bench-engines-'));

for (const { engineId, file, binaryPath, args, apiProtocol } of engines) {
  if (!existsSync(file)) continue;
  const model = { baseUrl, apiProtocol, apiKey: 'key', modelId: 'bench' };
  const startedAt = performance.now();
  const session = await createAcpEngineSession(
    { engineId, taskId: 'bench', workingDir: directory, model },
    async () => ({ action: 'cancel' }),
    {
      pool: new ResidentAcpPool(),
      agentDataPath: (...segments) => path.join(directory, ...segments),
      kernel: {
        platform: { isWindows: process.platform === 'win32' },
        omittedProcessEnvironmentKeys: [],
        resolveLaunchConfig: () => ({ engineId, binaryPath, args: [...args] }),
        lifecycleObserver: { register: () => async () => {} },
        onDiagnostic() {},
      },
    },
  );
  const timeToModel = async (since = performance.now()): Promise<number> => {
    const { failure } = await session.prompt({ text: 'Hello' });
    if (failure) throw new Error(failure.safeMessage);
    return reachedAt - since;
  };
  const first = await timeToModel(startedAt);
  const later: number[] = [];
  for (let turn = 0; turn < 9; turn++) later.push(await timeToModel());
  await session.close();
  report({
    name: `${engineId}: a later turn reaches the model, median`,
    value: median(later),
    unit: 'ms',
    aim: 100,
    baseline: { name: 'the first turn, with the start', value: first },
  });
}
server.close().closeAllConnections();
rmSync(directory, { recursive: true, force: true });
