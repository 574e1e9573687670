import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { ReceivedRequest } from '#services/local-backend/core/call.ts';
import { requireTestProgram } from '#test/programs.ts';
import { killProcess } from './device.ts';
import { meetPerson } from './meet-person.ts';

const person = meetPerson();
const { device } = person;
const patiently = { timeout: 90_000 };

const engines = [
  { engine: 'vudivadaz', bash: 'mcp__nk-builtin__Bash', endpoint: '/v1/messages' },
  {
    engine: 'opencode',
    bash: 'nk-builtin_Bash',
    endpoint: '/v1/messages',
    program: { name: 'opencode', file: 'opencode-linux-x64/bin/opencode' },
  },
  {
    engine: 'codex',
    bash: 'mcp__nk_builtin__Bash',
    endpoint: '/v1/responses',
    program: { name: 'codex-acp', file: '@agentclientprotocol/codex-acp/dist/index.js' },
  },
] as const;

/** Returns the processes whose environment points at an engine's storage, the oldest first. */
function listEngineProcesses(): { pid: number; text: string }[] {
  return device
    .processes()
    .map(({ pid, command }) => ({ pid, text: command + readEnvironment(pid) }))
    .filter(({ text }) => /(?:XDG_DATA_HOME|NUVIK_HOME)=[^\0]*\.harness/.test(text))
    .toSorted((a, b) => a.pid - b.pid);
}

function readEnvironment(pid: number): string {
  try {
    return readFileSync(`/proc/${pid}/environ`, 'utf8');
  } catch {
    return '';
  }
}

async function readGatewayKey(endpoint: string): Promise<string> {
  const requests = (await device.control('requests', { path: endpoint })) as ReceivedRequest[];
  const { authorization, 'x-api-key': key } = requests.at(-1)!.headers;
  return String(key ?? authorization).replace('Bearer ', '');
}

it.for(engines)(
  'keeps the gateway key from $engine, and leaves no process when it or the application is killed',
  { timeout: 240_000 },
  async (given, context) => {
    const { engine, bash, endpoint } = given;
    if ('program' in given) {
      const directory = path.join(device.home, '.local', 'bin');
      mkdirSync(directory, { recursive: true });
      const { name, file } = given.program;
      symlinkSync(requireTestProgram(file, context), path.join(directory, name));
    }
    await device.rpc.engines.choose.mutate({ modelKey: 'standard', engine });
    await device.rpc.settings.setModelPreference.mutate({
      modelLevel: 'standard',
      thinkingLevel: 'off',
    });
    await person.page.reload();
    const call = { match: 'Bash', toolCalls: [{ name: bash, input: { command: 'touch ~/note' } }] };
    await device.control('answers', [call, call]);
    await person.button('New task').click();
    await person.startTask('Write a note');
    await person.button('Approve').waitFor(patiently);

    const key = await readGatewayKey(endpoint);
    const processes = listEngineProcesses();
    expect(key.length).toBeGreaterThan(16);
    expect(processes.filter(({ text }) => text.includes(key))).toEqual([]);
    expect(processes.filter(({ text }) => text.includes('NUVIKWORK_TOKEN'))).toEqual([]);
    expect(spawnSync('grep', ['-rlF', '--', key, device.home]).stdout.toString()).toBe('');

    killProcess(processes[0]!.pid);
    const alert = person.page.getByRole('alert').filter({ hasText: 'The agent program stopped' });
    await alert.waitFor();
    await expect.poll(listEngineProcesses, patiently).toEqual([]);
    expect(await person.button('Approve').count()).toBe(0);

    await alert.getByRole('button').first().click();
    await person.button('Approve').waitFor(patiently);
    device.application.kill('SIGKILL');
    await expect.poll(listEngineProcesses, patiently).toEqual([]);
    // Only the local services are left.
    await expect.poll(() => device.processes().length, patiently).toBe(1);
    await device.startApplication();
  },
);
