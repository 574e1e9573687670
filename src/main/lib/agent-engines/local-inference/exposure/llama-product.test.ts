import { appendFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { OneShot } from '#shared/async/one-shot.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getLocalInferenceProductModelBridge } from '../../model-connections/local-inference.ts';
import { openTestProduct, publishTestModel } from '../test/test-product.ts';
import type { LlamaProduct } from './llama-product.ts';

async function ask(product: LlamaProduct): Promise<unknown> {
  const { url, apiKey } = product.currentReadyEndpoint(product.getModelId())!;
  const headers = { authorization: `Bearer ${apiKey}` };
  const response = await fetch(`${url}/v1/chat/completions`, { method: 'POST', headers });
  return response.json();
}

test('conversations do not wait for a download, and do not end it', async () => {
  const product = await openTestProduct(temporaryDirectory());
  await product.setModelSource(await publishTestModel());
  const paused = new OneShot();
  onTestFinished(
    product.onSetupChanged(({ state }) => {
      if (state?.phase === 'preparing_artifacts')
        void product.control('pause').then(() => paused.resolve());
    }),
  );
  const running = product.run();
  const start = () => product.restoreInstalledRuntime(() => {}, { allowRetry: false });
  expect(await start()).toEqual({ phase: 'paused' });
  await paused.promise;
  expect(await start()).toEqual({ phase: 'paused' });
  await product.stop();
  expect(product.getRuntimeSnapshot()).toEqual({ phase: 'paused' });
  await product.cancel();
  expect(await running).toBe(false);
});

test('removes an installation whose source can no longer be read', async () => {
  const dataDirectory = temporaryDirectory();
  const product = await openTestProduct(dataDirectory);
  await product.setModelSource(await publishTestModel());
  expect(await product.run()).toBe(true);
  await product.dispose();
  writeFileSync(path.join(dataDirectory, 'model-source.json'), '{');
  const next = await openTestProduct(dataDirectory);
  expect(next.getSetup()).toMatchObject({ source: null, hasFiles: true });
  expect(await next.control('uninstall')).toBe(true);
  expect(next.getSetup()).toMatchObject({ hasFiles: false, isInstalled: false });
  await next.setModelSource(await publishTestModel());
  expect(next.getSetup().source).toMatchObject({ modelName: 'Small-Model' });
});

test('downloads, checks, starts and stops the model that the user names', async () => {
  const dataDirectory = temporaryDirectory();
  const product = await openTestProduct(dataDirectory);
  expect(product.getSetup()).toMatchObject({ source: null, isInstalled: false, state: null });
  expect(product.getRuntimeSnapshot()).toEqual({ phase: 'unavailable' });
  await expect(product.setModelSource('/missing')).rejects.toMatchObject({
    code: 'LOCAL_MODEL_SOURCE_INVALID',
  });
  await product.setModelSource(await publishTestModel());
  expect(await product.control('inspect')).toBe(true);
  expect(getLocalInferenceProductModelBridge()).toBeUndefined();

  expect(await product.run()).toBe(true);
  expect(product.getSetup()).toMatchObject({
    source: { modelName: 'Small-Model' },
    isInstalled: true,
    state: { phase: 'ready', progress: 100, artifactDisposition: 'prepared' },
  });
  const choices = [{ message: { content: 'Hello' } }];
  expect(await ask(product)).toMatchObject({ choices });
  const bridge = getLocalInferenceProductModelBridge()!;
  expect(bridge.getModelDescriptor()).toMatchObject({ displayName: 'Small-Model', ready: true });
  await product.dispose();
  expect(product.currentReadyEndpoint(product.getModelId())).toBeUndefined();

  const next = await openTestProduct(dataDirectory);
  expect(getLocalInferenceProductModelBridge()?.getModelDescriptor()).toMatchObject({
    ready: false,
  });
  const restore = () => next.restoreInstalledRuntime(() => {}, { allowRetry: false });
  expect(await restore()).toEqual({ phase: 'ready' });
  expect(await ask(next)).toMatchObject({ choices });
  await next.stop();

  appendFileSync(path.join(dataDirectory, 'installed/runtime/llama-server.exe'), '#');
  expect(await restore()).toEqual({ phase: 'awaiting_confirmation' });
  expect(await next.run()).toBe(true);
  expect(await next.control('uninstall')).toBe(true);
  expect(next.getSetup().isInstalled).toBe(false);
  expect(getLocalInferenceProductModelBridge()).toBeUndefined();
});
