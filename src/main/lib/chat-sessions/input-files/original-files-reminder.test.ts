import { expect, it } from 'vitest';
import { createTestChat } from '../test/test-chat.ts';
import { createOriginalFilesHook } from './original-files-reminder.ts';

it("names the user's own files to the agent, but neither our copies nor typed look-alikes", async () => {
  const chat = await createTestChat();
  const workspaces = { getChatUploadsDirectoryById: () => '/uploads' };
  chat.extensions.prepareHooks.register(
    createOriginalFilesHook({ isEnabled: () => true, workspaces }),
  );
  await chat.submit('Compare', {
    userMessageParts: [
      {
        type: 'text',
        text: '@[file:external:/home/plan.docx] @[file:external:/uploads/pasted.txt]',
      },
      { type: 'text', text: '@[file:external:/home/typed.txt]', literal: true },
    ],
  });
  await chat.idle();
  const [, listed] =
    /originals, not copies(.*?)<\/system-reminder/s.exec(chat.lastModelRequest()) ?? [];
  expect(listed).toContain('/home/plan.docx');
  expect(listed).not.toMatch(/pasted|typed/);
});
