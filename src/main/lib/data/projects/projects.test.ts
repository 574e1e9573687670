import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, it, onTestFinished, vi } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { NewProject } from '#shared/sidebar/project-records.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getChatRow } from '../chats/read-chats.ts';
import { getDatabase } from '../db/database.ts';
import { parseGitRemote } from './git-remote.ts';
import { getLegacySidebarProjectId } from './legacy-chat-groups.ts';
import {
  archiveLocalProjectChats,
  createLocalProject,
  getLocalProjectArchiveActionImpact,
  listLocalProjects,
  updateLocalProject,
} from './local-projects.ts';
import { normalizeRootPaths, readProjectFolders } from './project-folders.ts';
import { resetProjectMigration } from './reset-migration.ts';
import { localProjects } from './schema.ts';

const look = { name: 'Taxes', icon: 'folder', iconColor: 'gray' } satisfies Partial<NewProject>;

it('parses a Git remote and removes credentials from its URL', () => {
  const read = (address: string) => {
    const { remoteUrl, provider, owner, repo } = parseGitRemote(address);
    return [remoteUrl, provider, owner, repo];
  };
  const ssh = 'git@gitlab.example.com:team/tools/site.git';
  expect(read(ssh)).toEqual([ssh, 'gitlab', 'team', 'tools/site']);
  expect(read('https://ann:token@git.example.com/team/site')).toEqual([
    'https://git.example.com/team/site',
    null,
    'team',
    'site',
  ]);
  expect(read('/srv/site')).toEqual(['/srv/site', null, null, null]);
  expect(read('')).toEqual([null, null, null, null]);
});

it('reports the branch of a folder and whether it is missing', async () => {
  const folder = temporaryDirectory();
  const git = (...args: string[]) => runProgram('git', args, { cwd: folder });
  await git('init', '--initial-branch', 'drafts');
  await git('remote', 'add', 'origin', 'https://github.com/ann/taxes.git');
  const missing = path.join(folder, 'gone');
  expect(await readProjectFolders([folder, missing])).toMatchObject([
    { path: folder, isMissing: false, branch: 'drafts', provider: 'github', repo: 'taxes' },
    { path: missing, isMissing: true, branch: null, remoteUrl: null },
  ]);
});

it('calls Git only in a repository', async () => {
  const programs = temporaryDirectory();
  writeFileSync(path.join(programs, 'git'), '#!/bin/sh\necho drafts', { mode: 0o755 });
  vi.stubEnv('PATH', programs);
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = temporaryDirectory();
  const inRepository = path.join(temporaryDirectory(), 'letters');
  mkdirSync(inRepository);
  writeFileSync(path.join(inRepository, '../.git'), '');
  const folders = await readProjectFolders([folder, inRepository]);
  expect(folders.map(({ branch }) => branch)).toEqual([null, 'drafts']);
});

it('deduplicates root paths and accepts only absolute ones', () => {
  expect(normalizeRootPaths([' /a/b/ ', '', '/a/./b', '/c'])).toEqual(['/a/b', '/c']);
  expect(() => normalizeRootPaths(['a/b'])).toThrow(
    expect.objectContaining({ code: 'ROOT_PATH_INVALID' }),
  );
  const many = Array.from({ length: 11 }, (_, index) => `/folder-${index}`);
  expect(() => normalizeRootPaths(many)).toThrow(
    expect.objectContaining({ code: 'ROOT_PATH_LIMIT_EXCEEDED' }),
  );
});

it('refuses an edit that is based on an older version of the project', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { id, updatedAt } = createLocalProject({ ...look, rootPaths: [] }).project;
    const edit = { ...look, id, rootPaths: ['/a'], expectedUpdatedAt: updatedAt };
    expect(updateLocalProject({ ...edit, name: 'Taxes 2026' })).toMatchObject({
      name: 'Taxes 2026',
      rootPaths: ['/a'],
    });
    expect(() => updateLocalProject(edit)).toThrow('PROJECT_CHANGED');
  });
});

it('archives the tasks of a project and leaves the others', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { id: localProjectId } = createLocalProject({ ...look, rootPaths: [] }).project;
    const { chatId } = createTestConversation({ localProjectId });
    createTestConversation({ localProjectId, archivedAt: new Date() });
    createTestConversation({ localProjectId, deletedAt: new Date() });
    createTestConversation();
    const countTasks = () => getLocalProjectArchiveActionImpact(localProjectId);
    expect(countTasks()).toEqual({ activeTaskCount: 1, totalAssignedCount: 3 });
    expect(archiveLocalProjectChats(localProjectId)).toEqual({
      archivedChatIds: [chatId],
      count: 1,
    });
    expect(countTasks()).toEqual({ activeTaskCount: 0, totalAssignedCount: 3 });
  });
});

it('removes the projects that were made from groups, and keeps their tasks', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { id } = createLocalProject({ ...look, rootPaths: [] }).project;
    const migratedId = getLegacySidebarProjectId('red');
    getDatabase()
      .update(localProjects)
      .set({ id: migratedId })
      .where(eq(localProjects.id, id))
      .run();
    const own = createLocalProject({ ...look, rootPaths: [] }).project;
    const { chatId } = createTestConversation({ localProjectId: migratedId });
    expect(resetProjectMigration()).toEqual({
      status: 'rolled-back',
      removedProjectCount: 1,
      restoredTaskCount: 1,
    });
    expect(listLocalProjects().items.map((project) => project.id)).toEqual([own.id]);
    expect(getChatRow(chatId)).toMatchObject({ localProjectId: null, deletedAt: null });
    expect(resetProjectMigration().status).toBe('already-reset');
  });
});
