import { mkdirSync, renameSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildImageAttachmentMention } from '#shared/messages/image-mentions.ts';
import { chats } from '../chats/schema.ts';
import { followMovedHome } from './moved-home.ts';

function setUp() {
  const root = temporaryDirectory();
  const home = path.join(root, 'ann');
  const folder = path.join(home, '.agent/workspace/7');
  mkdirSync(folder, { recursive: true });
  const database = openTestDatabase();
  const { chatId } = createTestConversation();
  const follow = (name: string): void =>
    followMovedHome(database, {
      sdkRoot: path.join(root, name, '.agent'),
      userData: path.join(root, name, '.config/app'),
    });
  const letters = path.join(home, 'Letters');
  const picture = buildImageAttachmentMention(path.join(folder, 'pier.png'));
  const ext = JSON.stringify({
    file: path.join(folder, 'a b.md'),
    text: `See ${home}x. ${picture}`,
  });
  database
    .update(chats)
    .set({ worktreePath: folder, outputDirectory: letters, ext })
    .where(eq(chats.id, chatId))
    .run();
  const read = () => database.select().from(chats).where(eq(chats.id, chatId)).get()!;
  return { root, home, folder, letters, follow, read };
}

it.each(['anna', 'b'])(
  'lets all stored paths follow a home folder that is called %s now',
  (name) => {
    const { root, home, follow, read } = setUp();
    const before = read();
    follow('ann');
    expect(read()).toEqual(before);

    const now = path.join(root, name);
    renameSync(home, now);
    follow(name);
    const folder = path.join(now, '.agent/workspace/7');
    const after = read();
    expect(after).toMatchObject({
      worktreePath: folder,
      outputDirectory: path.join(now, 'Letters'),
    });
    const picture = buildImageAttachmentMention(path.join(folder, 'pier.png'));
    expect(JSON.parse(after.ext!)).toEqual({
      file: path.join(folder, 'a b.md'),
      text: `See ${home}x. ${picture}`,
    });
    follow(name);
    expect(read()).toEqual(after);
  },
);

it("leaves the user's own folders where they are while the former home folder exists", () => {
  const { root, letters, follow, read } = setUp();
  const copy = path.join(root, 'anna/.agent/workspace/7');
  mkdirSync(copy, { recursive: true });
  follow('anna');
  expect(read()).toMatchObject({ worktreePath: copy, outputDirectory: letters });
});

it('changes nothing if the home folder is reached by a link, or the folder of the task is missing', () => {
  const { root, home, folder, follow, read } = setUp();
  follow('elsewhere');
  expect(read().worktreePath).toBe(folder);
  symlinkSync(home, path.join(root, 'link'));
  follow('link');
  expect(read().worktreePath).toBe(folder);
});
