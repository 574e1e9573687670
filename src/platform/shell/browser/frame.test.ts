import { PassThrough } from 'node:stream';
import { expect, it } from 'vitest';
import { BrowserFrame } from './frame.ts';
import { BrowserPipe } from './pipe.ts';

interface Command {
  id: number;
  method: string;
  params: { accept?: boolean };
}

const viewLoaded = {
  method: 'Page.frameNavigated',
  params: { frame: { id: 'view', url: 'http://view.localhost/', loaderId: 'view' } },
  sessionId: 'inner',
};

/** Attaches to a page whose browser answers every command and reports only the given events. */
async function openFrame() {
  const output = new PassThrough();
  const input = new PassThrough();
  const answers: boolean[] = [];
  const write = (...messages: object[]): void =>
    void input.write(messages.map((message) => `${JSON.stringify(message)}\0`).join(''));
  output.on('data', (chunk: Buffer) => {
    for (const text of chunk.toString().split('\0').filter(Boolean)) {
      const { id, method, params } = JSON.parse(text) as Command;
      if (method === 'Page.handleJavaScriptDialog') answers.push(params.accept!);
      const frameTree = { frame: { id: 'view', url: 'about:blank', loaderId: 'empty' } };
      const reply = { sessionId: 's', windowId: 1, loaderId: 'l', result: {}, frameTree };
      const later = method === 'Page.getFrameTree' ? [viewLoaded] : [];
      write({ id, result: reply }, ...later);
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

it('knows what a frame shows, even if the browser answers and reports the document at once', async () => {
  const { frame, report } = await openFrame();
  const left: string[] = [];
  frame.onFrameNavigated(({ previousUrl }) => left.push(previousUrl));
  const targetInfo = { targetId: 'view' };
  await report(['Target.attachedToTarget', { sessionId: 'inner', targetInfo }]);
  await expect.poll(() => frame.listEmbeddedFrames().length).toBe(1);
  await frame.evaluate('0');
  expect(frame.listEmbeddedFrames()[0]!.url).toBe('http://view.localhost/');
  expect(left).toEqual([]);
});
