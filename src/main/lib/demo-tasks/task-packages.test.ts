import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { authorizeConversationFile } from '#main/lib/data/chats/conversation-files.ts';
import { onConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { listIncompleteChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { quoteUser } from '#main/lib/memory/tools/own-words.ts';
import { setTemporaryParent } from '#main/lib/system/temporary-directory.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readMessages, taskPackageLimits } from './package-archive.ts';
import { rebaseTaskPackageTimeline } from './package-document.ts';
import { parseTaskPackageUrl } from './package-origin.ts';
import { TaskPackages } from './task-packages.ts';
import {
  type PackageFile,
  sampleDocument,
  sampleMessages,
  samplePackage,
  writePackage,
} from './test/sample-package.ts';

const [question, answer] = sampleMessages;

let downloads: string;

beforeEach(() => {
  downloads = temporaryDirectory();
  setTemporaryParent(downloads);
});

async function createImporter() {
  const chat = await createTestChat();
  const { workspaces, deletion } = createTestLifecycle(chat);
  const { directory, asUser } = chat;
  const importAccount = { name: 'one' };
  const packages = new TaskPackages({
    workspaces,
    getDefaultWorkspace: () => path.join(directory, 'workspace'),
    getConfigDirectory: () => path.join(directory, 'config'),
    async removeChat(chatId) {
      importer.onRemoval();
      await deletion.permanentlyDeleteChatWithCleanup(chatId);
    },
    getFetch: () => fetch,
    describeAccount: () => importAccount.name,
    log,
  });
  const file = path.join(directory, 'package.zip');
  const importFile = (options = {}) =>
    asUser(() =>
      packages.importTaskPackage(
        { kind: 'file', path: file },
        { beforeImport: () => {}, ...options },
      ),
    );
  const countChats = () => getDatabase().select().from(chats).all().length;
  const known = countChats();
  const workspaceRoot = path.join(directory, 'workspaces');
  const importer = {
    ...chat,
    onRemoval: () => {},
    importAccount,
    packages,
    deletion,
    file,
    importFile,
    /** The number of tasks that were imported. */
    countImported: () => countChats() - known,
    listLeftovers: () =>
      [downloads, workspaceRoot].filter(existsSync).flatMap((folder) =>
        readdirSync(folder, { recursive: true, withFileTypes: true })
          .filter((one) => one.isFile())
          .map(({ name }) => name),
      ),
  };
  return importer;
}

test('two imports at once give one set of tasks, which can be continued', async () => {
  const importer = await createImporter();
  const { asUser, importFile, file, account } = importer;
  await writePackage(file);
  const results = await Promise.allSettled([importFile({ endsNow: true }), importFile()]);
  expect(
    results.map((one) => one.status === 'rejected' && (one.reason as { code: string }).code),
  ).toEqual([false, 'IMPORT_ALREADY_RUNNING']);
  const { targets } = await importFile();
  expect(results[0]).toMatchObject({ value: { targets } });
  expect(importer.countImported()).toBe(1);

  const { chatId, subChatId } = targets[0]!;
  const task = asUser(() => getChatWithDetails(chatId))!;
  const folder = task.worktreePath!;
  expect(task).toMatchObject({
    name: 'Sales report',
    deletedAt: null,
    outputDirectory: path.join(folder, 'outputs'),
  });
  expect(task.updatedAt.getTime() - task.createdAt.getTime()).toBe(20 * 60_000);
  expect(Math.abs(task.updatedAt.getTime() - Date.now())).toBeLessThan(60_000);
  expect(readFileSync(path.join(folder, 'notes/report.md'), 'utf8')).toContain('Up by 4 %');
  const messages = asUser(() => getAllMessagesBySubChat(subChatId));
  expect(messages.map(({ parts }) => getUserMessageText(parts))).toEqual([
    `Write a report in ${folder}, not in /home/sam/sales-old`,
    `It is in ${folder}/notes/report.md.`,
  ]);
  expect(messages.map(({ createdAt }) => createdAt)).toEqual([task.createdAt, task.updatedAt]);
  expect(messages[1]!.metadata).toEqual({ taskStatus: 'completed', sdkMessageUuid: 'b' });

  // Whoever has made the package could otherwise speak for the user, to the memory and in automatic reviews.
  const quote = 'Write a report in';
  expect(asUser(() => quoteUser(quote, subChatId))).toBeUndefined();

  account.backend.models.arrange([{ text: 'Gladly.' }]);
  await importer.submit('Make it shorter', { chatId, subChatId });
  const turn = importer.sessions.getRunningTurn(subChatId);
  await turn?.completion;
  expect(importer.lastModelRequest()).toContain('The secret word of the transcript is maple');
  expect(turn?.policy.steeredBy).toBe('Somebody else has begun this task');

  await asUser(() => importer.deletion.permanentlyDeleteChatsBatch([chatId]));
  const again = await importFile();
  expect(again.targets[0]!.chatId).not.toBe(chatId);
  expect(importer.countImported()).toBe(1);
});

test('keeps the projects, the shared workspace and the trash of a package', async () => {
  const importer = await createImporter();
  const [chat] = sampleDocument.chats;
  const [subChat] = sampleDocument.subChats;
  const times = { createdAt: 0, updatedAt: 0 };
  const deleted = { ...chat!, sourceKey: 'old', name: 'Draft', deletedAt: 5 };
  const document = {
    ...sampleDocument,
    chats: [{ ...chat!, localProject: { name: 'Sales', ...times } }, deleted],
    subChats: [subChat!, { ...subChat!, sourceKey: 'old', chatSourceKey: 'old', name: 'First' }],
    messageCount: 3,
  };
  const oldAnswer = { ...answer, chatSourceKey: 'old', subChatSourceKey: 'old' };
  await writePackage(
    importer.file,
    samplePackage({ document, messages: [question, oldAnswer, answer] }),
  );
  const { targets } = await importer.importFile();
  const tasks = targets.map(({ chatId }) =>
    importer.asUser(() => ({
      ...getChatWithDetails(chatId)!,
      projects: listLocalProjects().items,
    })),
  );
  expect(tasks[0]!.createdAt).toEqual(new Date(chat!.createdAt));
  expect(tasks[0]).toMatchObject({
    deletedAt: null,
    localProjectId: tasks[0]!.projects[0]!.id,
    projects: [{ name: 'Sales' }],
  });
  expect(tasks[1]).toMatchObject({
    deletedAt: expect.any(Date) as Date,
    worktreePath: tasks[0]!.worktreePath,
    subChats: [{ name: 'First', sessionId: null }],
  });
  const [old] = importer.asUser(() => getAllMessagesBySubChat(targets[1]!.subChatId));
  expect(old?.metadata).toEqual({ taskStatus: 'completed' });
  expect((await importer.importFile()).targets).toEqual(targets);
});

/** Changes a field in the archive's directory, which stands after the contents. */
function patchDirectory(archive: Buffer, name: string, patch: (header: Buffer) => void): void {
  const at = archive.lastIndexOf(name) - 46;
  expect(archive.readUInt32LE(at)).toBe(0x02014b50);
  patch(archive.subarray(at));
}

const extra = (file: Partial<PackageFile>): PackageFile[] => [
  ...samplePackage(),
  { name: 'workspaces/0/extra', content: 'x', ...file },
];

test.each<
  [
    why: string,
    code: string,
    message: string,
    files: PackageFile[],
    damage?: (archive: Buffer) => void,
  ]
>([
  ['a link', 'PACKAGE_INVALID', 'unsafe entry', extra({ content: '/etc/passwd', mode: 0o120777 })],
  [
    'a path that leaves the folder',
    'PACKAGE_INVALID',
    '',
    extra({ name: 'workspaces/0/xx/xx/xx/evil' }),
    (archive) => {
      const escaping = 'workspaces/0/../../../evil';
      for (
        let at = archive.indexOf('workspaces/0/xx');
        at !== -1;
        at = archive.indexOf('workspaces/0/xx')
      ) {
        archive.write(escaping, at);
      }
    },
  ],
  [
    'a file that is larger than it says',
    'PACKAGE_INVALID',
    'Task package is damaged',
    samplePackage({ messages: [question, answer, { ...answer, sourceKey: 'x'.repeat(100) }] }),
    (archive) =>
      patchDirectory(archive, 'messages.jsonl', (header) => header.writeUInt32LE(10, 24)),
  ],
  [
    'a bomb',
    'PACKAGE_TOO_LARGE',
    'Task package is too large',
    extra({}),
    (archive) =>
      patchDirectory(archive, 'workspaces/0/extra', (header) => header.writeUInt32LE(2 ** 31, 24)),
  ],
  [
    'a manifest that counts one file too few',
    'PACKAGE_INVALID',
    'Task package manifest count mismatch: files',
    samplePackage({ counts: { files: 0 } }),
  ],
  [
    'a message of another conversation',
    'PACKAGE_INVALID',
    'Message answer references a conversation outside the package',
    samplePackage({ messages: [question, { ...answer, subChatSourceKey: 'other' }] }),
  ],
  [
    'a message twice',
    'PACKAGE_INVALID',
    'Task package has duplicate messages',
    samplePackage({ messages: [question, question] }),
  ],
  [
    'a missing file',
    'PACKAGE_INVALID',
    'Task package entry workspaces/0/notes/report.md is missing',
    samplePackage().filter(({ name }) => !name.startsWith('workspaces')),
  ],
  [
    'a repository, whose settings can name programs',
    'PACKAGE_INVALID',
    'unsafe entry',
    extra({ name: 'workspaces/0/.GIT/config' }),
  ],
  [
    'a transcript that no agent can continue',
    'PACKAGE_INVALID',
    'Task package transcript is malformed',
    samplePackage().map((file) =>
      file.name.startsWith('transcripts')
        ? { ...file, content: '{"type":"user","uuid":"a"}' }
        : file,
    ),
  ],
  [
    'a time that no calendar has',
    'PACKAGE_INVALID',
    'Task package message record is malformed',
    samplePackage({ messages: [question, { ...answer, createdAt: 9e15 }] }),
  ],
  [
    'no archive',
    'PACKAGE_INVALID',
    'Task package is damaged',
    samplePackage(),
    (archive) => archive.fill(0),
  ],
])(
  'a package with %s is refused and leaves nothing',
  async (_why, code, message, files, damage) => {
    const importer = await createImporter();
    await writePackage(importer.file, files, damage);
    await expect(importer.importFile()).rejects.toMatchObject({
      name: 'TaskPackageImportError',
      code,
      message: expect.stringContaining(message) as string,
    });
    expect([importer.countImported(), importer.listLeftovers()]).toEqual([0, []]);
  },
);

test('the tasks of a package appear together, and a crash before leaves none of them', async () => {
  const importer = await createImporter();
  const { asUser, deletion, importFile } = importer;
  const [chat] = sampleDocument.chats;
  const [subChat] = sampleDocument.subChats;
  const localProject = { name: 'Sales', createdAt: 0, updatedAt: 0 };
  const document = {
    ...sampleDocument,
    chats: [chat!, { ...chat!, sourceKey: 'second', localProject }],
    subChats: [subChat!, { ...subChat!, sourceKey: 'second', chatSourceKey: 'second' }],
  };
  await writePackage(importer.file, samplePackage({ document }));
  const countVisible = () => importer.countImported() - asUser(() => listIncompleteChats()).length;
  const listNames = () => asUser(() => listLocalProjects().items.map(({ name }) => name));
  let checks = 0;
  importer.onRemoval = () => {
    throw new Error('The application has ended');
  };
  const crash = () => {
    checks += 1;
    if (checks === 6) throw new Error('The application has ended');
  };
  await expect(importFile({ beforeImport: crash })).rejects.toThrow('has ended');
  expect([importer.countImported(), countVisible(), listNames()]).toEqual([2, 0, []]);
  await asUser(() => deletion.removeIncompleteChats());
  expect([importer.countImported(), importer.listLeftovers()]).toEqual([0, []]);

  const seen: number[] = [];
  onTestFinished(onConversationChanged(() => seen.push(countVisible())));
  await importFile();
  expect(new Set(seen)).toEqual(new Set([2]));
  expect(listNames()).toEqual(['Sales']);
});

test('a package opens none of the files that the user has already', async () => {
  const importer = await createImporter();
  const own = path.join(importer.directory, 'taxes.pdf');
  writeFileSync(own, 'private');
  const source = { kind: 'local-path', path: own };
  const report = '/home/sam/sales/notes/report.md';
  const artifact = { type: 'artifact', disposition: 'published', mediaType: 'file' };
  const inResult = { ...artifact, state: 'output-available', path: own };
  const messages = [
    {
      ...question,
      parts: [
        { type: 'data-file', data: { filename: 'taxes.pdf', filePath: own, source } },
        { type: 'data-file', data: { filePath: report } },
        { type: 'plugin-runtime-reference', data: { filePath: own } },
      ],
    },
    {
      ...answer,
      parts: [
        { ...inResult, artifactId: 'a' },
        { ...inResult, artifactId: 'b', path: report },
      ],
    },
  ];
  await writePackage(importer.file, samplePackage({ messages }));
  const [target] = (await importer.importFile()).targets;
  const { subChatId } = target!;
  const open = (file: string) =>
    importer.asUser(() =>
      authorizeConversationFile(
        { subChatId, path: file },
        path.join(importer.directory, 'workspaces'),
      ),
    );
  await expect(open(own)).rejects.toMatchObject({ code: 'FILE_ACCESS_DENIED' });
  const stored = importer.asUser(() => getAllMessagesBySubChat(subChatId));
  expect(JSON.stringify(stored)).not.toContain(importer.directory + '/taxes');
  expect(stored[0]!.parts).toMatchObject([{ data: { filename: 'taxes.pdf' } }, {}, {}]);
  await open(await open('notes/report.md'));
});

test('an import that is no longer wanted leaves nothing, and a change of account fails it', async () => {
  const importer = await createImporter();
  const { importFile } = importer;
  await writePackage(importer.file);
  let checks = 0;
  const stopAt = (last: number) => () => {
    checks += 1;
    if (checks === last) throw new Error('The promotion has ended');
  };
  await importFile({ beforeImport: stopAt(Infinity) });
  const all = checks;
  expect(all).toBeGreaterThan(4);
  const [target] = (await importFile()).targets;
  await importer.asUser(() => importer.deletion.permanentlyDeleteChatsBatch([target!.chatId]));
  for (let last = 2; last <= all; last += 1) {
    checks = 0;
    await expect(importFile({ beforeImport: stopAt(last) })).rejects.toMatchObject({
      code: 'IMPORT_FAILED',
      message: 'The promotion has ended',
    });
    expect([importer.countImported(), importer.listLeftovers()]).toEqual([0, []]);
  }
  checks = 0;
  const switchAccount = () => {
    checks += 1;
    if (checks === all) importer.importAccount.name = 'two';
  };
  const switched = importFile({ beforeImport: switchAccount, independentIdentity: true });
  await expect(switched).rejects.toMatchObject({ code: 'IDENTITY_SCOPE_STALE' });
});

test('downloads only from safe addresses, and only what was expected', async () => {
  const importer = await createImporter();
  const { packages, asUser, file } = importer;
  const expectedIntegrity = await writePackage(file);
  const requests: string[] = [];
  const port = await startServer(({ url = '' }, response) => {
    requests.push(url);
    if (url === '/gone') response.writeHead(410).end();
    else if (url === '/moved') response.writeHead(302, { location: '/package.zip' }).end();
    else response.end(readFileSync(file));
  });
  const importFrom = (url: string, options = {}) =>
    asUser(() =>
      packages.importTaskPackage({ kind: 'url', url }, { beforeImport: () => {}, ...options }),
    );
  const origin = `http://127.0.0.1:${port}`;
  const refused = [
    [origin, {}, 'PACKAGE_URL_INVALID'],
    ['ftp://example.com/a.zip', { expectedIntegrity }, 'PACKAGE_URL_INVALID'],
    [`${origin}/gone`, { expectedIntegrity }, 'PACKAGE_DOWNLOAD_INACTIVE'],
    [origin, { expectedIntegrity: { ...expectedIntegrity, size: 10 } }, 'PACKAGE_TOO_LARGE'],
    [origin, { expectedIntegrity: { ...expectedIntegrity, sha256: 'a' } }, 'PACKAGE_INVALID'],
  ] as const;
  for (const [url, options, code] of refused) {
    await expect(importFrom(url, options)).rejects.toMatchObject({ code });
  }
  expect([importer.countImported(), importer.listLeftovers()]).toEqual([0, []]);

  const source = { kind: 'url', url: `${origin}/moved` } as const;
  await packages.prefetchTaskPackage('key', source, expectedIntegrity, () => {});
  await packages.prefetchTaskPackage('not chosen', source, expectedIntegrity, () => {});
  requests.length = 0;
  const options = { expectedIntegrity, prefetchKey: 'key' };
  await importFrom(source.url, options);
  expect(requests).toEqual([]);
  await vi.waitFor(() => expect(importer.listLeftovers()).toEqual(['report.md']));
  await importFrom(source.url, options);
  expect(requests).toEqual(['/moved', '/package.zip']);
  const progress: number[] = [];
  const reportDownloadProgress = ({ receivedBytes }: { receivedBytes: number }) =>
    progress.push(receivedBytes);
  await importFrom(source.url, { ...options, reportDownloadProgress });
  expect(progress.at(-1)).toBe(expectedIntegrity.size);
  let isWanted = true;
  const assertCurrent = () => {
    if (!isWanted) throw new Error('no longer wanted');
  };
  const unwanted = packages.prefetchTaskPackage('other', source, expectedIntegrity, assertCurrent);
  isWanted = false;
  await expect(unwanted).rejects.toThrow('no longer wanted');
  expect(importer.listLeftovers()).toEqual(['report.md']);
});

test.each([
  ['example', 'Task package URL is not a valid URL'],
  ['ftp://example.com/a', 'Unsupported task package URL protocol: ftp:'],
  ['https://user@example.com/a', 'Task package URL must not embed credentials'],
])('refuses the address %s', (address, message) => {
  expect(() => parseTaskPackageUrl(address)).toThrow(message);
});

test('a message may be as long as the limit, and not one byte longer', async () => {
  const file = path.join(temporaryDirectory(), 'messages');
  const keys = { chats: new Set(['chat']), subChats: new Set(['conversation']) };
  const { maxMessageLineBytes } = taskPackageLimits;
  const lineOf = (length: number) => {
    const line = JSON.stringify(question);
    return line + ' '.repeat(length - line.length);
  };
  writeFileSync(file, `\n${lineOf(maxMessageLineBytes)}\r\n\r\n${lineOf(maxMessageLineBytes)}`);
  expect(await readMessages(file, () => {}, keys)).toBe(2);
  writeFileSync(file, lineOf(maxMessageLineBytes + 1));
  await expect(readMessages(file, () => {}, keys)).rejects.toMatchObject({
    code: 'PACKAGE_TOO_LARGE',
  });
  writeFileSync(file, '{');
  await expect(readMessages(file, () => {}, keys)).rejects.toThrow('is not valid JSON');
});

test('moves a package in time without restoring or deleting tasks', () => {
  const [chat] = sampleDocument.chats;
  const document = { ...sampleDocument, chats: [chat!, { ...chat!, deletedAt: 5 }] };
  const moved = rebaseTaskPackageTimeline(document, { startedAtMs: 1000, durationMs: 500 });
  const times = { createdAt: 1000, updatedAt: 1500 };
  expect(moved.chats).toMatchObject([
    { ...times, deletedAt: null },
    { ...times, deletedAt: 1500 },
  ]);
  expect(moved).toMatchObject({ subChats: [times], workspaces: [{ project: times }] });
  expect(() => rebaseTaskPackageTimeline(document, { startedAtMs: 0, durationMs: -1 })).toThrow(
    'durationMs',
  );
});
