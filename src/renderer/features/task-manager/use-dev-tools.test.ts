import { expect, it } from 'vitest';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { type DevToolsRow, openDevTools } from './use-dev-tools.ts';

type Answer = () => Promise<{ success: boolean }>;

/** Clicks a row's button and returns what was asked, recorded and shown. */
async function click(row: DevToolsRow, answer: Answer, isShown = true) {
  const requests: unknown[] = [];
  const events: unknown[] = [];
  const failures: string[] = [];
  const ask = (request: unknown) => {
    requests.push(request);
    return answer();
  };
  const api = {
    openPageDevTools: { mutate: ask },
    openNodeDevTools: { mutate: ask },
    track: { mutate: async (event: unknown) => void events.push(event) },
  } as unknown as RpcApi['taskManager'];
  const showFailure = (kind: string): void => void failures.push(kind);
  await openDevTools(row, { api, isShown: () => isShown, showFailure });
  return { requests, events, failures };
}

const succeed: Answer = async () => ({ success: true });
const refuse: Answer = async () => ({ success: false });
const fail: Answer = async () => {
  throw new Error('Disconnected');
};

it('asks for the row and records the result', async () => {
  expect(await click({ kind: 'page', pageId: 4, frameId: 'a:b' }, succeed)).toEqual({
    requests: [{ webContentsId: 4, frameId: 'a:b' }],
    events: [{ name: 'page_devtools_clk' }, { name: 'page_devtools_result', result: 'success' }],
    failures: [],
  });
  for (const answer of [refuse, fail]) {
    const { events, failures } = await click({ kind: 'node', workerId: 'w' }, answer);
    expect(events.at(-1)).toEqual({ name: 'node_devtools_result', result: 'failed' });
    expect(failures).toEqual(['node']);
  }
  const afterwards = await click({ kind: 'node' }, fail, false);
  expect(afterwards).toEqual({
    requests: [{}],
    events: [{ name: 'node_devtools_clk' }],
    failures: [],
  });
});

it('names a process by its debugger, with the unit if there is one', async () => {
  const process = { kind: 'node', processDebuggerId: 'd' } as const;
  expect((await click(process, succeed)).requests).toEqual([{ processDebuggerId: 'd' }]);
  const unit = { ...process, executionUnitId: 'u' };
  const request = { processDebuggerId: 'd', executionUnitId: 'u' };
  expect((await click(unit, succeed)).requests).toEqual([request]);
});
