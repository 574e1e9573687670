import { expect, it } from 'vitest';
import type { DesktopApi } from '#shared/desktop-api.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { exitCode, launch, startApplication } from './application.ts';

it('connects its page, and no frame in it, with the main process', async () => {
  const { page, quit } = await startApplication(temporaryDirectory());
  const answers = await page.evaluate(async () => {
    const channel = window.shell.channel('rpc');
    const ask = (id: number, type: string, path: string): Promise<unknown> =>
      new Promise((resolve) => {
        channel.listen((reply) => (reply as { id: number }).id === id && resolve(reply));
        channel.post({ id, type, path });
      });
    return [await ask(-1, 'query', 'app.info'), await ask(-2, 'subscription', 'app.services')];
  });
  expect(answers).toMatchObject([
    { id: -1, data: { version: expect.any(String) } },
    { id: -2, data: expect.arrayContaining(['database']) },
  ]);

  const hasDesktopApi = (): string => `${typeof window.desktopApi} ${typeof window.shell}`;
  expect(await page.evaluate(hasDesktopApi)).toBe('object object');
  await page.evaluate(() => {
    document.body.append(Object.assign(document.createElement('iframe'), { src: '/index.html' }));
  });
  await expect.poll(() => page.frames()[1]?.url()).toContain('/index.html');
  await page.frames()[1]!.waitForLoadState();
  expect(await page.frames()[1]!.evaluate(hasDesktopApi)).toBe('undefined undefined');
  expect(await quit()).toBe(0);
});

it('runs once, and later launches hand it their links', async () => {
  const home = temporaryDirectory();
  const { page, quit } = await startApplication(home, ['nuvikwork://settings/keyboard']);
  expect(await exitCode(launch(home, ['nuvikwork://connectors']))).toBe(0);
  const heard = await page.evaluate(async () => {
    const { desktopApi } = window as unknown as { desktopApi: DesktopApi };
    const targets: unknown[] = [];
    desktopApi.onDevizOvevConnectorNavigate((target) => void targets.push(target));
    await desktopApi.notifyDeeplinkRendererReady();
    while (targets.length < 2) await new Promise((resolve) => setTimeout(resolve, 10));
    return targets;
  });
  expect(heard).toEqual([{ settingsTab: 'keyboard' }, { mainView: 'connectors' }]);
  expect(await quit()).toBe(0);
});

it('opens its window where it was', async () => {
  const home = temporaryDirectory();
  const first = await startApplication(home);
  const session = await first.page.context().newCDPSession(first.page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  const bounds = { left: 40, top: 50, width: 700, height: 500 };
  await session.send('Browser.setWindowBounds', { windowId, bounds });
  // The shell looks once a second where its windows are.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(await first.quit()).toBe(0);

  const second = await startApplication(home);
  const again = await second.page.context().newCDPSession(second.page);
  expect((await again.send('Browser.getWindowForTarget')).bounds).toMatchObject(bounds);
  // Nothing is left to do without a window.
  await second.page.close();
  expect(await exitCode(second.process)).toBe(0);
});
