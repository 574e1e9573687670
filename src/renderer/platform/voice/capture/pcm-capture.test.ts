import { expect, it } from 'vitest';
import { startPcmCapture } from './pcm-capture.ts';
import { FakeBrowser } from './test/fake-browser.ts';

async function startCapture() {
  const browser = new FakeBrowser(16_000);
  const heard: number[] = [];
  const failures: string[] = [];
  const starting = startPcmCapture(
    {
      onSamples: (samples) => heard.push(...samples),
      onFailure: ({ code }) => failures.push(code),
    },
    browser,
  );
  const node = await browser.connected;
  node.hear(new Float32Array(128));
  const capture = await starting;
  // The worklet opens in a later step.
  await new Promise((resolve) => setTimeout(resolve, 10));
  return { browser, capture, node, heard, failures };
}

it('passes on every sample, for longer than three minutes', async () => {
  const { browser, capture, node, heard } = await startCapture();
  const second = new Float32Array(16_000).fill(0.25);
  second.set([-1, 1, 0.5, -0.5, 2]);
  node.hear(second);
  for (let count = 0; count < 185; count += 1) {
    node.hear(new Float32Array(16_000));
    await new Promise((resolve) => setTimeout(resolve));
  }
  node.hear(new Float32Array(100).fill(1));
  await capture.stop();
  expect(heard.slice(0, 6)).toEqual([-32_768, 32_767, 16_384, -16_384, 32_767, 8192]);
  expect(heard).toHaveLength(186 * 16_000 + 100);
  expect(heard.at(-1)).toBe(32_767);
  expect(browser.audioContext.state).toBe('closed');
  expect(browser.track.readyState).toBe('ended');
});

it('delivers what was said before the microphone was unplugged', async () => {
  const { browser, node, heard, failures } = await startCapture();
  node.hear(new Float32Array(1000));
  browser.track.unplug();
  await expect.poll(() => failures).toEqual(['MICROPHONE_DISCONNECTED']);
  expect(heard).toHaveLength(1000);
});

it('ends if the browser stops the sound, which the user would not notice', async () => {
  const { browser, failures } = await startCapture();
  browser.audioContext.state = 'suspended';
  browser.audioContext.dispatchEvent(new Event('statechange'));
  await expect.poll(() => failures).toEqual(['MICROPHONE_DISCONNECTED']);
  expect(browser.track.readyState).toBe('ended');
});

it('rejects with the reason, and leaves nothing open', async () => {
  const options = { onSamples: () => {}, onFailure: () => expect.unreachable() };
  const refused = new FakeBrowser(16_000);
  refused.refusal = new DOMException('No device', 'NotFoundError');
  await expect(startPcmCapture(options, refused)).rejects.toMatchObject({ name: 'NotFoundError' });
  const unplugged = new FakeBrowser(16_000);
  void unplugged.connected.then(() => setTimeout(() => unplugged.track.unplug()));
  await expect(startPcmCapture(options, unplugged)).rejects.toThrow('MICROPHONE_DISCONNECTED');
  for (const { audioContext } of [refused, unplugged]) expect(audioContext.state).toBe('closed');
});
