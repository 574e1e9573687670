import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { BrowserFrame } from './frame.ts';
import { BrowserPipe } from './pipe.ts';

interface Command {
  id: number;
  method: string;
  params: { accept?: boolean };
}

/** Attaches to a page whose browser answers every command and reports only the given events. */
async function openFrame() {
  const output = new PassThrough();
  const input = new PassThrough();
  const answers: boolean[] = [];
  const write = (message: object): void => void input.write(`${JSON.stringify(message)}\0`);
  output.on('data', (chunk: Buffer) => {
    for (const text of chunk.toString().split('\0').filter(Boolean)) {
      const { id, method, params } = JSON.parse(text) as Command;
      if (method === 'Page.handleJavaScriptDialog') answers.push(params.accept!);
      write({ id, result: { sessionId: 's', windowId: 1, loaderId: 'l', result: {} } });
    }
  });
  const frame = await BrowserFrame.attach(new BrowserPipe(output, input), 'page');
  const report = async (...events: [method: string, params?: object][]): Promise<void> => {
    for (const [method, params = { frameId: 'page' }] of events)
      write({ method, params, sessionId: 's' });
    await frame.evaluate('0');
  };
  return { frame, answers, report };
}

it('tells its own reload from the user closing the window, even if the previous load ends late', async () => {
  const { frame, answers, report } = await openFrame();
  let closings = 0;
  frame.onCloseRequested(() => closings++);
  const dialog = ['Page.javascriptDialogOpening', { frameId: 'page', type: 'beforeunload' }] as [
    string,
    object,
  ];

  await frame.reload();
  await report(['Page.frameStartedNavigating'], ['Page.frameStoppedLoading'], dialog);
  expect([answers, closings]).toEqual([[true], 0]);

  await frame.reload();
  await report(['Page.frameNavigated', { frame: { id: 'page' } }], dialog);
  await expect.poll(() => closings).toBe(1);
  expect(answers).toEqual([true, false]);
});
