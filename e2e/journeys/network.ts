import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { eventually } from '#test/eventually.ts';
import { startHttpProxy, startSocksProxy } from '#test/proxy-servers.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const password = '密码пароль';

it('runs turns through an HTTP and a SOCKS proxy, and names the step that fails', async (context) => {
  const { device } = person;
  let answerText = 'OK';
  const answer = ({ body }: { body: Record<string, unknown> }) => ({
    text: body.tools ? answerText : 'OK',
  });
  const server = await startModelServer(Array.from({ length: 30 }, () => answer));
  // This address reaches the local machine, but unlike a loopback one it does not bypass a proxy.
  const address = server.baseUrl.replace('127.0.0.1', '0.0.0.0');
  const model = { address, apiKey: 'key', format: 'anthropic', model: 'served' } as const;
  await device.rpc.customModels.save.mutate({
    ...model,
    contextWindow: 200_000,
    isVl: false,
    isReasoning: false,
  });

  const http = await startHttpProxy(password, context);
  const socks = await startSocksProxy(password, context);
  for (const [name, proxy] of Object.entries({ http, socks })) {
    await person.chooseProxy(proxy.url);
    answerText = `This answer came through ${name}.`;
    await person.startTask('Say something');
    await person.sees(answerText);
    await eventually(proxy.readLog).toContain(new URL(address).host);
  }

  const report = person.page.getByRole('region', { name: 'Your model’s server' });
  const failedStep = report.getByRole('listitem').filter({ hasText: 'Failed' });
  await person.chooseProxy(socks.url.replace(password, 'wrong'));
  await person.button('Check connection').click();
  expect(await failedStep.textContent()).toContain('Send a request through the proxy');
  await person.sees('Check its user name and password');
  await expectAccessible(person.page, 'network diagnostics');
  if (process.env.SCREENSHOTS) {
    await person.page.screenshot({ path: `${process.env.SCREENSHOTS}/network-diagnostics.png` });
  }

  await socks.stop();
  await person.button('Check again').click();
  await person.sees('The proxy does not respond');
  expect(await failedStep.textContent()).toContain('Connect to the proxy');
}, 180_000);
