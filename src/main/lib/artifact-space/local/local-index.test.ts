import {
  existsSync,
  readdirSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { createMacTrash } from '#main/lib/host-tools/safe-delete/trash.ts';
import { toConversationFileId } from '#shared/artifact-space/local-ids.ts';
import { compareArtifacts } from '#shared/artifact-space/list-rules.ts';
import { type ListRequestInput, listRequestSchema } from '#shared/artifact-space/records.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { captureLocalArtifactHostContext } from './contexts.ts';
import { ArtifactDeliveryRepository } from './delivery-repository.ts';
import { LocalArtifactIndexRepository } from './index-repository.ts';
import { LocalArtifactIndexService } from './index-service.ts';
import { inspectLocalArtifactFile } from './inspect-file.ts';
import { LocalArtifacts } from './local-artifacts.ts';
import { ArtifactLocalFiles } from './local-files.ts';

const isSecret = async (file: string) => file.endsWith('.env');
const authorizeAll = async (file: ConversationFile) => file.path;

function setUp(authorize = authorizeAll) {
  openTestDatabase();
  const folder = realpathSync(temporaryDirectory());
  const capture = () => captureLocalArtifactHostContext('standard', () => 'stamp');
  const repository = new LocalArtifactIndexRepository(getDatabase);
  const deliveries = new ArtifactDeliveryRepository();
  const index = new LocalArtifactIndexService({
    repository,
    deliveries,
    isSecret,
  });
  const local = new LocalArtifacts({
    capture,
    index,
    repository,
    deliveries,
    authorize,
    moveToTrash: createMacTrash(path.join(folder, 'trash')),
  });
  const localFiles = new ArtifactLocalFiles({ capture, deliveries, authorize, isSecret });
  const addTask = (
    id: string,
    names: string[],
    kinds = ['created'],
    disposition: 'unknown' | 'published' = 'unknown',
  ): void => {
    createChatAggregate({
      chat: { id, name: `Task ${id}`, sessionNamespace: 'standard' },
      subChat: { id },
    });
    const parts = names.flatMap((name, position) => {
      const file = path.join(folder, name);
      writeFileSync(file, 'x'.repeat(position % 7));
      utimesSync(file, 1000, 1000 + (position % 5));
      return kinds.map((kind) => ({
        type: 'artifact' as const,
        state: 'output-available' as const,
        artifactId: name,
        path: file,
        disposition,
        mediaType: 'file' as const,
        metadata: kind === 'source' ? { kind: 'created', isRemoved: true } : { kind },
      }));
    });
    saveMessage({ chatId: id, subChatId: id, message: { id, role: 'assistant', parts } });
  };
  const list = (request: ListRequestInput = {}, cursor?: string) =>
    local.list(listRequestSchema.parse(request), cursor);
  const names = async (request?: ListRequestInput) =>
    (await list(request)).items.map(({ name }) => name).sort();
  return { folder, capture, repository, index, local, localFiles, addTask, list, names };
}

const asOwner =
  (work: (space: ReturnType<typeof setUp>) => Promise<void>, authorize?: typeof authorizeAll) =>
  () =>
    runWithTestIdentity(() => work(setUp(authorize)));

describe('the local artifact index', () => {
  it(
    'lists created files, but no edited, secret, trashed or foreign ones, nor sources of applications',
    asOwner(async ({ addTask, names }) => {
      addTask('a', ['Report.PPTX', '100%.htm', 'main.ts', '.env']);
      addTask('b', ['mine.md'], ['changed']);
      addTask('e', ['index.html'], ['source']);
      addTask('c', ['trashed.md']);
      runWithTestIdentity(() => addTask('d', ['foreign.md']), 'other');
      expect(await names()).toContain('trashed.md');
      prepared("UPDATE chats SET deleted_at = 1 WHERE id = 'c'").run({});
      expect(await names()).toEqual(['100%.htm', 'Report.PPTX', 'main.ts']);
      expect(await names({ categories: ['presentation', 'code'] })).toEqual([
        'Report.PPTX',
        'main.ts',
      ]);
      expect(await names({ query: '%' })).toEqual(['100%.htm']);
    }),
  );

  it(
    'finds a name whose accents macOS has stored apart from their letters',
    asOwner(async ({ addTask, names }) => {
      const name = 'Übersicht.md'.normalize('NFD');
      addTask('a', [name]);
      expect(await names({ query: 'ÜBER' })).toEqual([name]);
    }),
  );

  it(
    'keeps ids and favourites across builds, and follows new and missing files',
    asOwner(async ({ folder, addTask, list, names, local, index, capture }) => {
      addTask('a', ['gone.md', 'kept.md']);
      const [kept, gone] = (await list()).items;
      local.setFavorite(kept!.resourceId, true);
      await runWithTestIdentity(
        async () =>
          expect(() => local.setFavorite(kept!.resourceId, false)).toThrow('RESOURCE_NOT_FOUND'),
        'other',
      );
      rmSync(path.join(folder, 'gone.md'));
      await expect(local.detail(gone!.resourceId)).rejects.toMatchObject({
        code: 'LOCAL_ARTIFACT_UNAVAILABLE',
      });
      addTask('b', ['new.md']);
      await index.enqueue('b', capture());
      expect(await names()).toEqual(['kept.md', 'new.md']);
      await index.rebuild(capture());
      expect((await list({ tab: 'favorites' })).items).toMatchObject([
        { id: kept!.id, origin: { title: 'Task a' } },
      ]);
    }),
  );

  it(
    'opens a file by the name that another task has for it, if the first name is gone',
    asOwner(
      async ({ folder, addTask, list, local }) => {
        addTask('b', ['b.md']);
        symlinkSync(path.join(folder, 'b.md'), path.join(folder, 'a.md'));
        addTask('a', ['a.md']);
        const { items } = await list();
        expect(items).toHaveLength(1);
        rmSync(path.join(folder, 'a.md'));
        expect(await local.resolve(items[0]!.resourceId)).toMatchObject({
          canonicalPath: path.join(folder, 'b.md'),
        });
      },
      async (file) => {
        if (path.basename(file.path) !== `${file.subChatId}.md`) throw new Error('Not its file');
        return realpathSync(file.path);
      },
    ),
  );

  it(
    'moves a deleted file to the trash, and keeps it if the trash fails',
    asOwner(async ({ folder, addTask, list, names, local }) => {
      addTask('a', ['a.md', 'trash']);
      const { resourceId } = (await list({ query: 'a.md' })).items[0]!;
      await expect(local.remove(resourceId)).rejects.toMatchObject({ status: 500 });
      expect(await names()).toContain('a.md');
      rmSync(path.join(folder, 'trash'));
      await local.remove(resourceId);
      expect(await names()).not.toContain('a.md');
      expect(readdirSync(path.join(folder, 'trash'))).toEqual(['a.md']);
    }),
  );

  it(
    'deletes only what a task has made, and not the documents of the user that it presents',
    asOwner(async ({ folder, addTask, list, local }) => {
      addTask('a', ['mine.docx', 'replaced.docx'], ['changed', 'created'], 'published');
      addTask('b', ['made.docx'], ['created', 'changed']);
      addTask('c', ['made.docx'], ['changed'], 'published');
      const { items } = await list({ sort: 'oldest' });
      expect(
        Object.fromEntries(items.map((item) => [item.name, item.capabilities.can_delete])),
      ).toEqual({ 'mine.docx': false, 'replaced.docx': false, 'made.docx': true });
      const mine = items.find(({ name }) => name === 'mine.docx')!;
      await expect(local.remove(mine.resourceId)).rejects.toMatchObject({
        code: 'OPERATION_NOT_ALLOWED',
      });
      expect(existsSync(path.join(folder, 'mine.docx'))).toBe(true);
    }),
  );

  it(
    'finds a file by its conversation and path, unless it is secret, missing or foreign',
    asOwner(async ({ folder, addTask, names, localFiles }) => {
      addTask('a', ['a.md', '.env']);
      runWithTestIdentity(() => addTask('b', ['b.md']), 'other');
      const idOf = (subChatId: string, name: string) =>
        toConversationFileId({ subChatId, path: path.join(folder, name) });
      await localFiles.setFavorite(idOf('a', 'a.md'), true);
      expect(await localFiles.detail(idOf('a', 'a.md'))).toMatchObject({ favorite: true });
      expect(await names({ tab: 'favorites' })).toEqual(['a.md']);
      for (const [id, code] of [
        [idOf('a', '.env'), 'OPERATION_NOT_ALLOWED'],
        [idOf('a', 'gone.md'), 'LOCAL_ARTIFACT_UNAVAILABLE'],
        [idOf('b', 'b.md'), 'RESOURCE_NOT_FOUND'],
      ] as const)
        await expect(localFiles.detail(id)).rejects.toMatchObject({ code });
    }),
  );

  it(
    'pages in the order in which the page merges lists',
    asOwner(async ({ addTask, list }) => {
      addTask(
        'a',
        Array.from({ length: 130 }, (_, number) => `${number}.md`),
      );
      for (const request of [
        { sort: 'oldest' },
        { sort: 'recent' },
        { sortBy: 'size' },
        { sortBy: 'createdAt' },
      ] as const) {
        const first = await list(request);
        const items = [...first.items, ...(await list(request, first.nextCursor)).items];
        expect(new Set(items.map(({ id }) => id)).size).toBe(130);
        expect(items).toEqual(items.toSorted((a, b) => compareArtifacts(a, b, request)));
      }
    }),
  );

  it(
    'protects the published build from abandoned builds and bad sources',
    asOwner(async ({ folder, addTask, names, repository, capture }) => {
      addTask('a', ['a.md']);
      await names();
      const context = capture();
      const active = repository.getActive(context.scopeKey)!;
      const filePath = path.join(folder, 'a.md');
      const entries = [
        {
          file: (await inspectLocalArtifactFile(filePath, context))!,
          sources: [{ subChatId: 'b', filePath, sessionName: null, isCreated: true }],
        },
      ];
      expect(() => repository.replaceSession(active, { subChatId: 'a', entries })).toThrow(
        '产物来源不属于当前会话',
      );
      expect(() => repository.discard(active)).toThrow('不能丢弃正在使用的产物索引');
      repository.replaceSession(repository.createBuild(context.scopeKey), {
        subChatId: 'b',
        entries,
      });
      repository.createBuild(context.scopeKey);
      expect(prepared('SELECT build_id FROM local_artifact_index_files').all({})).toEqual([
        { build_id: active.buildId },
      ]);
      expect(await names()).toEqual(['a.md']);
    }),
  );
});
