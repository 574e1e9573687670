import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, type TestContext } from 'vitest';
import { addOwnModel } from '#main/lib/agent-engines/test/own-model.ts';
import type { ModelServerOptions } from '#platform/agent-sdk/test/model-server.ts';
import { createEngineChat, redPixel } from './test/engine-chat.ts';

type Script = Parameters<typeof addOwnModel>[2];

async function connect(
  context: TestContext,
  script: Script,
  quirks?: ModelServerOptions,
  harness: 'opencode' | 'codex' = 'opencode',
) {
  const chat = await createEngineChat(harness, context);
  const format = harness === 'codex' ? 'openai_responses' : 'openai';
  const { server, modelKey: targetModeKey } = await addOwnModel(chat, format, script, quirks);
  await chat.asUser(() => chat.routes.switchModel({ subChatId: 'sub-chat', targetModeKey }));
  return { chat, server };
}

describe("OpenCode on the user's own Chat Completions server", { timeout: 120_000 }, () => {
  test.for<ModelServerOptions>([
    {
      rejectedFields: ['max_tokens', 'stream_options', 'reasoning_content'],
      omitsCallIndex: true,
      omitsCallId: true,
      omitsFinishReason: true,
      omitsUsage: true,
    },
    { repeatsCallId: true, reasoningField: 'reasoning', wantsReasoningBack: true },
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

  test('goes on after the output limit, and keeps its summaries to itself', async (context) => {
    const error = "This model's maximum context length is 65536 tokens.";
    // The engine asks for a summary without offering tools.
    const reply = ({ body }: { body: Record<string, unknown> }) =>
      body.tools ? { text: 'The answer.' } : { text: '## Goal: a sum' };
    const { chat, server } = await connect(
      context,
      [
        { text: 'The total', stopReason: 'max_tokens' },
        { text: 'is 42.' },
        { status: 400, error },
        reply,
        reply,
      ],
      { like: 'Mistral' },
    );
    await chat.ask('Add it up');
    expect(chat.lastAnswer().parts).toMatchObject([{ text: 'The total' }, { text: 'is 42.' }]);
    await chat.ask('And now?');
    expect(chat.lastAnswer().parts).toMatchObject([{ text: 'The answer.' }]);
    expect(server.received.at(-1)?.text).toContain('## Goal: a sum');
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

test("Codex waits, goes on and fails on the user's own server like the other engines", async (context) => {
  const { chat } = await connect(
    context,
    [
      { status: 429, error: 'Slow down' },
      { text: 'The total', stopReason: 'max_tokens' },
      { text: 'is 42.' },
      { text: 'Half an', streamError: { type: 'server_error', message: 'CUDA out of memory' } },
    ],
    { client: 'Codex', like: 'llama.cpp' },
    'codex',
  );
  await chat.ask('Add it up');
  expect(chat.lastAnswer().parts).toMatchObject([{ text: 'The total' }, { text: 'is 42.' }]);
  await chat.ask('And now?');
  expect(chat.lastAnswer().parts).toMatchObject([
    { text: 'Half an' },
    { errorKey: 'own-model-failed', errorMessage: 'CUDA out of memory' },
  ]);
}, 60_000);
