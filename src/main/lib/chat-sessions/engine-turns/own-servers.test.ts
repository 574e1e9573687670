import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, type TestContext } from 'vitest';
import { addOwnModel } from '#main/lib/agent-engines/test/own-model.ts';
import type { ModelServerOptions } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { createEngineChat, redPixel } from './test/engine-chat.ts';

async function connect(context: TestContext, script: Answer[], quirks?: ModelServerOptions) {
  const chat = await createEngineChat('opencode', context);
  const { server, modelKey: targetModeKey } = await addOwnModel(chat, 'openai', script, quirks);
  await chat.asUser(() => chat.routes.switchModel({ subChatId: 'sub-chat', targetModeKey }));
  return { chat, server };
}

describe("OpenCode on the user's own Chat Completions server", { timeout: 120_000 }, () => {
  test.for<ModelServerOptions>([
    { omitsCallIndex: true, omitsCallId: true, omitsFinishReason: true, omitsUsage: true },
    { repeatsCallId: true, reasoningField: 'reasoning', wantsReasoningBack: true },
    { rejectedFields: ['max_tokens', 'stream_options', 'reasoning_content'] },
  ])('calls tools in spite of %o', async (quirks, context) => {
    const files = { 'a.txt': 'apples', 'b.txt': 'bananas' };
    const calls = Object.keys(files).map((file) => ({
      name: 'nk-builtin_Read',
      input: { file_path: file },
    }));
    const step = { thinking: 'Hm.', calls };
    const { chat, server } = await connect(context, [step, step, { text: 'Fruit.' }], quirks);
    mkdirSync(chat.work, { recursive: true });
    for (const [name, text] of Object.entries(files))
      writeFileSync(path.join(chat.work, name), text);
    await chat.ask('Read');

    const read = { type: 'tool-Read', state: 'output-available' };
    const parts = [{ type: 'tool-Thinking' }, read, read];
    expect(chat.lastAnswer().parts).toMatchObject([...parts, ...parts, { text: 'Fruit.' }]);
    expect(server.received.at(-1)?.text).toMatch(/apples.*bananas/);
  });

  test('reports a cut answer and a refused key as failures of that server', async (context) => {
    const { chat } = await connect(context, [
      { text: 'Half an', endsEarly: true },
      { status: 401, error: 'The key has expired' },
    ]);
    await chat.ask('First');
    expect(chat.lastAnswer().parts).toMatchObject([
      { text: 'Half an' },
      { errorKey: 'own-model-failed', errorMessage: 'The connection ended before the answer did' },
    ]);
    await chat.ask('Second');
    expect(chat.lastAnswer().parts).toMatchObject([{ errorKey: 'own-model-key' }]);
  });

  test('gives a model without vision the path of an image instead of its pixels', async (context) => {
    const { chat, server } = await connect(context, [{ text: 'I cannot see.' }], {
      readsImages: false,
    });
    await chat.submit('Look', {
      userMessageParts: [
        { type: 'text', text: 'Look' },
        { type: 'data-image', data: { base64Data: redPixel } },
      ],
    });
    await chat.idle();
    expect(chat.lastAnswer().parts).toMatchObject([{ text: 'I cannot see.' }]);
    expect(server.received[0]?.text).toMatch(/nuvikwork_media_read.*\.png/);
  });
});
