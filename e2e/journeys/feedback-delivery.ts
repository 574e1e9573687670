import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { exitCode } from '../device.ts';
import { meetPerson } from '../meet-person.ts';

const { device } = meetPerson();

it('delivers feedback once that was written without a connection, though the application is killed twice', async () => {
  const arrivals: { key: unknown; body: Buffer }[] = [];
  const port = await startServer((request, response) => {
    const pieces: Buffer[] = [];
    request.on('data', (piece: Buffer) => pieces.push(piece));
    request.on('end', () => {
      arrivals.push({ key: request.headers['idempotency-key'], body: Buffer.concat(pieces) });
      response.writeHead(201).end();
    });
  });
  const settings = path.join(device.home, '.zevudazevud');
  mkdirSync(settings, { recursive: true });
  writeFileSync(
    path.join(settings, '.env'),
    `NUVIKWORK_FEEDBACK_URL=http://127.0.0.1:${port}/feedback\n`,
  );
  const { auth } = device.rpc;
  const killApplication = async (): Promise<void> => {
    device.application.kill('SIGKILL');
    await exitCode(device.application);
  };
  const { accountKey } = await auth.feedbackDeliveryContext.query({});
  const { packageId, fileCount } = await auth.feedbackPackageCreate.mutate({});
  expect(fileCount).toBeGreaterThan(0);
  const screenshot = await device.page.evaluate(() => window.desktopApi!.captureScreenshot!());
  expect(screenshot).toMatch(/^data:image\/png;base64,/);

  device.services.kill('SIGKILL');
  await exitCode(device.services);
  const description = 'The list of tasks is empty';
  const screenshots = [screenshot!];
  const submitted = await auth.feedbackSubmit.mutate({
    accountKey,
    description,
    packageId,
    screenshots,
  });
  expect(submitted).toMatchObject({ success: true, state: 'waiting-network' });
  await killApplication();
  await device.startApplication();
  expect(await auth.feedbackDeliveries.query()).toMatchObject([{ description }]);
  await killApplication();

  await device.startServices();
  await device.startApplication();
  await expect
    .poll(async () => (await auth.feedbackDeliveries.query()).map(({ state }) => state))
    .toEqual(['completed']);
  expect(arrivals.map(({ key }) => key)).toEqual([submitted.requestId]);
  const [{ body }] = arrivals as [(typeof arrivals)[0]];
  for (const part of [description, 'filename="diagnose.zip"', 'filename="image-0.png"']) {
    expect(body.includes(part)).toBe(true);
  }
});
