import { expect, it } from 'vitest';
import { createTestChat } from '../test/test-chat.ts';

it('sends a declared skill under its runtime name, and fails a turn that mentions another', async () => {
  const chat = await createTestChat();
  chat.extensions.policies.register((policy) => ({ ...policy, skills: ['docx'] }));
  const mention = async (text: string, literal?: true) => {
    await chat.submit(text, {
      userMessageParts: [{ type: 'text', text, ...(literal && { literal }) }],
    });
    await chat.idle();
    return chat.messages().at(-1)?.metadata.taskStatus;
  };
  expect(await mention('Use @[skill:host:docx]')).toBe('completed');
  expect(chat.lastModelRequest()).toContain('Use @[skill:docx]');
  expect(await mention('Typed @[skill:pdf]', true)).toBe('completed');
  expect(await mention('Forbidden @[skill:pdf]')).toBe('failed');
  expect(chat.lastModelRequest()).not.toContain('Forbidden');
});
