import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readlinkSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getDatabase } from '../db/database.ts';
import { appendMessage } from '../messages/message-writes.ts';
import { localProjects, projects } from '../projects/schema.ts';
import { scheduledTasks } from '../scheduled-tasks/schema.ts';
import { TurnInputRepository } from '../turn-inputs/turn-input-repository.ts';
import { resolveWorkspaceMemberPath } from './authorize-path.ts';
import { ChatWorkspaces } from './chat-workspaces.ts';
import { authorizeConversationFile, removeUnusedUpload } from '../chats/conversation-files.ts';
import { normalizeRecord } from '../chats/file-context.ts';
import { linkResults } from './results-link.ts';
import { isManagedChatWorkspacePath } from './private-workspaces.ts';
import { getTaskFolder, setTaskFolder } from './task-folder.ts';

function createWorkspaces(taskFolder: string | null = null, givenRoot?: string) {
  const home = temporaryDirectory();
  const root = givenRoot ?? path.join(home, 'data/workspace');
  mkdirSync(root, { recursive: true });
  const workspaces = new ChatWorkspaces({
    getRoot: () => root,
    getTaskFolder: () => taskFolder && path.join(home, taskFolder),
    getApplicationData: () => path.join(home, 'data'),
    log,
  });
  return { home, root, workspaces };
}

it('checks every segment of a workspace member path', () => {
  const cases = {
    'notes/plan.md': '/work/notes/plan.md',
    'notes/../a..b': '/work/a..b',
    '': 'empty',
    'a\0b': 'nul-byte',
    '/etc/passwd': 'absolute',
    'C:/x': 'windows-root',
    '\\\\server\\x': 'windows-root',
    'at 9:30': 'colon',
    'notes/..': 'root-itself',
    'notes/../../x': 'escape',
    '.ssh/config': 'sensitive',
    'a/.SSH': 'sensitive',
  };
  for (const [member, expected] of Object.entries(cases)) {
    const found = resolveWorkspaceMemberPath('/work', member);
    expect([member, found.ok ? found.path : found.kind]).toEqual([member, expected]);
  }
  expect(resolveWorkspaceMemberPath('work', '')).toEqual({ ok: false, kind: 'invalid-root' });
});

it('authorises the files of a conversation, but not links that lead outside', async () => {
  openTestDatabase();
  const { home, root, workspaces } = createWorkspaces();
  const work = path.join(home, 'work');
  const extra = path.join(home, 'extra');
  for (const directory of ['work/.ssh', 'extra', 'private']) {
    mkdirSync(path.join(home, directory), { recursive: true });
  }
  for (const file of ['work/a.md', 'work/.ssh/key', 'extra/b.md', 'private/c.md', 'private/d.md']) {
    writeFileSync(path.join(home, file), file);
  }
  symlinkSync(path.join(home, 'private/d.md'), path.join(work, 'link.md'));
  symlinkSync(path.join(work, '.ssh'), path.join(work, 'harmless'));
  // A command can put a link in the place of a folder inside.
  const results = path.join(work, 'results');
  symlinkSync(path.join(home, 'private'), results);
  const folders = [extra, results, path.join(home, 'gone'), 7];
  const additionalDirectories = JSON.stringify(folders);
  const conversation = createTestConversation({ worktreePath: work, additionalDirectories });
  const attached = {
    type: 'data-file' as const,
    data: { filePath: path.join(home, 'private/c.md') },
  };
  const open = async (file: string, owner?: string): Promise<string> => {
    const { subChatId } = conversation;
    try {
      const found = await runWithTestIdentity(
        () => authorizeConversationFile({ subChatId, path: file }, root),
        owner,
      );
      return path.relative(home, found);
    } catch (error) {
      return (error as { code: string }).code;
    }
  };
  const upload = await workspaces.saveUpload(conversation.chatId, {
    name: '../a.png',
    bytes: Buffer.from('png'),
  });
  expect(path.dirname(upload)).toBe(workspaces.getChatUploadsDirectoryById(conversation.chatId));
  expect(await open('a.md')).toBe('work/a.md');
  expect(await open(path.join(extra, 'b.md'))).toBe('extra/b.md');
  expect(await open(upload)).toBe(path.relative(home, upload));
  expect(await open(attached.data.filePath)).toBe('FILE_ACCESS_DENIED');
  runWithTestIdentity(() =>
    appendMessage({ ...conversation, message: { id: 'm', role: 'user', parts: [attached] } }),
  );
  expect(await open(attached.data.filePath)).toBe('private/c.md');
  for (const file of [
    'link.md',
    'results/d.md',
    'harmless/key',
    path.join(work, '.ssh/key'),
    '../extra/b.md',
  ]) {
    expect([file, await open(file)]).toEqual([file, 'FILE_ACCESS_DENIED']);
  }
  expect(await open('missing.md')).toBe('ENOENT');

  const read = (name: string, state: 'output-available' | 'output-error') => ({
    type: 'tool-Read' as const,
    toolName: 'Read',
    toolCallId: name,
    state,
    input: { file_path: path.join(home, 'private', name) },
  });
  writeFileSync(path.join(home, 'private/e.md'), 'Refused');
  const parts = [read('d.md', 'output-available'), read('e.md', 'output-error')];
  runWithTestIdentity(() =>
    appendMessage({ ...conversation, message: { id: 'n', role: 'assistant', parts } }),
  );
  expect(await open(path.join(home, 'private/d.md'))).toBe('private/d.md');
  expect(await open(path.join(home, 'private/e.md'))).toBe('FILE_ACCESS_DENIED');

  // The agent can replace a link in its folder after it was allowed to read through it.
  const linked = {
    ...read('f', 'output-available'),
    input: { file_path: path.join(work, 'link.md') },
  };
  runWithTestIdentity(() =>
    appendMessage({ ...conversation, message: { id: 'o', role: 'assistant', parts: [linked] } }),
  );
  rmSync(path.join(work, 'link.md'));
  symlinkSync(path.join(home, 'private/e.md'), path.join(work, 'link.md'));
  expect(await open('link.md')).toBe('FILE_ACCESS_DENIED');
  expect(await open('a.md', 'stranger')).toBe('IDENTITY_OWNER_MISMATCH');
});

it('distinguishes managed directories from those of the user', () => {
  const cases = {
    chat: true,
    '2026-02-28/chat': true,
    '': false,
    '..': false,
    '../other': false,
    '2026-02-28': false,
    '2026-02-30/chat': false,
    'chat/deeper': false,
    '2026-02-28/chat/deeper': false,
  };
  for (const [place, expected] of Object.entries(cases)) {
    const workspace = path.join('/root', place);
    expect([place, isManagedChatWorkspacePath(workspace, '/root')]).toEqual([place, expected]);
  }
});

describe('task directories', () => {
  it('are removed with the task unless another task or project uses them', async () => {
    openTestDatabase();
    const { home, workspaces } = createWorkspaces();
    const make = () => workspaces.prepareProjectlessTaskDirectory('Site');
    const remove = async (worktreePath: string): Promise<boolean> => {
      const chat = { id: crypto.randomUUID(), worktreePath, outputDirectory: null };
      await workspaces.removePrivateWorkspaceIfUnused(chat);
      return !existsSync(worktreePath);
    };
    const own = await make();
    createTestConversation({ worktreePath: `${own}-sibling` });
    expect(await remove(own)).toBe(true);
    expect(await remove(home)).toBe(false);

    const [shared, inner, listed, project] = await Promise.all([make(), make(), make(), make()]);
    createTestConversation({ owner: 'stranger', worktreePath: shared });
    createTestConversation({ outputDirectory: path.join(inner, 'outputs') });
    createTestConversation({ additionalDirectories: JSON.stringify([listed]) });
    const rootPaths = JSON.stringify([path.join(project, 'site')]);
    getDatabase()
      .insert(localProjects)
      .values({ name: 'Site', icon: 'folder', iconColor: 'blue', rootPaths })
      .run();
    for (const used of [shared, inner, listed, project]) expect(await remove(used)).toBe(false);

    const scheduled = await make();
    const payload = JSON.stringify({ message: 'Update', cwd: scheduled });
    const task = { name: 'Update', schedule: '{}', payload };
    getDatabase().insert(scheduledTasks).values(task).run();
    expect(await remove(scheduled)).toBe(false);

    // Tasks of older versions have no directory of their own.
    const inherited = await make();
    const workspace = { name: 'Site', path: inherited };
    const { id: projectId } = getDatabase().insert(projects).values(workspace).returning().get();
    createTestConversation({ projectId });
    expect(await remove(inherited)).toBe(false);
  });

  it.skipIf(process.platform === 'win32')(
    'are removed with the caches that programs have protected in them',
    async () => {
      openTestDatabase();
      const { home, workspaces } = createWorkspaces();
      const directory = await workspaces.prepareProjectlessTaskDirectory('Site');
      const cache = path.join(directory, 'modules/one');
      mkdirSync(cache, { recursive: true });
      writeFileSync(path.join(cache, 'one.txt'), '1');
      const isRoot = process.getuid?.() === 0;
      if (isRoot) execFileSync('chown', ['-R', '65534', home]);
      chmodSync(cache, 0o500);
      const chat = { id: 'one', worktreePath: directory, outputDirectory: null };
      // The administrator may write everywhere.
      if (isRoot) process.seteuid!(65534);
      try {
        await workspaces.removePrivateWorkspaceIfUnused(chat);
      } finally {
        if (isRoot) process.seteuid!(0);
      }
      expect(existsSync(directory)).toBe(false);
    },
  );

  it.skipIf(process.platform === 'win32')(
    'are removed with folders that lie deeper than any path reaches',
    async () => {
      openTestDatabase();
      const { workspaces } = createWorkspaces();
      const cwd = await workspaces.prepareProjectlessTaskDirectory('Site');
      const nest = 'name=$(printf %0200d 0); for i in $(seq 30); do mkdir $name; cd -P $name; done';
      execFileSync('bash', ['-c', nest], { cwd });
      const chat = { id: 'one', worktreePath: cwd, outputDirectory: null };
      await workspaces.removePrivateWorkspaceIfUnused(chat);
      expect(existsSync(cwd)).toBe(false);
    },
  );

  it('are found in use and give their uploads when a link leads to the data', async () => {
    openTestDatabase();
    const { home, root } = createWorkspaces();
    const link = path.join(home, 'link');
    symlinkSync(root, link);
    const { workspaces } = createWorkspaces(null, link);
    const directory = await workspaces.prepareProjectlessTaskDirectory('Site');
    createTestConversation({ worktreePath: realpathSync(directory) });
    const chat = { id: 'another', worktreePath: directory, outputDirectory: null };
    await workspaces.removePrivateWorkspaceIfUnused(chat);
    expect(existsSync(directory)).toBe(true);

    const { chatId } = createTestConversation();
    const picture = await workspaces.saveUpload(chatId, { name: 'a.png', bytes: Buffer.from('a') });
    const find = () => workspaces.resolveManagedAttachmentSource(picture);
    expect(runWithTestIdentity(find)).toMatchObject({ chatId });
  });

  it('are created in the configured folder if it is usable', async () => {
    const { home, workspaces } = createWorkspaces('Tasks');
    const day = new Date(2026, 2, 1);
    const make = async (request: string): Promise<string> =>
      path.relative(home, await workspaces.prepareProjectlessTaskDirectory(request, day));
    await expect(make('x')).rejects.toMatchObject({
      trpcDetails: { reason: 'TASK_FOLDER_UNAVAILABLE' },
    });
    mkdirSync(path.join(home, 'Tasks'));
    const requests = {
      "Don't forget: the *Q3* report / draft, and much more than a name can hold":
        'Dont-forget-the-Q3-report-draft-and-much',
      'dont forget; the q3 report, draft and much': 'dont-forget-the-q3-report-draft-and-much',
      '../..': 'task',
      '🎉': 'task-2',
      con: 'con-task',
      '请把季度报告发给我，谢谢': '请把季度报告发给我-谢谢',
      ['字'.repeat(50)]: '字'.repeat(40),
    };
    for (const [request, name] of Object.entries(requests)) {
      expect(await make(request)).toBe(path.join('Tasks/2026-03-01', name));
    }

    for (const folder of ['data/inside', 'link']) {
      const { home: other, workspaces: refused } = createWorkspaces(folder);
      mkdirSync(path.join(other, 'data/inside'));
      symlinkSync(other, path.join(other, 'link'));
      await expect(refused.prepareProjectlessTaskDirectory('x')).rejects.toMatchObject({
        code: 'TASK_FOLDER_UNAVAILABLE',
      });
    }
  });
});

it('links the results of the current identity from the documents, and replaces nothing of the user', async () => {
  const home = temporaryDirectory();
  const documents = path.join(home, 'Documents');
  const link = path.join(documents, 'NuvikWork');
  const [first, second] = ['one', 'two'].map((name) => path.join(home, 'data', name, 'workspace'));
  for (const results of [first!, first!, second!]) {
    await linkResults(documents, results);
    expect(readlinkSync(link)).toBe(results);
  }
  rmSync(link);
  symlinkSync(home, link);
  await linkResults(documents, first!);
  expect(readlinkSync(link)).toBe(home);
  rmSync(link);
  mkdirSync(link);
  await linkResults(documents, first!);
  expect(lstatSync(link).isDirectory()).toBe(true);
});

it('puts the tasks of an identity only into the folder that it has chosen itself', async () => {
  openTestDatabase();
  const folder = realpathSync(temporaryDirectory());
  await runWithTestIdentity(() => setTaskFolder(folder), 'office');
  expect(runWithTestIdentity(getTaskFolder, 'office')).toBe(folder);
  expect(runWithTestIdentity(getTaskFolder, 'private')).toBeNull();
});

it('stores attachments with the longest names that file systems allow', async () => {
  openTestDatabase();
  const { workspaces } = createWorkspaces();
  const { chatId } = createTestConversation();
  const upload = { name: `${'关'.repeat(83)}.docx`, bytes: Buffer.from('a') };
  for (const ending of ['关.docx', '关 (2).docx']) {
    const file = await workspaces.saveUpload(chatId, upload);
    expect(file.endsWith(ending) && existsSync(file)).toBe(true);
  }
  const emoji = { ...upload, name: `${'a'.repeat(119)}😀.docx` };
  expect(path.basename(await workspaces.saveUpload(chatId, emoji))).toBe(`${'a'.repeat(119)}.docx`);
});

it('deletes an upload only while no message has it, and never another file', async () => {
  openTestDatabase();
  const { home, workspaces } = createWorkspaces();
  const conversation = createTestConversation();
  const { chatId } = conversation;
  const save = (owner = chatId) =>
    workspaces.saveUpload(owner, { name: 'a.png', bytes: Buffer.from('a') });
  const [removed, sent, queued] = [await save(), await save(), await save()];
  const foreign = await save(createTestConversation().chatId);
  const own = path.join(home, 'own.png');
  writeFileSync(own, 'a');
  const imageOf = (filePath: string) => [{ type: 'data-image' as const, data: { filePath } }];
  await runWithTestIdentity(async () => {
    appendMessage({ ...conversation, message: { id: 'm', role: 'user', parts: imageOf(sent) } });
    const message = { prompt: '', userMessageId: 'q', userMessageParts: imageOf(queued) };
    new TurnInputRepository().submit({
      params: { ...conversation, ...message, cwd: '', mode: 'agent' },
      requestDigest: 'q',
      source: 'desktop',
    });
    for (const file of [removed, sent, queued]) await removeUnusedUpload(chatId, file, workspaces);
    for (const file of [foreign, own, `${path.dirname(sent)}/../../../../own.png`]) {
      const removal = removeUnusedUpload(chatId, file, workspaces);
      await expect(removal).rejects.toThrow('no upload of this conversation');
    }
  });
  const files = [removed, sent, queued, foreign, own];
  expect(files.map((file) => existsSync(file))).toEqual([false, true, true, true, true]);
});

it('trusts the uploads directory only while it is not a link', async () => {
  openTestDatabase();
  const { home, root, workspaces } = createWorkspaces();
  const { chatId } = createTestConversation({ worktreePath: '/work' });
  const filePath = await workspaces.saveUpload(chatId, { name: 'a.png', bytes: Buffer.from('a') });
  const uploads = path.dirname(filePath);
  await runWithTestIdentity(async () => {
    const record = { chatId, outputDirectory: '/work', additionalDirectories: '["/extra",7]' };
    const read = (id: string) => workspaces.resolveReadableChatUploadSource(filePath, id);
    expect(normalizeRecord(record, root).allowedRoots).toEqual(['/work', '/extra', uploads]);
    expect(await read(chatId)).toEqual({ filePath, workspaceRoot: uploads });
    const other = createTestConversation().chatId;
    await expect(read(other)).rejects.toThrow('Managed attachment is outside this conversation');
    expect(() => normalizeRecord({ ...record, chatId: other }, root)).toThrow(
      'no available task directories',
    );

    renameSync(uploads, path.join(home, 'elsewhere'));
    symlinkSync(path.join(home, 'elsewhere'), uploads);
    expect(normalizeRecord(record, root).allowedRoots).toEqual(['/work', '/extra']);
    await expect(read(chatId)).rejects.toMatchObject({
      message: 'Managed attachment directory changed',
      trpcDetails: { reason: 'FILE_ACCESS_DENIED' },
    });
  });
});
